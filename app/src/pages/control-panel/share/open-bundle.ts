import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { ImportedBundle } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { BundleImport, Panel } from '../panel.ts'
import type { CPTabBase } from '../tab-base.ts'
import { whileTransferring } from './busy-overlay.ts'
import { actualManifest, actualType, redirectBundle, warnMismatch } from './import-coordinator.ts'
import { plainModelsIn } from './import-notes.ts'
import { namesOfFiles, withImportedNames } from './imported-names.ts'
import { clearUnfinishedImport } from './unfinished-import.ts'

/** The kind of bundle that can be imported in one place. */
export interface BundleRequest {
  readonly title: string
  readonly busyText: string
  readonly types: readonly string[]
  readonly tabId?: string
  /** Name of this kind of bundle, for the message when the user has chosen another. */
  readonly label: string
}

/**
 * Lets the user choose a bundle, installs its files, and passes it to `applyBundle`. Returns true if the file is a
 * manifest without other files, which the caller must still import.
 */
export async function importBundleFile(
  owner: CPTabBase | Panel,
  request: BundleRequest,
  options: BundleImport,
  applyBundle: (bundle: ImportedBundle) => Promise<void>,
): Promise<boolean> {
  try {
    const opened = await openBundle(owner, request, options)
    if (opened === 'manifest file') return true
    if (!opened) return false
    const panel = 'cp' in owner ? owner.cp : owner
    // Applying the bundle can restart VTube Studio, which then lists the new models
    await panel.getTab('models')?.expectModels(plainModelsIn(opened).length)
    await cpStateStore.together(() => applyBundle(opened))
    return false
  } finally {
    await clearUnfinishedImport()
  }
}

/**
 * Null when nothing is left to import here: the user cancelled, the bundle was imported elsewhere, or a message has
 * explained the problem.
 */
async function openBundle(
  owner: CPTabBase | Panel,
  request: BundleRequest,
  { bundlePath: bundle_path, skipMismatchRedirect = false }: BundleImport,
): Promise<ImportedBundle | 'manifest file' | null> {
  const { title, busyText, types, tabId: expected_tab_id } = request
  const answer = await whileTransferring(busyText, () =>
    apiService.cpImportShare({
      title,
      expected_type: types.join('|'),
      ...(expected_tab_id && { expected_tab_id }),
      ...(bundle_path && { bundle_path }),
    }),
  )
  if (answer.cancelled) return null
  if (answer.success && answer.jsonOnly) return 'manifest file'
  const type = actualType(answer)
  const isWanted = matchesRequest(request, type, actualManifest(answer))
  if (answer.success && isWanted) {
    warnAboutProtectedAssets(answer)
    return withInstalledNames(answer)
  }
  if (type === '' || isWanted) showWarning(reasonOf(answer) || i18n.t('cp.share.importFailed'))
  else if (skipMismatchRedirect) warnMismatch(answer, request.label)
  else await redirectBundle(owner, answer, request.label)
  return null
}

function matchesRequest({ types, tabId }: BundleRequest, type: string, manifest: UnknownRecord): boolean {
  return types.includes(type) && (!tabId || manifest.tabId === tabId)
}

/** Warns about encrypted assets that are installed but that VTube Studio can't see. */
function warnAboutProtectedAssets({ protectedProblem }: ImportedBundle): void {
  if (!protectedProblem) return
  console.warn('[CP] protected assets of the bundle:', protectedProblem)
  showWarning(i18n.t('livePresets.protectedAssetFailed'))
}

function withInstalledNames(bundle: ImportedBundle): ImportedBundle {
  const names = namesOfFiles([...bundle.imported, ...bundle.skipped])
  return { ...bundle, manifest: withImportedNames(bundle.manifest, names) }
}

/** Returns a manifest that has no files as if it had come in a bundle. */
export function withoutFiles(manifest: UnknownRecord): ImportedBundle {
  return { bundleType: '', expectedType: '', manifest, imported: [], skipped: [], importedCount: 0, skippedCount: 0 }
}
