/*
 * Points a packaged workflow at the resources of this computer. The preset and its install records
 * first become a list of references; each step and each music clip then looks for its own entry
 * there, by asset id before name, and is copied with the new ids, names and paths. Whatever finds
 * no entry is passed on as it was, and the given workflow isn't changed. Reload requests are
 * cleared by a separate function that needs no references.
 */
import { firstFilledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { kindOfTab } from '../../control-panel/tab-definitions.ts'
import { pathToFileUrl } from '../../control-panel/workflow/audio/file-address.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep } from '../../control-panel/workflow/workflow-records.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import { materializeItemSceneWorkflowConfig } from './item-scenes.ts'
import { type DependencyReference, referencesOf } from './references.ts'

/** Replaces the author's resources in a workflow's steps and music with those on this computer. */
export function rewriteWorkflowAssetReferences(
  workflow: WorkflowScript,
  preset: LivePresetSummary,
  installed: InstalledAssets,
): WorkflowScript {
  const references = referencesOf(preset, installed)
  if (references.length === 0) return workflow
  const audios = workflow.audios.map(clip => rewrittenClip(clip, references))
  const steps = workflow.steps.map(step => {
    const reference = referenceFor(step, references)
    return reference ? rewrittenStep(step, reference, sceneResolver(preset, installed)) : step
  })
  // `audio` repeats the first clip of `audios`, so both must be set together.
  return { ...workflow, steps, audios, audio: audios[0] ?? null }
}

/** Removes the requests to reload the model from all steps, since the model is reloaded once before the run. */
export function clearWorkflowReloadMarkers(workflow: WorkflowScript): WorkflowScript {
  // The pauses go together with the reload flag. Steps that ask for no reload keep theirs.
  const none = { requireReload: false, reloadReason: '', preDelayMs: 0, postDelayMs: 0 }
  return { ...workflow, steps: workflow.steps.map(step => (step.requireReload ? { ...step, ...none } : step)) }
}

/** Finds the asset that a step uses. An asset id in the step has priority over matching names. */
function referenceFor(
  { type, moduleId, meta, targetId, resourceId }: WorkflowStep,
  references: readonly DependencyReference[],
): DependencyReference | undefined {
  // A module whose tab has no domain is compared by its own id.
  const domain = kindOfTab(moduleId)?.domain ?? moduleId
  const own = firstFilledText(meta.assetId)
  const target = firstFilledText(targetId, resourceId)
  const isScene = type === 'itemScene' || domain === 'itemScenes'
  // The asset id is compared without regard to the domain; an id that matches nothing falls
  // through to the names. Names count only within the step's domain, since assets of different
  // kinds can share one. The last search is for scenes: their steps can belong to another module,
  // such as `items`, and then name the scene's asset id as their target.
  return (
    references.find(reference => own !== '' && reference.assetId === own) ??
    references.find(reference => domain !== '' && reference.domain === domain && reference.oldIds.has(target)) ??
    references.find(reference => isScene && reference.domain === 'itemScenes' && reference.assetId === target)
  )
}

function rewrittenStep(
  step: WorkflowStep,
  reference: DependencyReference,
  sceneOf: (config: unknown) => UnknownRecord | null,
): WorkflowStep {
  const { assetId, domain, newId, newName, configData, runtimeProtection } = reference
  const name = newName || newId
  const loadSettings = domain === 'items' ? itemLoadSettingsFromConfig(configData) : null
  // The package's config has priority. If it is empty, the scene that the step itself carries is
  // used.
  const config = Object.keys(configData).length > 0 ? configData : step.params.itemSceneConfig
  const itemSceneConfig = domain === 'itemScenes' ? sceneOf(config) : null
  // Results that are null add nothing to `params`, so the step's earlier settings survive. The new
  // members must come after the spread of the step, or the author's values would win.
  return {
    ...step,
    targetId: newId,
    resourceId: newId,
    targetName: name,
    resourceName: name,
    displayName: newName || step.displayName || newId,
    params: { ...step.params, ...(loadSettings && { loadSettings }), ...(itemSceneConfig && { itemSceneConfig }) },
    meta: {
      ...step.meta,
      assetId: assetId || step.meta.assetId,
      installedResourceId: newId,
      installedRuntimeName: newName,
      itemLoadSettings: loadSettings ?? step.meta.itemLoadSettings,
      runtimeProtection: step.meta.runtimeProtection || runtimeProtection || 'plain',
    },
  }
}

/**
 * Binds preset and installation, so that a step's rewriting needs to pass only the scene's config.
 */
function sceneResolver(preset: LivePresetSummary, installed: InstalledAssets) {
  return (config: unknown) => materializeItemSceneWorkflowConfig(config, preset, installed)
}

const loadMembers = [
  'uniqueInstance',
  'useTransform',
  'positionX',
  'positionY',
  'size',
  'rotation',
  'order',
  'fadeTime',
  'locked',
  'unpinFromModel',
  'flipped',
]

/** Returns how the author wants an item to appear. Null if the package doesn't say. */
function itemLoadSettingsFromConfig(configData: UnknownRecord): UnknownRecord | null {
  // The layer is nested: `{ order: { order: -5 } }` gives -5. If `order` isn't a record, there is
  // no layer here.
  const { order: layer } = recordOf(configData.order)
  // The separate layer replaces one inside `load`. The check against undefined keeps a layer of 0.
  if (configData.load) return { ...recordOf(configData.load), ...(layer !== undefined && { layer }) }
  // Without `load`, the settings may lie directly in the config. Values such as 0 and `false` are
  // kept, since only undefined means not given.
  const given = loadMembers.filter(member => configData[member] !== undefined)
  return given.length > 0 ? Object.fromEntries(given.map(member => [member, configData[member]])) : null
}

function rewrittenClip(clip: WorkflowAudioClip, references: readonly DependencyReference[]): WorkflowAudioClip {
  const meta = recordOf(clip.meta)
  const own = firstFilledText(meta.assetId, clip.assetId)
  // The path is preferred to the URL as a name to search for; the clip's title and id follow.
  const names = [clip.path || clip.url, clip.name, clip.id]
  const music = references.filter(({ domain }) => domain === 'audio')
  // As with steps, a matching asset id comes before names, but here only audio is searched.
  const reference =
    music.find(({ assetId }) => own !== '' && assetId === own) ??
    music.find(({ oldIds }) => names.some(name => oldIds.has(name)))
  // Without a file on this computer the clip keeps its old address, instead of getting an empty
  // one.
  if (!reference?.installedPath) return clip
  const { assetId, installedPath } = reference
  // Path and URL must change together, as both describe the same file. `blobUrl` is reset because
  // the new address is a file URL.
  return {
    ...clip,
    path: installedPath,
    url: pathToFileUrl(installedPath),
    missing: false,
    blobUrl: false,
    shareMode: 'external-file',
    meta: { ...meta, assetId: assetId || meta.assetId, installedPath },
  }
}
