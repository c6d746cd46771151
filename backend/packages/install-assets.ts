import * as v from 'valibot'
import { isInside } from '../../platform/files.ts'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import { RUNTIME_DECRYPTION } from '../../shared/protected-assets.ts'
import { errorMembersOf } from '../../shared/text.ts'
import { ActionFailure, anyFailureOf } from '../failures.ts'
import { makeProtectedAvailable } from '../protected/make-available.ts'
import { isSealedPayload } from '../protected/sealed-payload.ts'
import type { Installation } from '../vts/installation.ts'
import { matchesDigests } from './damage.ts'
import { storeProtected } from './install-protected.ts'
import { installSceneFile } from './install-scene-file.ts'
import { storeFolder } from './location.ts'
import { damagedPreset } from './presets.ts'

const config = v.looseObject({ type: text, entry: text, runtimeFileName: text, sourceIsDirectory: flag })
const protection = v.looseObject({ mode: text, runtime: text, decryptPolicy: text })
const payload = v.looseObject({ originalName: text, encrypted: flag, sha256: text })

/** A package asset as the page sends it. */
export const packagedAsset = v.looseObject({
  assetId: v.pipe(v.string(), v.minLength(1)),
  packageId: text,
  domain: text,
  title: text,
  resolvedPayloadPath: text,
  sha256: text,
  runtimeProtection: text,
  protection: v.fallback(protection, { mode: '', runtime: '', decryptPolicy: '' }),
  payload: v.fallback(payload, { originalName: '', encrypted: false, sha256: '' }),
  configData: v.fallback(config, { type: '', entry: '', runtimeFileName: '', sourceIsDirectory: false }),
})
export type PackagedAsset = Readonly<v.InferOutput<typeof packagedAsset>>
export const installRequest = v.object({ assets: listOf(packagedAsset) })

export interface InstalledAssets {
  readonly partialSuccess: boolean
  readonly installedCount: number
  readonly failedCount: number
  readonly results: readonly InstalledAsset[]
}

export interface InstalledAsset {
  readonly assetId: string
  readonly requestedAssetId?: string
  readonly success: boolean
  readonly installedAsProtected?: boolean
  /** True if the same content was installed before. */
  readonly wasThere?: boolean
  /** False if the asset is stored but VTube Studio can't see it yet. */
  readonly runtimeReady?: boolean
  readonly installedResourceId?: string
  readonly runtimeName?: string
  /** The file to open in a web composition or unpacked archive. */
  readonly entryPath?: string
  readonly targetPath?: string
  readonly error?: string
  readonly error_en?: string
  readonly error_ja?: string
  readonly reason?: string
  readonly code?: string
}

/** Installs the assets that the page can't install as plain files: encrypted assets, and files of item scenes. */
export async function installAssets(
  assets: readonly PackagedAsset[],
  installation: Installation,
  driveLetter: string,
): Promise<InstalledAssets> {
  const stored: InstalledAsset[] = []
  for (const asset of assets) stored.push(await installAsset(asset, installation))
  const results = await withVisibility(stored, installation, driveLetter)
  const failedCount = results.filter(({ success }) => !success).length
  const installedCount = results.length - failedCount
  return { partialSuccess: installedCount > 0 && failedCount > 0, installedCount, failedCount, results }
}

async function installAsset(asset: PackagedAsset, installation: Installation): Promise<InstalledAsset> {
  const { assetId } = asset
  const named = { assetId, requestedAssetId: assetId }
  try {
    const file = await payloadOf(asset)
    const install = isProtected(asset, file) ? storeProtected : installSceneFile
    return { ...named, success: true, ...(await install(asset, file, installation)) }
  } catch (error) {
    return { ...named, ...anyFailureOf(error), reason: 'install_failed' }
  }
}

/**
 * Returns the asset's file. Throws unless the file is in the package store: the records come from the package and can
 * name any path.
 */
async function payloadOf(asset: PackagedAsset): Promise<string> {
  const { resolvedPayloadPath: file } = asset
  const store = await storeFolder()
  if (file === '' || !isInside(store, file)) {
    throw new ActionFailure({
      zh: '直播预设包中没有该素材',
      en: 'The live-preset package does not have this asset',
      ja: 'ライブプリセットパッケージにこの素材がありません',
    })
  }
  if (!(await matchesDigests(file, asset, store))) throw damagedPreset()
  return file
}

function isProtected({ payload, protection, runtimeProtection }: PackagedAsset, file: string): boolean {
  return (
    payload.encrypted ||
    runtimeProtection === 'encrypted-vfs' ||
    protection.mode === 'encrypted_payload' ||
    protection.runtime === 'vfs' ||
    protection.decryptPolicy === RUNTIME_DECRYPTION ||
    isSealedPayload(file)
  )
}

/**
 * Starts the runtime if encrypted assets were installed, and adds to each result whether VTube Studio can see the
 * asset.
 */
async function withVisibility(
  results: readonly InstalledAsset[],
  installation: Installation,
  driveLetter: string,
): Promise<readonly InstalledAsset[]> {
  if (!results.some(({ installedAsProtected }) => installedAsProtected)) return results
  const { names, problem } = await makeProtectedAvailable(installation.folder, driveLetter)
  return results.map(result => {
    if (!result.installedAsProtected) return result
    const runtimeReady = names.has(result.runtimeName ?? '')
    return { ...result, runtimeReady, ...(!runtimeReady && problem && errorMembersOf(problem)) }
  })
}
