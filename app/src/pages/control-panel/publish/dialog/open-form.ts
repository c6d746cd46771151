/*
 * Collects everything a new PublishForm starts with: the account's defaults, the layout of the
 * offered workflows, and what is stored about earlier publishing.
 */
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { livePresetAccountPackageDefaults } from '../ids/package-names.ts'
import { livePresetPublishLayout } from '../layout.ts'
import type { PublishHost } from '../publisher.ts'
import { loadAssetOwners, loadLivePresetAssetRuleMemory } from '../storage/asset-rules.ts'
import { loadLivePresetPublishMeta } from '../storage/publish-meta.ts'
import { defaultPackageId } from './initial-content.ts'
import { PublishForm } from './publish-form.ts'

/** Returns the dialog's initial content, from the last published version and the current workflow. */
export function openForm(host: PublishHost, primary: WorkflowScript, offered: readonly WorkflowScript[]): PublishForm {
  // Has to come first: the stored meta is looked up by package id, which is the account's
  // packageId or, without one, derived from the account's title or the workflow's name.
  const account = livePresetAccountPackageDefaults()
  return new PublishForm({
    host,
    primary,
    offered,
    layout: livePresetPublishLayout(host, offered),
    account,
    meta: loadLivePresetPublishMeta(defaultPackageId(primary, account)),
    storedRules: loadLivePresetAssetRuleMemory(),
    owners: loadAssetOwners(),
  })
}
