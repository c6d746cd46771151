import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { readStored, writeStored } from '../../../services/stored-json.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { ShortcutRecord } from '../../control-panel/shortcut-record.ts'
import { openDialog } from '../../control-panel/shortcuts/shortcut-dialog.ts'
import type { Combination } from '../../control-panel/shortcuts/shortcut-support.ts'
import * as WorkflowShortcutSupport from '../../control-panel/shortcuts/shortcut-support.ts'

const storageKey = 'live_preset_shortcut_bindings'

type Named = Pick<LivePresetSummary, 'livePresetId'>

/** Read each time, for the launcher's page and the control panel's tab share them. */
function bindings(): UnknownRecord {
  return recordOf(readStored(storageKey))
}

export function shortcutFor({ livePresetId }: Named): ShortcutRecord | null {
  return WorkflowShortcutSupport.readShortcut(bindings()[livePresetId])
}

/** Empty without a key. */
export function shortcutLabel(preset: Named): string {
  return WorkflowShortcutSupport.label(shortcutFor(preset))
}

/** Null takes the key away. */
export function setShortcut({ livePresetId }: Named, shortcut: ShortcutRecord | null): void {
  const { [livePresetId]: _before, ...others } = bindings()
  const own = shortcut && { [livePresetId]: { ...shortcut, label: WorkflowShortcutSupport.label(shortcut) } }
  writeStored(storageKey, { ...others, ...own })
}

/** Several presets may have the same keys: the first of the catalogue counts. */
export function presetsOfKeys(
  presets: readonly LivePresetSummary[],
  pressed: Combination,
): readonly LivePresetSummary[] {
  return presets.filter(preset => WorkflowShortcutSupport.matchesEvent(shortcutFor(preset), pressed))
}

/** True when the preset has other keys now. */
export async function configureShortcut(
  preset: LivePresetSummary,
  presets: readonly LivePresetSummary[],
): Promise<boolean> {
  const answer = await openDialog({
    title: `${i18n.t('workflow.shortcutTitle')} · ${titleOf(preset)}`,
    currentShortcut: shortcutFor(preset),
    allowClear: true,
  })
  if (answer.action === 'cancel') return false
  setShortcut(preset, answer.action === 'save' ? answer.shortcut : null)
  if (answer.action === 'save') tellOfSharedKeys(presetsOfKeys(presets, answer.shortcut))
  return true
}

function tellOfSharedKeys([first, ...others]: readonly LivePresetSummary[]): void {
  if (!first || others.length === 0) return
  showWarning(i18n.t('livePresets.sharedShortcut', { shortcut: shortcutLabel(first), name: titleOf(first) }))
}

function titleOf({ title, livePresetId }: LivePresetSummary): string {
  return title || livePresetId
}
