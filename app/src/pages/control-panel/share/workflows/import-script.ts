import { isRecord, type UnknownRecord } from '../../../../../../shared/records.ts'
import { i18n } from '../../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import { rootKey } from '../../workflow/list-layout.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { whileBusy } from '../busy.ts'
import { withoutFiles } from '../open-bundle.ts'
import type { ShareHost } from './share-host.ts'
import { type TakeInOptions, takeInWorkflows, type WorkflowBundle } from './take-in.ts'

export interface ImportOptions extends TakeInOptions {
  /** What the workflow came with. */
  readonly manifest?: UnknownRecord
  readonly bundle?: WorkflowBundle
  /** Laid over the workflow's own. */
  readonly meta?: UnknownRecord
  /** No overlay, where the caller has one. */
  readonly skipBusy?: boolean
  readonly busyMessage?: string
  readonly silent?: boolean
  /** Stands in the message in place of the new name. */
  readonly successLabel?: string
}

/** Adds a workflow from outside to the user's, as a new one that he then sees. Null for what is no workflow. */
export async function importScriptObject(
  host: ShareHost,
  given: unknown,
  options: ImportOptions = {},
): Promise<WorkflowScript | null> {
  const { skipBusy = false, busyMessage = i18n.t('workflow.share.importing'), silent = false, successLabel } = options
  const add = () => addScript(host, given, options)
  const script = await (skipBusy ? add() : whileBusy(busyMessage, add))
  if (silent) return script
  if (script) showSuccess(i18n.t('workflow.share.importedAs', { name: successLabel || script.name }))
  else showWarning(i18n.t('cp.share.importFailed'))
  return script
}

async function addScript(
  host: ShareHost,
  given: unknown,
  { manifest = {}, bundle = withoutFiles(manifest), meta, ...options }: ImportOptions,
): Promise<WorkflowScript | null> {
  if (!isRecord(given)) return null
  const [taken] = await takeInWorkflows(host, [given], { ...bundle, manifest }, options)
  if (!taken) return null
  const { script } = taken
  if (isRecord(meta)) script.meta = { ...script.meta, ...meta }
  host.store.state.scripts.push(script)
  host.store.state.order.push(rootKey('script', script.id))
  host.store.setActiveScriptId(script.id)
  host._renderWithScroll()
  return script
}
