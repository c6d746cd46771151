import { rulesOfDomain } from '../../../../../../shared/asset-domains.ts'
import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { SharedAsset } from '../../../../../bridge/control-panel.ts'
import { wfNow } from '../../workflow/ids.ts'
import { containsTarget } from '../../workflow/run/item-scene-steps.ts'
import { getAudios } from '../../workflow/timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'
import { cardIdOf } from '../imported-names.ts'
import { sceneFilesOf } from './scene-files.ts'
import type { ShareHost } from './share-host.ts'
import { canBeMissing, hasTarget, targetOf } from './step-resources.ts'

interface ImportFacts {
  /** The files that came with the workflow. The tabs may list them only later. */
  readonly assets?: readonly SharedAsset[]
  /** Tabs whose cards are unknown, so that nothing of theirs counts as missing. */
  readonly unknownTabs?: readonly string[]
  readonly expressionModelID?: string
}

/** Stores what the workflow came with, and marks steps whose target is missing in this control panel. */
export function annotateImportedScript(
  host: Pick<ShareHost, 'catalog' | 'cp'>,
  script: WorkflowScript,
  { schema, options }: UnknownRecord,
  { assets = [], unknownTabs = [], expressionModelID = '' }: ImportFacts = {},
): void {
  const files = new Set(assets.map(({ fileName }) => fileName))
  const importedCards = new Set(assets.map(cardKeyOf))
  const isOnStage = expressionModelID !== '' && expressionModelID === host.cp.modelInfo?.modelID
  const isInstalled = (file: string) =>
    files.has(file) || unknownTabs.includes('items') || host.catalog.resolveResource('items', file, 'item') !== null
  const isAvailable = (step: WorkflowStep) => {
    // Expressions of another model are unknown until that model is loaded
    if (step.moduleId === 'expressions' && !isOnStage) return true
    if (!containsTarget(step)) {
      const { moduleId, targetId, resourceId } = step
      const isImported = importedCards.has(`${moduleId} ${targetId || resourceId}`)
      return isImported || unknownTabs.includes(moduleId) || targetOf(host, step) !== null
    }
    // Files of a package's scene are always installed
    return step.meta.source !== 'import' || sceneFilesOf(step).every(isInstalled)
  }
  const checked = script.steps.filter(hasTarget).map(step => ({ step, entry: checkedEntry(step, isAvailable(step)) }))
  for (const { step, entry } of checked) if (!entry.available) step.meta = { ...step.meta, missingResource: true }
  const resources = checked.map(({ entry }) => entry)
  script.manifest = {
    schema: schema || 'cp_bundle',
    importedAt: wfNow(),
    options: { ...recordOf(options) },
    resources,
    missing: resources.filter(({ available }) => !available),
  }
}

/** Returns the tab and the id of the card that an imported file gets. */
function cardKeyOf({ domain, id, fileName = '' }: SharedAsset): string {
  return `${rulesOfDomain(domain)?.tabId} ${domain === 'models' ? id : cardIdOf(domain, fileName)}`
}

function checkedEntry(step: WorkflowStep, available: boolean) {
  const { moduleId, targetId, resourceId, targetType, type, displayName, targetName, resourceName } = step
  const id = filledText(targetId, resourceId)
  return {
    moduleId,
    resourceId: id,
    resourceType: targetType || type,
    name: filledText(displayName, targetName, resourceName, id),
    available,
  }
}

/** Returns the names of targets and music that imported workflows use but that are missing on this computer. */
export function missingNames(scripts: readonly WorkflowScript[]): readonly string[] {
  const missing = scripts.flatMap(({ manifest }) => (Array.isArray(manifest.missing) ? manifest.missing : []))
  const music = scripts.flatMap(getAudios).filter(clip => clip.missing)
  return [...missing.filter(({ resourceType }) => canBeMissing(resourceType)), ...music].map(({ name }) => name)
}
