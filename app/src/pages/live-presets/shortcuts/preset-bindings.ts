import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import type { ShortcutRecord } from '../../control-panel/shortcut-record.ts'
import type { Combination } from '../../control-panel/shortcuts/shortcut-support.ts'
import * as WorkflowShortcutSupport from '../../control-panel/shortcuts/shortcut-support.ts'

const storageKey = 'live_preset_shortcut_bindings'

type Named = Pick<LivePresetSummary, 'livePresetId'>

/** Reads the shortcuts each time, since the launcher's page and the control panel's tab can both change them. */
function bindings(): UnknownRecord {
  return recordOf(readStored(storageKey))
}

export function shortcutFor({ livePresetId }: Named): ShortcutRecord | null {
  return WorkflowShortcutSupport.readShortcut(bindings()[livePresetId])
}

/** Returns an empty text if the preset has no shortcut. */
export function shortcutLabel(preset: Named): string {
  return WorkflowShortcutSupport.label(shortcutFor(preset))
}

/** Null removes the shortcut. */
export function setShortcut({ livePresetId }: Named, shortcut: ShortcutRecord | null): void {
  const { [livePresetId]: _before, ...others } = bindings()
  const own = shortcut && { [livePresetId]: { ...shortcut, label: WorkflowShortcutSupport.label(shortcut) } }
  writeStored(storageKey, { ...others, ...own })
}

/** Returns all presets with this shortcut. Only the first one starts. */
export function presetsWithShortcut(
  presets: readonly LivePresetSummary[],
  pressed: Combination,
): readonly LivePresetSummary[] {
  const ids = presetIdsWithShortcut(pressed)
  return presets.filter(({ livePresetId }) => ids.includes(livePresetId))
}

/** Also returns the ids of presets that are no longer installed. */
export function presetIdsWithShortcut(pressed: Combination): readonly string[] {
  return Object.entries(bindings()).flatMap(([livePresetId, shortcut]) =>
    WorkflowShortcutSupport.matchesEvent(WorkflowShortcutSupport.readShortcut(shortcut), pressed) ? livePresetId : [],
  )
}

export function titleOf({ title, livePresetId }: LivePresetSummary): string {
  return title || livePresetId
}
