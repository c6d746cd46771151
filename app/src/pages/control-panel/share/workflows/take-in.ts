/*
 * Turns raw workflows from a bundle into copies that fit in beside the user's own. The order
 * matters: the scripts are normalized, the resource configs applied, the scripts adapted to the
 * names that this gives, and the lists of their tabs read, before the copies are made one after
 * the other. The copies share one set of taken names, so an earlier workflow has first choice.
 * Adding the results to the store is left to the caller.
 */
import { isRecord, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { ImportedShare, SharedAsset } from '../../../../../bridge/control-panel.ts'
import { i18n } from '../../../../services/i18n.ts'
import { resolveImportedAudio } from '../../workflow/audio/audio-service.ts'
import { scriptOfKeys, shortcutOf } from '../../workflow/script-shortcuts.ts'
import { getAudios } from '../../workflow/timeline-model.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { maybeLaunchImportedEncryptedModels } from '../encrypted-models.ts'
import { expressionModelOf } from '../import-notes.ts'
import { scriptWithNamesHere } from '../names-here.ts'
import { readListsOf } from '../read-lists.ts'
import { annotateImportedScript } from './annotate.ts'
import { applyImportedWorkflowResourceConfigs } from './config-routing.ts'
import { keepForeignScenes } from './foreign-scenes.ts'
import { type CopyOptions, importedCopy } from './imported-copy.ts'
import { withOwnWind } from './own-wind.ts'
import type { ShareHost } from './share-host.ts'

/** A manifest, and the assets that came with it. */
export type WorkflowBundle = Pick<ImportedShare, 'manifest' | 'imported' | 'skipped'>

/**
 * The members besides launchEncryptedModels are collected into `copy` and reach importedCopy
 * unchanged.
 */
export interface TakeInOptions extends CopyOptions {
  /** False where the caller has done so. */
  readonly launchEncryptedModels?: boolean
}

/** Prepares workflows from outside for the user's list, each with the id that it had. They are not in the store yet. */
export async function takeInWorkflows(
  host: ShareHost,
  given: readonly unknown[],
  bundle: WorkflowBundle,
  { launchEncryptedModels = true, ...copy }: TakeInOptions = {},
): Promise<readonly { readonly oldId: string; readonly script: WorkflowScript }[]> {
  const { manifest } = bundle
  // Entries that the store can't normalize drop out here, so the result can be shorter than the
  // input.
  const normalized = given.flatMap(raw => host.store._normalizeScript(raw) ?? [])
  if (launchEncryptedModels) {
    await maybeLaunchImportedEncryptedModels(bundle, i18n.t('workflow.share.startingModels'))
  }
  // The manifest comes from outside, so anything but an array counts as no configs.
  const configs = Array.isArray(manifest.resourceConfigs) ? manifest.resourceConfigs : []
  // Has to come before the next step, which needs the names that it returns.
  const names = await applyImportedWorkflowResourceConfigs(host, configs)
  const scripts = normalized.map(script => withOwnWind(scriptWithNamesHere(script, names), configs))
  await readListsOf(
    host.cp,
    scripts.flatMap(({ steps }) => steps.map(({ moduleId }) => moduleId)),
  )

  const files = new Set([...bundle.imported, ...bundle.skipped].map(({ fileName }) => fileName))
  // Grows in the loop below, because the new scripts aren't in the store yet. Without that, two
  // workflows in the bundle that are both called "Show" couldn't see each other's name.
  const taken = new Set(host.store.state.scripts.map(({ name }) => name))
  return scripts.flatMap(brought => {
    resolveImportedAudio(brought, { imported: audioFor(brought, scripts, bundle) })
    const script = importedCopy(brought, taken, copy)
    if (!script) return []
    taken.add(script.name)
    const keys = shortcutOf(script)
    // A workflow that is already in the store keeps its key combination, and the imported one goes
    // without.
    if (keys && scriptOfKeys(host.store, keys)) script.meta.shortcut = null
    keepForeignScenes(host, script)
    annotateImportedScript(host, script, manifest, files, expressionModelOf(bundle).id)
    return { oldId: brought.id, script }
  })
}

/** Music of the other workflows stays theirs. */
function audioFor(
  script: WorkflowScript,
  scripts: readonly WorkflowScript[],
  { imported, skipped }: WorkflowBundle,
): readonly SharedAsset[] {
  const clipIds = (others: readonly WorkflowScript[]) =>
    new Set(others.flatMap(other => getAudios(other).map(({ id }) => id)))
  const [own, all] = [clipIds([script]), clipIds(scripts)]
  // An asset that no workflow claims goes to each of them. If A has clip 1, B has clip 2 and the
  // bundle also brings clip 3, A gets 1 and 3, and B gets 2 and 3.
  return [...imported, ...skipped].filter(({ domain, id }) => domain === 'audio' && (own.has(id) || !all.has(id)))
}

/** The workflows of a bundle with several, and how its giver has filed them. Null for any other bundle. */
export function workflowListIn(manifest: UnknownRecord): UnknownRecord | null {
  // The member under `tabs` counts only if the one at the top is null or undefined.
  const list = manifest.workflowScripts ?? recordOf(manifest.tabs).workflowScripts
  if (isRecord(list)) return list
  // The empty record tells a list share without filing information from a bundle of another type,
  // which gives null.
  return manifest.type === 'cp_workflow_list_share' ? {} : null
}
