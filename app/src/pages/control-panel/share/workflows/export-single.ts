/*
 * Exports the workflow that is currently open, either whole or reduced to the steps chosen in a
 * dialog. Each step of the prepared script is first resolved to a resource, the choice is made
 * among these resources, and the steps are then filtered by it. Steps and resources are matched by
 * object identity, so neither may be copied between the lookup and the filtering. The remaining
 * steps go into the manifest, and their resources decide which configurations and files come
 * along.
 */
import { filledText } from '../../../../../../shared/records.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showWarning } from '../../../../utils/toast.ts'
import type { CPResource } from '../../resource.ts'
import { CPResourceProtocol } from '../../resource-protocol.ts'
import { containsTarget } from '../../workflow/run/item-scene-steps.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'
import { audioAssetsOf, withoutMusicPaths } from '../bundle-assets.ts'
import { BundleContents } from '../bundle-contents.ts'
import { whileTransferring } from '../busy-overlay.ts'
import { readModelKindsBriefly } from '../model-files.ts'
import { showExported } from '../outcome.ts'
import { readListsOf } from '../read-lists.ts'
import { askForResources, type ChosenResources, everything } from '../tab-export.ts'
import { sanitizeWorkflowMetaForExport } from './export-list.ts'
import { exportableWorkflows, neededResources } from './exportable-workflows.ts'
import { missingTexts } from './missing-texts.ts'
import type { ShareHost } from './share-host.ts'
import { hasTarget, targetOf } from './step-resources.ts'

/** Exports the current workflow. With `advanced` the user can leave out some of its steps. */
export async function exportSingleWorkflow(host: ShareHost, advanced = false): Promise<void> {
  const current = host._currentScript()
  if (!current) return
  await readListsOf(
    host.cp,
    current.steps.map(({ moduleId }) => moduleId),
  )
  // One script comes back for each given one, so the default merely satisfies the type of an
  // indexed access.
  const [script = current] = await exportableWorkflows(host, [current], host.catalog)
  // Two steps with the same target get two separate resource objects, so the user can keep one
  // step and leave out the other.
  const found = new Map(script.steps.map(step => [step, resourceAt(host, step)]))
  const resources = [...found.values()].filter(resource => resource !== null)
  if (advanced) await readModelKindsBriefly(host.cp)
  const choice = advanced ? await askForResources(host.cp, resources) : everything(resources)
  if (!choice) return
  // A step with a resource stays if that very object was chosen. A step without one is dropped in
  // advanced mode; otherwise it stays if it has no target or contains its target itself, and is
  // dropped if its target can't be found.
  const isChosen = (step: WorkflowStep) => {
    const resource = found.get(step)
    return resource ? choice.resources.includes(resource) : !advanced && (!hasTarget(step) || containsTarget(step))
  }
  const steps = script.steps.filter(isChosen)
  const answer = await whileTransferring(i18n.t('workflow.share.exporting'), () =>
    apiService.cpExportShare({
      title: i18n.t('workflow.share.exportTitle'),
      defaultName: `workflow-${script.name || 'export'}.zip`,
      ...workflowBundle(host, { ...script, steps }, choice),
    }),
  )
  if (answer.cancelled) return showWarning(i18n.t('cp.share.exportCancelled'))
  if (!answer.success) return showWarning(reasonOf(answer) || i18n.t('cp.share.exportFailed'))
  const done = i18n.t('workflow.share.exported', { count: answer.assetCount })
  // This gets the prepared script with all its steps, not just the exported ones.
  showExported(done, answer, await missingTexts(host, [script], answer))
}

function resourceAt(host: ShareHost, step: WorkflowStep): CPResource | null {
  const resource = hasTarget(step) ? targetOf(host, step) : null
  const stepName = filledText(step.displayName, step.targetName, resource?.name)
  // The spread makes a new object on each call, which gives every step a resource of its own.
  return resource && { ...resource, stepId: step.id, stepName }
}

function workflowBundle(host: ShareHost, script: WorkflowScript, choice: ChosenResources) {
  const { resources, includeAssets, includedModels } = choice
  const contents = new BundleContents(host.cp)
  contents.includedModels = includedModels
  // The chosen resources are widened here by folder members and scene files, which the manifest's
  // resources don't list separately.
  for (const resource of neededResources(host, [script], resources)) contents.add(resource.moduleId ?? '', resource)
  if (includeAssets) for (const asset of audioAssetsOf(script)) contents.addAsset(asset)
  // Only the fields named here are exported, so a new field of a workflow has to be added here and
  // in the manifest. The list export copies whole scripts instead.
  const { id, name, notes, tags, meta, tracks, playheadMs, steps, audios, audio } = withoutMusicPaths(script)
  const manifest = {
    schema: 'cp_bundle',
    type: 'cp_workflow_share',
    exportedAt: Date.now(),
    options: { includeAssets, assetMode: includeAssets ? 'external-files-required' : 'references-only' },
    protectionPolicy: { protectedPayloadsMayBeBundled: true },
    script: {
      id,
      name,
      notes,
      tags,
      meta: sanitizeWorkflowMetaForExport(meta),
      tracks,
      playheadMs,
      audios,
      audio,
      steps,
    },
    resourceConfigs: contents.resourceConfigs,
    expressionModel: contents.expressionModel,
    resources: steps.map(step => exportedEntry(host, step)),
  }
  return { manifest, include_assets: includeAssets, assets: contents.assets }
}

/**
 * Describes one step, so the entries match the exported steps in number and order. If the target
 * isn't found, the description comes from the step itself: without a targetId, a resourceId of r1
 * becomes the id, and availableAtExport is false.
 */
function exportedEntry(host: ShareHost, step: WorkflowStep) {
  const resource = targetOf(host, step)
  const { moduleId, targetId, resourceId, targetType, type, requireReload, reloadReason } = step
  const name = filledText(step.displayName, step.targetName, step.resourceName)
  const described = { moduleId, id: targetId || resourceId || '', type: targetType || type, name }
  const entry = CPResourceProtocol.exportManifest(resource ?? { ...described, requireReload, reloadReason })
  return { ...entry, availableAtExport: resource !== null }
}
