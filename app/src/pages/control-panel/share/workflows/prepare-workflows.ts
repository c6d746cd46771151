/*
 * Turns raw workflows from a bundle into independent copies that fit this user's panel. Everything
 * that has to be awaited, such as starting models, applying resource configs and reading tab
 * lists, happens first for all workflows together. A synchronous pass then resolves audio, makes
 * the copy with new ids and a free name, and marks and annotates it. Callers add the results to
 * the store and use the old ids to translate the bundle's layout.
 */
import { isRecord, recordOf, type UnknownRecord, valuesIn } from '../../../../../../shared/records.ts'
import type { ImportedBundle, SharedAsset } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { resolveImportedAudio } from '../../workflow/audio/audio-service.ts'
import { scriptOfKeys, shortcutOf } from '../../workflow/script-shortcuts.ts'
import { getAudios } from '../../workflow/timeline-model.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { maybeLaunchImportedEncryptedModels } from '../encrypted-models.ts'
import { expressionModelOf } from '../import-notes.ts'
import { scriptWithImportedNames } from '../imported-names.ts'
import { readListsOf, unavailableTabs } from '../read-lists.ts'
import { annotateImportedScript } from './annotate.ts'
import { applyImportedWorkflowResourceConfigs } from './config-routing.ts'
import { type CopyOptions, importedCopy } from './imported-copy.ts'
import { withImportedWind } from './imported-wind.ts'
import { markImportedScenes } from './mark-imported-scenes.ts'
import type { ShareHost } from './share-host.ts'

/** A manifest with the imported assets. */
export type WorkflowBundle = Pick<ImportedBundle, 'manifest' | 'imported' | 'skipped'>

export interface PrepareOptions extends CopyOptions {
  /** False if the caller has already started the encrypted models. */
  readonly launchEncryptedModels?: boolean
}

/**
 * Prepares workflows from a bundle, but doesn't add them to the store. Returns each with the id that it had in the
 * bundle.
 */
export async function prepareWorkflows(
  host: ShareHost,
  given: readonly unknown[],
  bundle: WorkflowBundle,
  { launchEncryptedModels = true, ...copy }: PrepareOptions = {},
): Promise<readonly { readonly oldId: string; readonly script: WorkflowScript }[]> {
  const { manifest } = bundle
  // Workflows that can't be normalized drop out here, so the result can be shorter than the input,
  // or empty.
  const normalized = given.flatMap(raw => host.store._normalizeScript(raw) ?? [])
  if (launchEncryptedModels) {
    await maybeLaunchImportedEncryptedModels(bundle, i18n.t('workflow.share.startingModels'))
  }
  const configs = valuesIn(manifest.resourceConfigs)
  const names = await applyImportedWorkflowResourceConfigs(host, configs)
  // Uses the names returned by applying the configs, so that step must be finished first. The wind
  // is looked up in the already renamed steps.
  const scripts = normalized.map(script => withImportedWind(scriptWithImportedNames(script, names), configs))
  const tabIds = scripts.flatMap(({ steps }) => steps.map(({ moduleId }) => moduleId))
  await readListsOf(host.cp, tabIds)
  const facts = {
    assets: [...bundle.imported, ...bundle.skipped],
    unknownTabs: await unavailableTabs(host.cp, tabIds),
    expressionModelID: expressionModelOf(bundle).id,
  }
  // Grows with each copy, because the store doesn't have the new ones yet. Without the import
  // suffix, two workflows "Show" become "Show 2" and "Show 3" if the user already has a "Show".
  const usedNames = new Set(host.store.state.scripts.map(({ name }) => name))
  return scripts.flatMap(imported => {
    // Must precede the copy: audio is matched by the clip ids of the bundle, and the copy gets new
    // ones.
    resolveImportedAudio(imported, { imported: audioFor(imported, scripts, bundle) })
    const script = importedCopy(imported, usedNames, copy)
    if (!script) return []
    usedNames.add(script.name)
    const keys = shortcutOf(script)
    // The user's own workflow keeps its shortcut; the imported one loses it.
    if (keys && scriptOfKeys(host.store, keys)) script.meta.shortcut = null
    markImportedScenes(host, script)
    annotateImportedScript(host, script, manifest, facts)
    return { oldId: imported.id, script }
  })
}

/** Returns the imported music for one workflow, without that of the bundle's other workflows. */
function audioFor(
  script: WorkflowScript,
  scripts: readonly WorkflowScript[],
  { imported, skipped }: WorkflowBundle,
): readonly SharedAsset[] {
  const clipIds = (others: readonly WorkflowScript[]) =>
    new Set(others.flatMap(other => getAudios(other).map(({ id }) => id)))
  // An asset that no workflow claims goes to all of them. With clips a in one workflow, b in
  // another and an unclaimed asset c, the first gets a and c, the second b and c.
  const [own, all] = [clipIds([script]), clipIds(scripts)]
  return [...imported, ...skipped].filter(({ domain, id }) => domain === 'audio' && (own.has(id) || !all.has(id)))
}

/** Returns the workflows of a bundle with their order and folders. Null if the bundle has no list of workflows. */
export function workflowListIn(manifest: UnknownRecord): UnknownRecord | null {
  const list = manifest.workflowScripts ?? recordOf(manifest.tabs).workflowScripts
  if (isRecord(list)) return list
  // The empty object tells callers that a list was meant, though it is missing.
  return manifest.type === 'cp_workflow_list_share' ? {} : null
}
