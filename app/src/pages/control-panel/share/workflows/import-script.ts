import { isRecord, type UnknownRecord } from '../../../../../../shared/records.ts'
import { i18n } from '../../../../services/i18n.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import { rootKey } from '../../workflow/list-layout.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { whileBusy } from '../busy-overlay.ts'
import { withoutFiles } from '../open-bundle.ts'
import { type PrepareOptions, prepareWorkflows, type WorkflowBundle } from './prepare-workflows.ts'
import type { ShareHost } from './share-host.ts'

export interface ImportOptions extends PrepareOptions {
  /** Manifest of the bundle that contained the workflow. */
  readonly manifest?: UnknownRecord
  readonly bundle?: WorkflowBundle
  /** Members that replace those of the workflow's `meta`. */
  readonly meta?: UnknownRecord
  /** True if the caller already shows a busy overlay. */
  readonly skipBusy?: boolean
  readonly busyMessage?: string
  readonly silent?: boolean
  /** Shown in the success message instead of the new name. */
  readonly successLabel?: string
}

/** Adds a workflow to the user's own and opens it. Null if `given` isn't a workflow. */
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
  const [prepared] = await prepareWorkflows(host, [given], { ...bundle, manifest }, options)
  if (!prepared) return null
  const { script } = prepared
  if (isRecord(meta)) script.meta = { ...script.meta, ...meta }
  host.store.state.scripts.push(script)
  host.store.state.order.push(rootKey('script', script.id))
  host.store.setActiveScriptId(script.id)
  host._renderWithScroll()
  return script
}
