import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { namesOfKeyUsers, presetBinding } from '../../control-panel/shortcuts/key-users.ts'
import { openDialog } from '../../control-panel/shortcuts/shortcut-dialog.ts'
import {
  bindingKeyOf,
  presetsWithShortcut,
  setShortcut,
  shortcutFor,
  shortcutLabel,
  titleOf,
} from './preset-bindings.ts'

/** Lets the user set a shortcut. Resolves to true if they changed it. */
export async function configureShortcut(
  preset: LivePresetSummary,
  presets: readonly LivePresetSummary[],
  panel: Panel,
): Promise<boolean> {
  const answer = await openDialog({
    title: `${i18n.t('workflow.shortcutTitle')} · ${titleOf(preset)}`,
    currentShortcut: shortcutFor(preset),
    allowClear: true,
    usedBy: shortcut => namesOfKeyUsers(shortcut, panel, presetBinding(bindingKeyOf(preset))),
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
