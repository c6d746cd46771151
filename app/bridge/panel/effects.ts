import type { CopiedPreset } from '../../../backend/commands/control-panel-assets.ts'
import type { OverlayPresetList, SavedOverlayPreset } from '../../../backend/commands/control-panel-overlays.ts'
import type { DisplayList, WindowList } from '../../../backend/commands/control-panel-screens.ts'
import type { EffectList } from '../../../backend/vts/actions/effect-details.ts'
import type { ActiveEffects, PostProcessingState, UpdatedEffects } from '../../../backend/vts/actions/effects.ts'
import type { OverlayReload, OverlayStatus } from '../../../backend/vts/actions/overlay.ts'
import type { ColorOverlayPreset } from '../../../backend/vts/overlay-presets.ts'
import { given, present } from './payloads.ts'
import { command, commandWith, handled, live, liveWith } from './request.ts'

/** Post-processing, and the colour overlay that lights the model. Times to fade are in seconds. */
export const effectRequests = {
  cpGetPPState: live<[], PostProcessingState>('get_pp_state'),
  cpActivatePPPreset: live<[presetName: string, fadeTime?: number], ActiveEffects>('activate_pp_preset', {
    payload: (presetName, fadeTime) => present({ presetName: given(presetName), fadeTime }),
  }),
  cpDeactivateAllPP: live<[fadeTime?: number], ActiveEffects>('deactivate_all_pp', {
    payload: fadeTime => present({ fadeTime }),
  }),
  /** Without a name the values on stage are described. */
  cpGetPPEffectsDetail: live<[presetName?: string], EffectList>('get_pp_effects_detail', {
    defaults: [''],
    payload: presetName => ({ presetName: given(presetName) }),
  }),
  /** `valuesJson`: the text of a list of `configID` and `configValue`, both texts. */
  cpUpdatePPValues: live<
    [valuesJson: string, fadeTime?: number, setOthersDefault?: boolean, usingRestricted?: boolean],
    UpdatedEffects
  >('update_pp_values', {
    defaults: [undefined, undefined, undefined, false],
    payload: (valuesJson, fadeTime, setOthersDefault, usingRestricted) =>
      present({ valuesJson, fadeTime, setOthersDefault, usingRestricted }),
  }),
  cpSavePPPreset: live<[presetName: string]>('save_pp_preset', { payload: effectPreset }),
  cpDeletePPPreset: command<[presetName: string]>('cp-delete-pp-preset', effectPreset),
  cpCopyPPPreset: command<[presetName: string, newName: string], CopiedPreset>(
    'cp-copy-pp-preset',
    (name, newName) => ({
      ...effectPreset(name),
      pp_new_name: given(newName),
    }),
  ),

  cpCoListPresets: command<[], OverlayPresetList>('cp-co-list-presets'),
  cpCoSaveCustom: commandWith<OverlaySave, SavedOverlayPreset>('cp-co-save-custom', save => ({
    id: given(save.id, save.preset?.id),
    preset: save.preset,
    preserveExisting: save.preserveExisting === true,
  })),
  cpCoDeleteCustom: command<[presetId: string]>('cp-co-delete-custom', overlayPreset),
  cpCoSaveWindow: commandWith<OverlaySave, SavedOverlayPreset>('cp-co-save-window', ({ id, preset }) => ({
    id: given(id, preset?.id),
    preset,
  })),
  cpCoDeleteWindow: command<[presetId: string]>('cp-co-delete-window', overlayPreset),
  cpCoListWindows: handled<[], WindowList>(),
  cpCoListDisplays: handled<[], DisplayList>(),
  cpCoNeedsReload: live<[], OverlayReload>('co_needs_reload'),
  cpCoStatus: live<[], OverlayStatus>('co_status'),
  cpCoTrigger: liveWith<{ readonly presetId: string; readonly reloadIfNeeded?: boolean }>('co_trigger', opts => ({
    opts,
  })),
  cpCoReload: live<[]>('co_reload'),
}

interface OverlaySave {
  /** Empty for a new preset. */
  readonly id?: string
  readonly preset: Partial<ColorOverlayPreset>
  readonly preserveExisting?: boolean
}

function effectPreset(name: string): object {
  return { pp_preset_name: given(name) }
}

function overlayPreset(id: string): object {
  return { preset_id: given(id) }
}
