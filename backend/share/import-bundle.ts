import * as v from 'valibot'
import { withoutMusicPaths } from '../../shared/foreign-music.ts'
import { isTooLarge, text } from '../../shared/outside-records.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { changedPages, type WebPage, withoutWebPages } from '../../shared/web-pages.ts'
import { type Archive, withArchive } from '../archives/read-archive.ts'
import type { Progress } from '../command.ts'
import { ActionFailure } from '../failures.ts'
import { isProtectedDomain } from '../protected/assets.ts'
import { makeProtectedAvailable } from '../protected/make-available.ts'
import type { Installation } from '../vts/installation.ts'
import { type BundleManifest, bundleManifest, manifestFile, oversizedBundle } from './bundle.ts'
import { type InstalledShared, installShared, type SharedAsset } from './install-shared.ts'
import { isInstallable } from './installable.ts'
import { readContent } from './listed-assets.ts'
import { type UnpackedAsset, unpackAssets } from './unpack-assets.ts'

export const importRequest = v.object({
  bundle_path: v.pipe(v.string(), v.minLength(1)),
  /** Expected bundle types, separated by `|`. Empty for any type. */
  expected_type: text,
  expected_tab_id: text,
})
export type ImportRequest = Readonly<v.InferOutput<typeof importRequest>>

export interface ImportedBundle {
  /** Also set on failure, so that the page can offer to import the bundle elsewhere. */
  readonly bundleType: string
  readonly expectedType: string
  /** The manifest that the page passed to the export. */
  readonly manifest: UnknownRecord
  readonly imported: readonly SharedAsset[]
  /** Assets that were on this computer before. */
  readonly skipped: readonly SharedAsset[]
  /** Names of files in the bundle that this launcher can't use. */
  readonly unread?: readonly string[]
  /** Names of pages from the web that were removed from item scenes, such as the sender's alerts. */
  readonly webPages?: readonly string[]
  /** Number of new files. Workflows that play the same file count once. */
  readonly importedCount: number
  readonly skippedCount: number
  /** Why VTube Studio can't see the encrypted assets yet. */
  readonly protectedProblem?: string
}

/**
 * Imports a bundle. Installs nothing if a listed asset is damaged, or if the bundle has another type than
 * expected.
 */
export async function importBundle(
  request: ImportRequest,
  installation: Installation,
  driveLetter: string,
  progress: (progress: Progress) => void,
): Promise<ImportedBundle> {
  return withArchive(request.bundle_path, async archive => {
    const pages: WebPage[] = []
    const manifest = withoutWebPages(await readManifest(archive), pages)
    const bundleInfo = { bundleType: manifest.type, expectedType: request.expected_type, manifest }
    if (!isExpected(manifest, request)) throw new ActionFailure(wrongTypeText, { ...bundleInfo, ...noAssets })
    const { listed, unlisted, unknownFiles: unread } = await readContent(archive)
    const unusable: UnpackedAsset[] = []
    const installed = await unpackAssets(archive, [...listed, ...unlisted], installation, progress, async unpacked => {
      for (const one of unpacked) {
        // Skip a scene that another version of VTube Studio has saved in an unknown form, and install the rest
        const mayBeUnusable = one.asset.domain === 'itemScenes' || unlisted.some(({ asset }) => asset === one.asset)
        const source = { ...one.asset, path: one.staged.path }
        if (mayBeUnusable && !(await isInstallable(one.asset.domain, source))) unusable.push(one)
      }
      // At 100 % the page no longer offers to cancel, which would leave half of the assets installed
      progress({ scope: 'share_bundle', key: 'progress.installingAssets', message: '正在安装素材...', percent: 100 })
      const usable = unpacked.filter(one => !unusable.includes(one))
      return installShared(usable, installation, pages)
    })
    const { webPages } = changedPages(pages)
    const unknown = [...unread, ...unusable.map(({ staged }) => staged.name)]
    // The page starts encrypted models itself
    const areProtected = listed.some(({ asset }) => asset.isSealed && isProtectedDomain(asset.domain))
    const problem = areProtected && (await makeProtectedAvailable(installation.folder, driveLetter)).problem?.error
    const [imported, skipped] = [installed.filter(({ wasThere }) => !wasThere), installed.filter(one => one.wasThere)]
    return {
      ...bundleInfo,
      imported: imported.map(({ asset }) => asset),
      skipped: skipped.map(({ asset }) => asset),
      ...(unknown.length > 0 && { unread: unknown }),
      ...(webPages && { webPages }),
      importedCount: filesIn(imported),
      skippedCount: filesIn(skipped),
      ...(problem && { protectedProblem: problem }),
    }
  })
}

function filesIn(installed: readonly InstalledShared[]): number {
  return new Set(installed.map(({ asset }) => asset.targetPath)).size
}

async function readManifest(archive: Archive): Promise<BundleManifest> {
  const content = (await archive.readText(manifestFile)) ?? ''
  const { success, output } = v.safeParse(v.pipe(v.string(), v.parseJson(), bundleManifest), content)
  if (success && isTooLarge(output)) throw oversizedBundle()
  if (success) return withoutMusicPaths(output)
  throw new ActionFailure({
    zh: '这不是分享包，或文件已损坏',
    en: 'This is no share package, or it is damaged',
    ja: 'これは共有パッケージではないか、破損しています',
  })
}

/** Returns true if the bundle has an expected type and, for a bundle from a tab, comes from the same tab. */
function isExpected({ type, tabId }: BundleManifest, { expected_type, expected_tab_id }: ImportRequest): boolean {
  const isOfType = expected_type === '' || expected_type.split('|').includes(type)
  return isOfType && (type !== 'cp_tab_share' || expected_tab_id === '' || tabId === expected_tab_id)
}

const wrongTypeText = {
  zh: '分享包类型不符，未导入任何内容',
  en: 'This share package belongs elsewhere; nothing was imported',
  ja: 'この共有パッケージはここでは使用できません。何もインポートされていません',
}
const noAssets = { imported: [], skipped: [], importedCount: 0, skippedCount: 0 }
