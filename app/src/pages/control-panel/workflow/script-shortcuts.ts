import { i18n } from '../../../services/i18n.ts'
import type { ShortcutRecord } from '../shortcut-record.ts'
import { boundNotice } from '../shortcuts/bound-notice.ts'
import { openDialog } from '../shortcuts/shortcut-dialog.ts'
import type { Combination } from '../shortcuts/shortcut-support.ts'
import * as WorkflowShortcutSupport from '../shortcuts/shortcut-support.ts'
import type { WorkflowHost } from './host.ts'
import { nameOf } from './list/script-list.ts'
import type { WorkflowScriptStore } from './script-store.ts'
import type { WorkflowScript } from './workflow-records.ts'

/** The key combination that starts a workflow and stops it again. */
export function shortcutOf(script: WorkflowScript | null): ShortcutRecord | null {
  return WorkflowShortcutSupport.readShortcut(script?.meta.shortcut)
}

/** The first workflow of the list that the keys belong to. */
export function scriptOfKeys(store: WorkflowScriptStore, pressed: Combination): WorkflowScript | null {
  return store.listScripts().find(script => WorkflowShortcutSupport.matchesEvent(shortcutOf(script), pressed)) ?? null
}

type ShortcutHost = Pick<WorkflowHost, 'store' | '_renderWithScroll' | '_showWorkflowNotice'>

/** True when the workflow has other keys now. */
export async function askForShortcut(host: ShortcutHost, script: WorkflowScript): Promise<boolean> {
  const name = nameOf(script)
  const answer = await openDialog({
    title: `${i18n.t('workflow.shortcutTitle')} · ${name}`,
    currentShortcut: shortcutOf(script),
    allowClear: true,
  })
  if (answer.action === 'cancel') return false
  const shortcut =
    answer.action === 'save' ? { ...answer.shortcut, label: WorkflowShortcutSupport.label(answer.shortcut) } : null
  const losers = bind(host.store, script, shortcut)
  const notice = shortcut
    ? boundNotice(name, shortcut.label, losers.map(nameOf))
    : i18n.t('workflow.shortcutCleared', { name })
  host._showWorkflowNotice(notice, 'success', 15_000)
  host._renderWithScroll()
  return true
}

/** Takes the combination away from the workflow that had it, and gives that. */
export function bind(
  store: WorkflowScriptStore,
  script: WorkflowScript,
  shortcut: ShortcutRecord | null,
): readonly WorkflowScript[] {
  const isFormerOwner = (other: WorkflowScript) =>
    shortcut !== null && other.id !== script.id && WorkflowShortcutSupport.matchesEvent(shortcutOf(other), shortcut)
  const losers = store.listScripts().filter(isFormerOwner)
  for (const { id, meta } of losers) store.updateScript(id, { meta: { ...meta, shortcut: null } })
  store.updateScript(script.id, { meta: { ...script.meta, shortcut } })
  return losers
}
