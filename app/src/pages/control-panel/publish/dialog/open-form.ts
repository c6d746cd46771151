import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { livePresetAccountPackageDefaults } from '../ids/package-names.ts'
import { livePresetPublishLayout } from '../layout.ts'
import { loadAssetOwners, loadLivePresetAssetRuleMemory } from '../memory/asset-memory.ts'
import { loadLivePresetPublishMeta } from '../memory/publish-meta.ts'
import type { PublishHost } from '../publisher.ts'
import { defaultPackageId } from './opening.ts'
import { PublishForm } from './publish-form.ts'

/** What the dialog holds at first: the package as it was published the last time, and the workflow of the moment. */
export function openForm(host: PublishHost, primary: WorkflowScript, offered: readonly WorkflowScript[]): PublishForm {
  const account = livePresetAccountPackageDefaults()
  return new PublishForm({
    host,
    primary,
    offered,
    layout: livePresetPublishLayout(host, offered),
    account,
    meta: loadLivePresetPublishMeta(defaultPackageId(primary, account)),
    rememberedRules: loadLivePresetAssetRuleMemory(),
    owners: loadAssetOwners(),
  })
}
