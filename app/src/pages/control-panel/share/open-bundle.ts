import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { ImportedShare } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showWarning } from '../../../utils/toast.ts'
import type { BundleImport, Panel } from '../panel.ts'
import type { CPTabBase } from '../tab-base.ts'
import { whileTransferring } from './busy.ts'
import { actualManifest, actualType, redirectBundle, warnMismatch } from './import-coordinator.ts'
import { namesOfFiles, withNamesHere } from './names-here.ts'
import { forgetUnfinishedImport } from './unfinished-import.ts'

/** What can be taken in at one place. */
export interface BundleWish {
  readonly title: string
  readonly busyText: string
  readonly types: readonly string[]
  readonly tabId?: string
  /** What people call it, when they have chosen something else. */
  readonly label: string
}

/**
 * Lets the user choose a bundle, has its files installed, and hands it over to be taken in. Gives true for a manifest
 * without any files, which is still to be read.
 */
export async function importBundleFile(
  owner: CPTabBase | Panel,
  wish: BundleWish,
  options: BundleImport,
  takeIn: (share: ImportedShare) => Promise<void>,
): Promise<boolean> {
  try {
    const opened = await openBundle(owner, wish, options)
    if (opened && opened !== 'manifest file') await cpStateStore.together(() => takeIn(opened))
    return opened === 'manifest file'
  } finally {
    await forgetUnfinishedImport()
  }
}

/** Null when there is nothing more to do: he backed out, went with the bundle to where it belongs, or knows why not. */
async function openBundle(
  owner: CPTabBase | Panel,
  wish: BundleWish,
  { bundlePath: bundle_path, skipMismatchRedirect = false }: BundleImport,
): Promise<ImportedShare | 'manifest file' | null> {
  const { title, busyText, types, tabId: expected_tab_id } = wish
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
  const isWanted = isWantedBy(wish, type, actualManifest(answer))
  if (answer.success && isWanted) {
    warnOfHidden(answer)
    return underNamesHere(answer)
  }
  if (type === '' || isWanted) showWarning(reasonOf(answer) || i18n.t('cp.share.importFailed'))
  else if (skipMismatchRedirect) warnMismatch(answer, wish.label)
  else await redirectBundle(owner, answer, wish.label)
  return null
}

function isWantedBy({ types, tabId }: BundleWish, type: string, manifest: UnknownRecord): boolean {
  return types.includes(type) && (!tabId || manifest.tabId === tabId)
}

/** Installed, but VTube Studio does not see them. */
function warnOfHidden({ protectedProblem }: ImportedShare): void {
  if (!protectedProblem) return
  console.warn('[CP] protected assets of the bundle:', protectedProblem)
  showWarning(i18n.t('livePresets.protectedAssetFailed'))
}

function underNamesHere(share: ImportedShare): ImportedShare {
  const names = namesOfFiles([...share.imported, ...share.skipped])
  return { ...share, manifest: withNamesHere(share.manifest, names) }
}

/** A manifest that came alone. */
export function withoutFiles(manifest: UnknownRecord): ImportedShare {
  return { bundleType: '', expectedType: '', manifest, imported: [], skipped: [], importedCount: 0, skippedCount: 0 }
}
