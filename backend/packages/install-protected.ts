/*
 * Takes in an asset that stays encrypted, by one of two routes. A model is staged and handed to
 * `addEncryptedModel`. An asset of another protected domain is written as one sealed file to a
 * staging folder, and `keepProtectedAsset` takes it from there. Both routes return the name that
 * the asset really got, since that can differ from the one asked for.
 */
import { createWriteStream } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { backendStateFolder } from '../../platform/folders.ts'
import { stageFile, withStaging } from '../assets/staging.ts'
import { ActionFailure } from '../failures.ts'
import { isProtectedDomain, type ProtectedDomain } from '../protected/assets.ts'
import { keepProtectedAsset } from '../protected/keep.ts'
import { isSealedFolder, isSealedPayload, sealedPayload } from '../protected/sealed-payload.ts'
import { addEncryptedModel } from '../share/add-encrypted-model.ts'
import type { Installation } from '../vts/installation.ts'
import type { InstalledAsset, PackagedAsset } from './install-assets.ts'

/** Stores an encrypted asset without decrypting it. */
export async function storeProtected(
  asset: PackagedAsset,
  file: string,
  installation: Installation,
): Promise<Partial<InstalledAsset>> {
  const { domain, assetId } = asset
  if (domain === 'models') {
    const rules = { targetName: '', renameOnConflict: true, collisionKey: assetId }
    const { fileName, targetPath } = await withStaging(installation, async staging =>
      addEncryptedModel(await stageFile(file, staging), rules, installation),
    )
    // Taken from the returned file name and not from the asset, because `renameOnConflict` allows
    // another name.
    const runtimeName = path.parse(fileName).name
    return { installedAsProtected: true, runtimeName, installedResourceId: runtimeName, targetPath }
  }
  // Also narrows `domain` to `ProtectedDomain`, which the two name helpers and the lookup
  // `installation[domain]` need.
  if (!isProtectedDomain(domain)) {
    throw new ActionFailure({
      zh: '不支持此类受保护素材',
      en: 'Protected assets of this kind cannot be used',
      ja: 'この種類の保護された素材は使用できません',
    })
  }
  const fileName = runtimeNameOf(asset, domain)
  const kept = await withStaging({ assets: backendStateFolder() }, async staging => {
    const sealed = path.join(staging, 'sealed')
    // A payload that is already sealed is copied byte for byte. Anything else is streamed through
    // `sealedPayload`, so it needn't fit into memory. Both are awaited, so `keepProtectedAsset`
    // doesn't get a half-written file.
    if (isSealedPayload(file)) await copyFile(file, sealed)
    else await pipeline(sealedPayload(file, false), createWriteStream(sealed))
    return keepProtectedAsset(sealed, { domain, fileName, packageId: asset.packageId }, installation)
  })
  return {
    installedAsProtected: true,
    wasThere: kept.wasThere,
    runtimeName: kept.fileName,
    installedResourceId: resourceIdOf(kept.fileName, domain),
    targetPath: path.join(installation[domain], kept.fileName),
  }
}

/**
 * Returns a file name made from the asset's id. Creators can use the same id, so the caller must keep packages apart.
 */
function runtimeNameOf({ assetId, payload, resolvedPayloadPath }: PackagedAsset, domain: ProtectedDomain): string {
  // The id " my cat.v2 " becomes "my_cat_v2". Different ids can give the same stem: "a.b" and "a
  // b" both become "a_b".
  const stem = assetId.trim().replace(/[^\p{L}\p{N}_-]/gu, '_')
  if (domain === 'effects') return `${stem}.effects.json`
  if (isSealedFolder(resolvedPayloadPath)) return stem
  // The original name decides the extension, and the resolved path is used only if that name has
  // none. "Cat.PNG" adds ".png".
  return stem + (path.extname(payload.originalName) || path.extname(resolvedPayloadPath)).toLowerCase()
}

/** Returns the id that VTube Studio uses. Only items keep their file extension. */
function resourceIdOf(fileName: string, domain: ProtectedDomain): string {
  // Undoes the ending that `runtimeNameOf` adds. `path.parse` would turn "glow.effects.json" into
  // "glow.effects", not "glow".
  if (domain === 'effects') return fileName.replace(/\.effects\.json$/, '')
  return domain === 'backgrounds' ? path.parse(fileName).name : fileName
}
