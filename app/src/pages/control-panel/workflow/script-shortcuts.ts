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

/** Returns the key combination that starts and stops the workflow. Null when it has none. */
export function shortcutOf(script: WorkflowScript | null): ShortcutRecord | null {
  return WorkflowShortcutSupport.readShortcut(script?.meta.shortcut)
}

/** Returns the first workflow in the list with this key combination. */
export function scriptOfKeys(store: WorkflowScriptStore, pressed: Combination): WorkflowScript | null {
  return store.listScripts().find(script => WorkflowShortcutSupport.matchesEvent(shortcutOf(script), pressed)) ?? null
}

type ShortcutHost = Pick<WorkflowHost, 'store' | '_renderWithScroll' | '_showWorkflowNotice'>

/** Lets the user set the key combination of a workflow. False when they cancel. */
export async function askForShortcut(host: ShortcutHost, script: WorkflowScript): Promise<boolean> {
  const name = nameOf(script)
  const answer = await openDialog({
    title: `${i18n.t('workflow.shortcutTitle')} · ${name}`,
    currentShortcut: shortcutOf(script),
    allowClear: true,
    usedBy: shortcut => othersWith(host.store, script, shortcut).map(nameOf),
  })
  if (answer.action === 'cancel') return false
  const shortcut =
    answer.action === 'save' ? { ...answer.shortcut, label: WorkflowShortcutSupport.label(answer.shortcut) } : null
  const unboundScripts = bind(host.store, script, shortcut)
  const notice = shortcut
    ? boundNotice(name, shortcut.label, unboundScripts.map(nameOf))
    : i18n.t('workflow.shortcutCleared', { name })
  host._showWorkflowNotice(notice, 'success', 15_000)
  host._renderWithScroll()
  return true
}

/**
 * Sets the key combination of a workflow. Returns the workflows that have lost it, because each combination starts only
 * one.
 */
export function bind(
  store: WorkflowScriptStore,
  script: WorkflowScript,
  shortcut: ShortcutRecord | null,
): readonly WorkflowScript[] {
  const unboundScripts = shortcut ? othersWith(store, script, shortcut) : []
  for (const { id, meta } of unboundScripts) store.updateScript(id, { meta: { ...meta, shortcut: null } })
  store.updateScript(script.id, { meta: { ...script.meta, shortcut } })
  return unboundScripts
}

function othersWith(
  store: WorkflowScriptStore,
  script: WorkflowScript,
  shortcut: ShortcutRecord,
): readonly WorkflowScript[] {
  const hasKeys = (other: WorkflowScript) => WorkflowShortcutSupport.matchesEvent(shortcutOf(other), shortcut)
  return store.listScripts().filter(other => other.id !== script.id && hasKeys(other))
}
