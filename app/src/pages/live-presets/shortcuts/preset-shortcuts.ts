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
  return presets.filter(preset => WorkflowShortcutSupport.matchesEvent(shortcutFor(preset), pressed))
}

/** Lets the user set a shortcut. Resolves to true if they changed it. */
export async function configureShortcut(
  preset: LivePresetSummary,
  presets: readonly LivePresetSummary[],
): Promise<boolean> {
  const isOther = ({ livePresetId }: LivePresetSummary) => livePresetId !== preset.livePresetId
  const answer = await openDialog({
    title: `${i18n.t('workflow.shortcutTitle')} · ${titleOf(preset)}`,
    currentShortcut: shortcutFor(preset),
    allowClear: true,
    usedBy: shortcut => presetsWithShortcut(presets, shortcut).filter(isOther).map(titleOf),
  })
  if (answer.action === 'cancel') return false
  setShortcut(preset, answer.action === 'save' ? answer.shortcut : null)
  if (answer.action === 'save') warnAboutSharedShortcut(presetsWithShortcut(presets, answer.shortcut))
  return true
}

function warnAboutSharedShortcut([first, ...others]: readonly LivePresetSummary[]): void {
  if (!first || others.length === 0) return
  showWarning(i18n.t('livePresets.sharedShortcut', { shortcut: shortcutLabel(first), name: titleOf(first) }))
}

function titleOf({ title, livePresetId }: LivePresetSummary): string {
  return title || livePresetId
}
