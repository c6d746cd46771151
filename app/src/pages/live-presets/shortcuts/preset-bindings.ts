import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import type { ShortcutRecord } from '../../control-panel/shortcut-record.ts'
import type { Combination } from '../../control-panel/shortcuts/shortcut-support.ts'
import * as WorkflowShortcutSupport from '../../control-panel/shortcuts/shortcut-support.ts'
import { livePresetRuntimeKey, type PresetId } from '../show/preset-key.ts'

const storageKey = 'live_preset_shortcut_bindings'

/** Reads the shortcuts each time, since the launcher's page and the control panel's tab can both change them. */
function bindings(): UnknownRecord {
  return recordOf(readStored(storageKey))
}

/**
 * Returns the key under which the preset's shortcut is stored: its id, unless a preset of another package has the same
 * one.
 */
export function bindingKeyOf(preset: PresetId): string {
  const stored = bindings()
  const ownKey = livePresetRuntimeKey(preset)
  const { packageId = preset.packageId } = recordOf(stored[preset.livePresetId])
  return Object.hasOwn(stored, ownKey) || packageId !== preset.packageId ? ownKey : preset.livePresetId
}

export function shortcutFor(preset: PresetId): ShortcutRecord | null {
  return WorkflowShortcutSupport.readShortcut(bindings()[bindingKeyOf(preset)])
}

/** Returns an empty text if the preset has no shortcut. */
export function shortcutLabel(preset: PresetId): string {
  return WorkflowShortcutSupport.label(shortcutFor(preset))
}

/** Null removes the shortcut. */
export function setShortcut(preset: PresetId, shortcut: ShortcutRecord | null): void {
  const { packageId } = preset
  const key = bindingKeyOf(preset)
  const { [key]: _before, ...others } = bindings()
  const own = shortcut && { [key]: { ...shortcut, label: WorkflowShortcutSupport.label(shortcut), packageId } }
  writeStored(storageKey, { ...others, ...own })
}

/** Returns all presets with this shortcut. Only the first one starts. */
export function presetsWithShortcut(
  presets: readonly LivePresetSummary[],
  pressed: Combination,
): readonly LivePresetSummary[] {
  const keys = presetKeysWithShortcut(pressed)
  return presets.filter(preset => keys.includes(bindingKeyOf(preset)))
}

/** Also returns the keys of presets that are no longer installed. */
export function presetKeysWithShortcut(pressed: Combination): readonly string[] {
  return Object.entries(bindings()).flatMap(([key, shortcut]) =>
    WorkflowShortcutSupport.matchesEvent(WorkflowShortcutSupport.readShortcut(shortcut), pressed) ? key : [],
  )
}

export function titleOf({ title, livePresetId }: LivePresetSummary): string {
  return title || livePresetId
}
