/*
 * Tells what the clean-up before a run would remove from the stage, by name. `clearedFirst` only
 * reads what the tabs and the lighting store hold at the moment, so for current names
 * `refreshStage` has to have finished before. Both follow the clean-up settings, where `enabled`
 * switches off all the others.
 */
import { i18n } from '../../../../services/i18n.ts'
import { domainsOf } from '../../../../stage/reload-need.ts'
import { cardName } from '../../items/item-names.ts'
import type { Panel } from '../../panel.ts'
import { coLightStore } from '../../postfx/overlay/co-light-store.ts'
import { presetName } from '../../postfx/preset-cards.ts'
import { cleanupSettings } from '../cleanup/cleanup-settings.ts'
import type { WorkflowHost } from '../host.ts'
import { inEffectUntil } from '../run/run-checks.ts'
import type { WorkflowScript } from '../workflow-records.ts'

/** Returns the names of the expressions, items and effects that a run would clear before its first step. */
export function clearedFirst({ cp, _run }: WorkflowHost, script: WorkflowScript): readonly string[] {
  const { enabled, expressions, items, postfx } = cleanupSettings()
  // Nothing is named during a run, or when the script has something in effect from an earlier one.
  if (!enabled || _run || inEffectUntil(script) > 0) return []
  return [
    ...(expressions ? new Set(cp.hotkeys.flatMap(({ active, name }) => (active ? name : []))) : []),
    ...(items ? itemsOnStage(cp) : []),
    ...(postfx ? effectsOnStage(cp) : []),
    ...(postfx && !domainsOf(script.steps).colorOverlay ? lightingOnStage() : []),
  ]
}

/** Fetches items and effects again, since they may have changed in VTube Studio. */
export async function refreshStage(cp: Panel): Promise<void> {
  // What is switched off leaves `false` in the list, which `Promise.all` passes through. If one
  // fetch fails, the whole call fails.
  const { enabled, items, postfx } = cleanupSettings()
  const options = { silent: true }
  await Promise.all([
    enabled && items && cp.getTab('items')?._fetchItems({ ...options, includeAvailableFiles: false }),
    enabled && postfx && cp.getTab('postfx')?._fetchState(options),
  ])
}

function itemsOnStage(cp: Panel): readonly string[] {
  const items = cp.getTab('items')?._items ?? []
  // One name for each file, also if it is loaded three times.
  return items.flatMap(({ fileName, loadedCount }) => (loadedCount > 0 ? cardName(fileName) : []))
}

/** Effects that were set one by one have no preset name. */
function effectsOnStage(cp: Panel): readonly string[] {
  const { activePreset = '', activeEffectCount = 0 } = cp.getTab('postfx')?._shownEffects ?? {}
  if (activePreset) return [presetName(activePreset)]
  // A single general name, however many effects are active.
  return activeEffectCount > 0 ? [i18n.t('cp.playbackCleanup.postfx')] : []
}

function lightingOnStage(): readonly string[] {
  const { presets, activePresetId } = coLightStore
  // The id alone isn't enough: the preset it points to must also be on.
  const shown = presets.find(({ id, on }) => id === activePresetId && on)
  return shown ? [shown.name] : []
}
