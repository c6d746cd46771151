import * as v from 'valibot'
import { withoutMusicPlaces } from '../../shared/foreign-music.ts'
import { isBoundless, text } from '../../shared/outside-records.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { type Archive, withArchive } from '../archives/read-archive.ts'
import type { Progress } from '../command.ts'
import { isProtectedDomain } from '../protected/assets.ts'
import { bringUpProtected } from '../protected/bring-up.ts'
import { ActionFailure } from '../vts/errors.ts'
import type { Installation } from '../vts/installation.ts'
import { type BundleManifest, boundlessBundle, bundleManifest, manifestFile } from './bundle.ts'
import { type InstalledShared, installShared, type SharedAsset } from './install-shared.ts'
import { isInstallable } from './installable.ts'
import { readContent } from './listed-assets.ts'
import { type UnpackedAsset, unpackAssets } from './unpack-assets.ts'

export const importRequest = v.object({
  bundle_path: v.pipe(v.string(), v.minLength(1)),
  /** One type, or several joined by a vertical bar. */
  expected_type: text,
  expected_tab_id: text,
})
export type ImportRequest = Readonly<v.InferOutput<typeof importRequest>>

export interface ImportedShare {
  /** Also given on failure, so that the page can offer the right place. */
  readonly bundleType: string
  readonly expectedType: string
  /** As it was handed in at the export. */
  readonly manifest: UnknownRecord
  readonly imported: readonly SharedAsset[]
  /** What was there already. */
  readonly skipped: readonly SharedAsset[]
  /** Names of files in the bundle that nobody here can use. */
  readonly unread?: readonly string[]
  /** Two workflows can play one file. */
  readonly importedCount: number
  readonly skippedCount: number
  /** Why VTube Studio does not see the protected ones among them yet. */
  readonly protectedProblem?: string
}

/** Installs nothing unless the whole bundle is sound and of the expected type. */
export async function importBundle(
  request: ImportRequest,
  installation: Installation,
  driveLetter: string,
  progress: (progress: Progress) => void,
): Promise<ImportedShare> {
  return withArchive(request.bundle_path, async archive => {
    const manifest = await readManifest(archive)
    const described = { bundleType: manifest.type, expectedType: request.expected_type, manifest }
    if (!isExpected(manifest, request)) throw new ActionFailure(otherType, { ...described, ...noAssets })
    const { listed, unlisted, unread } = await readContent(archive)
    const unusable: UnpackedAsset[] = []
    const installed = await unpackAssets(archive, [...listed, ...unlisted], installation, progress, async unpacked => {
      for (const one of unpacked) {
        // VTube Studio changes the form of its scenes; one of another version keeps nothing else away
        const mayBeUnusable = one.asset.domain === 'itemScenes' || unlisted.some(({ asset }) => asset === one.asset)
        const source = { ...one.asset, path: one.staged.path }
        if (mayBeUnusable && !(await isInstallable(one.asset.domain, source))) unusable.push(one)
      }
      // from here on nobody may end it: half of the assets would stay
      progress({ scope: 'share_bundle', message: '正在安装素材...', percent: 100 })
      const usable = unpacked.filter(one => !unusable.includes(one))
      return installShared(usable, installation)
    })
    const unknown = [...unread, ...unusable.map(({ staged }) => staged.name)]
    // Encrypted models are the page's affair: it starts them
    const areProtected = listed.some(({ asset }) => asset.isSealed && isProtectedDomain(asset.domain))
    const problem = areProtected && (await bringUpProtected(installation.folder, driveLetter)).problem
    const [imported, skipped] = [installed.filter(({ wasThere }) => !wasThere), installed.filter(one => one.wasThere)]
    return {
      ...described,
      imported: imported.map(({ asset }) => asset),
      skipped: skipped.map(({ asset }) => asset),
      ...(unknown.length > 0 && { unread: unknown }),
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
  if (success && isBoundless(output)) throw boundlessBundle()
  if (success) return withoutMusicPlaces(output)
  throw new ActionFailure({
    zh: '这不是分享包，或文件已损坏',
    en: 'This is no share package, or it is damaged',
    ja: 'これは共有パッケージではないか、破損しています',
  })
}

/** A tab takes only its own bundles; the page then offers to bring others to their place. */
function isExpected({ type, tabId }: BundleManifest, { expected_type, expected_tab_id }: ImportRequest): boolean {
  const isOfType = expected_type === '' || expected_type.split('|').includes(type)
  return isOfType && (type !== 'cp_tab_share' || expected_tab_id === '' || tabId === expected_tab_id)
}

const otherType = {
  zh: '分享包类型不符，未导入任何内容',
  en: 'This share package belongs elsewhere; nothing was imported',
  ja: 'この共有パッケージはここでは使用できません。何もインポートされていません',
}
const noAssets = { imported: [], skipped: [], importedCount: 0, skippedCount: 0 }
