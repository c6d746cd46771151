/*
 * Describes the page's requests for post-processing and overlay presets as table rows and sends
 * nothing itself. A row names either an action of the live bridge or a command. Its payload
 * function, where it has one, turns the page's arguments into the members sent. Optional values
 * follow two conventions: `withoutMissing` drops the member, while `valueOrEmpty` keeps it with an
 * empty text.
 */
import type { CopiedPreset } from '../../../backend/commands/control-panel-assets.ts'
import type { OverlayPresetList, SavedOverlayPreset } from '../../../backend/commands/control-panel-overlays.ts'
import type { DisplayList, WindowList } from '../../../backend/commands/control-panel-screens.ts'
import type { EffectList } from '../../../backend/vts/actions/effect-details.ts'
import type { ActiveEffects, PostProcessingState, UpdatedEffects } from '../../../backend/vts/actions/effects.ts'
import type { OverlayReload, OverlayStatus } from '../../../backend/vts/actions/overlay.ts'
import type { ColorOverlayPreset } from '../../../backend/vts/overlay-presets.ts'
import type { Answer } from '../../../shared/results.ts'
import { bareCommand, command, commandWith } from '../command-request.ts'
import { valueOrEmpty, withoutMissing } from './payloads.ts'
import { live, liveWith } from './request.ts'

/** Requests for post-processing effects and for the colour overlay that lights the model. Fade times are seconds. */
export const effectRequests = {
  cpGetPPState: live<[], PostProcessingState>('get_pp_state'),
  cpActivatePPPreset: live<[presetName: string, fadeTime?: number], ActiveEffects>('activate_pp_preset', {
    // The name is sent even when missing, as an empty text, but a missing fade time is dropped.
    // Zero is a real value: ('Glow', 0) gives { presetName: 'Glow', fadeTime: 0 }.
    payload: (presetName, fadeTime) => withoutMissing({ presetName: valueOrEmpty(presetName), fadeTime }),
  }),
  cpDeactivateAllPP: live<[fadeTime?: number], ActiveEffects>('deactivate_all_pp', {
    // Without a fade time the payload is an empty record.
    payload: fadeTime => withoutMissing({ fadeTime }),
  }),
  /** Describes the current values if no preset is named. */
  cpGetPPEffectsDetail: live<[presetName?: string], EffectList>('get_pp_effects_detail', {
    defaults: [''],
    payload: presetName => ({ presetName: valueOrEmpty(presetName) }),
  }),
  /** `valuesJson` is a list of records with the texts `configID` and `configValue`, as JSON text. */
  cpUpdatePPValues: live<
    [valuesJson: string, fadeTime?: number, setOthersDefault?: boolean, usingRestricted?: boolean],
    UpdatedEffects
  >('update_pp_values', {
    defaults: [undefined, undefined, undefined, false],
    // Only undefined and null are dropped, so a `false` flag stays in the payload and differs from
    // a flag left out.
    payload: (valuesJson, fadeTime, setOthersDefault, usingRestricted) =>
      withoutMissing({ valuesJson, fadeTime, setOthersDefault, usingRestricted }),
  }),
  cpSavePPPreset: live<[presetName: string]>('save_pp_preset', { payload: effectPreset }),
  cpDeletePPPreset: command<[presetName: string], Answer>('cp-delete-pp-preset', effectPreset),
  cpCopyPPPreset: command<[presetName: string, newName: string], Answer<CopiedPreset>>(
    'cp-copy-pp-preset',
    (name, newName) => ({
      ...effectPreset(name),
      pp_new_name: valueOrEmpty(newName),
    }),
  ),

  cpCoListPresets: command<[], Answer<OverlayPresetList>>('cp-co-list-presets'),
  cpCoSaveCustom: commandWith<OverlaySave, Answer<SavedOverlayPreset>>('cp-co-save-custom', save => ({
    id: valueOrEmpty(save.id, save.preset?.id),
    preset: save.preset,
    preserveExisting: save.preserveExisting === true,
  })),
  cpCoDeleteCustom: command<[presetId: string], Answer>('cp-co-delete-custom', overlayPreset),
  cpCoSaveWindow: commandWith<OverlaySave, Answer<SavedOverlayPreset>>('cp-co-save-window', ({ id, preset }) => ({
    id: valueOrEmpty(id, preset?.id),
    preset,
  })),
  cpCoDeleteWindow: command<[presetId: string], Answer>('cp-co-delete-window', overlayPreset),
  cpCoListWindows: bareCommand<Answer<WindowList>>('cp-co-list-windows'),
  cpCoListDisplays: bareCommand<Answer<DisplayList>>('cp-co-list-displays'),
  cpCoNeedsReload: live<[], OverlayReload>('co_needs_reload'),
  cpCoStatus: live<[], OverlayStatus>('co_status'),
  cpCoTrigger: liveWith<{ readonly presetId: string; readonly reloadIfNeeded?: boolean }>('co_trigger', opts => ({
    opts,
  })),
  cpCoReload: live<[]>('co_reload'),
}

/**
 * Shared by both save rows, which choose the id in the same way.
 */
interface OverlaySave {
  /** Empty for a new preset. */
  readonly id?: string
  /**
   * Its own `id` is used only if the outer `id` is undefined or null. An empty outer `id` wins, so
   * { id: '', preset: { id: 'a' } } is sent with an empty id.
   */
  readonly preset: Partial<ColorOverlayPreset>
  /**
   * Only the value `true` counts, so a text such as "true" is sent as false. The row that saves
   * windows doesn't pass this member on.
   */
  readonly preserveExisting?: boolean
}

/**
 * Saving, deleting and copying share this member name, although saving is a live action and the
 * others are commands. Copying spreads the result and adds the new name.
 */
function effectPreset(name: string): object {
  return { pp_preset_name: valueOrEmpty(name) }
}

/**
 * Used for deleting both custom presets and windows.
 */
function overlayPreset(id: string): object {
  return { preset_id: valueOrEmpty(id) }
}
