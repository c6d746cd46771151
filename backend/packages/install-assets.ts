import * as v from 'valibot'
import { isInside } from '../../platform/files.ts'
import { flag, listOf, text } from '../../shared/outside-records.ts'
import { RUNTIME_DECRYPTION } from '../../shared/protected-assets.ts'
import { failedOne } from '../disk-faults.ts'
import { bringUpProtected } from '../protected/bring-up.ts'
import { isSealedPayload } from '../protected/sealed-payload.ts'
import { ActionFailure } from '../vts/errors.ts'
import type { Installation } from '../vts/installation.ts'
import { isAsPacked } from './damage.ts'
import { damagedPackage } from './install.ts'
import { storeProtected } from './install-protected.ts'
import { installSceneFile } from './install-scene-file.ts'
import { storeFolder } from './location.ts'

const config = v.looseObject({ type: text, entry: text, runtimeFileName: text, sourceIsDirectory: flag })
const protection = v.looseObject({ mode: text, runtime: text, decryptPolicy: text })
const payload = v.looseObject({ originalName: text, encrypted: flag, sha256: text })

/** A package asset as the page hands it in. */
export const packagedAsset = v.looseObject({
  assetId: v.pipe(v.string(), v.minLength(1)),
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
  /** The same content lay there already. */
  readonly wasThere?: boolean
  /** False: stored, but VTube Studio does not see it yet. */
  readonly runtimeReady?: boolean
  readonly installedResourceId?: string
  readonly runtimeName?: string
  /** The file of a web composition or unpacked archive that is opened. */
  readonly entryPath?: string
  readonly targetPath?: string
  readonly error?: string
  readonly reason?: string
  readonly code?: string
}

/** Installs what the page cannot bring in as plain files: protected assets, and the files of item scenes. */
export async function installAssets(
  assets: readonly PackagedAsset[],
  installation: Installation,
  driveLetter: string,
): Promise<InstalledAssets> {
  const stored: InstalledAsset[] = []
  for (const asset of assets) stored.push(await installOne(asset, installation))
  const results = await withVisibility(stored, installation, driveLetter)
  const failedCount = results.filter(({ success }) => !success).length
  const installedCount = results.length - failedCount
  return { partialSuccess: installedCount > 0 && failedCount > 0, installedCount, failedCount, results }
}

async function installOne(asset: PackagedAsset, installation: Installation): Promise<InstalledAsset> {
  const { assetId } = asset
  const named = { assetId, requestedAssetId: assetId }
  try {
    const file = await payloadOf(asset)
    const install = isProtected(asset, file) ? storeProtected : installSceneFile
    return { ...named, success: true, ...(await install(asset, file, installation)) }
  } catch (error) {
    return { ...named, ...failedOne(error), reason: 'install_failed' }
  }
}

/** Only what lies in the store is a package's payload, whatever its records say. */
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
  if (!(await isAsPacked(file, asset, store))) throw damagedPackage()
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

/** Protected assets are of use only when VTube Studio sees them, and the runtime shows them all at once. */
async function withVisibility(
  results: readonly InstalledAsset[],
  installation: Installation,
  driveLetter: string,
): Promise<readonly InstalledAsset[]> {
  if (!results.some(({ installedAsProtected }) => installedAsProtected)) return results
  const { names, problem } = await bringUpProtected(installation.folder, driveLetter)
  return results.map(result => {
    if (!result.installedAsProtected) return result
    const runtimeReady = names.has(result.runtimeName ?? '')
    return { ...result, runtimeReady, ...(!runtimeReady && problem && { error: problem }) }
  })
}
