import { createHash } from 'node:crypto'
import { mkdir, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import { namesOnConnectedDisk, statIfThere } from '../../platform/file-lookup.ts'
import { renameWithRetry } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { maxRecordBytes, refuseRemoteReferences } from '../archives/remote-references.ts'
import { isModelOrItemFile } from '../assets/file-kinds.ts'
import { wrongKind } from '../assets/install.ts'
import { ActionFailure } from '../failures.ts'
import { sha256Of } from '../large-files.ts'
import type { Installation } from '../vts/installation.ts'
import { listProtectedAssets, ownerOf, type ProtectedDomain, saveOwner, sealedFileOf } from './assets.ts'
import { decryptedText, haveSameContent, isSealedFolder, isWholePayload } from './sealed-payload.ts'

export interface KeptAsset {
  /** The name that VTube Studio shows. */
  readonly fileName: string
  readonly sealed: string
  readonly wasThere: boolean
}

interface WantedAsset {
  readonly domain: ProtectedDomain
  readonly fileName: string
  /** The package that the asset comes with; empty for an asset that the user got on its own. */
  readonly packageId: string
}

/**
 * Stores an encrypted payload among the protected assets. It replaces only an earlier version from the same package. If
 * the user's own file or any other protected asset has the name, the payload gets a second name.
 */
export async function keepProtectedAsset(
  payload: string,
  { domain, fileName, packageId }: WantedAsset,
  installation: Installation,
): Promise<KeptAsset> {
  if (!isSealedFolder(payload) && !isModelOrItemFile(fileName)) throw wrongKind()
  if (domain === 'effects') await refuseRemotePreset(payload, fileName)
  const digest = await sha256Of(payload)
  const known = await listProtectedAssets(domain)
  const inFolder = await namesOnConnectedDisk(installation[domain])
  const foreign = new Set(inFolder.filter(name => !known.some(asset => asset.fileName === name)).map(keyOf))
  const { name: stem, ext } = splitName(fileName)
  const owner = packageId ? createHash('sha256').update(packageId).digest('hex') : digest
  const ownName = `${stem}_${owner.slice(0, 8)}${ext}`
  const hasOwnName = known.some(asset => asset.fileName === ownName)
  for (const name of hasOwnName ? [ownName, fileName] : [fileName, ownName]) {
    const sealed = sealedFileOf(domain, name)
    if (!sealed || foreign.has(keyOf(name))) continue
    const isThere = (await statIfThere(sealed)) !== null
    const storedFor = isThere ? await ownerOf(sealed) : null
    if (isThere && ((await sha256Of(sealed)) === digest || haveSameContent(sealed, payload))) {
      // Renew the stamp of an asset that the user deleted in VTube Studio: `showProtectedAssets` would delete it again
      if (!inFolder.includes(name)) await utimes(sealed, new Date(), new Date())
      if (storedFor === null) await saveOwner(sealed, owner)
      return { fileName: name, sealed, wasThere: true }
    }
    // Assets without an owner were stored by versions in which each package could replace them
    const isOwn = storedFor === owner || (storedFor === null && packageId !== '')
    if (isThere && !isOwn && isWholePayload(sealed)) continue
    if (!isWholePayload(payload)) throw damagedAsset(fileName)
    await mkdir(path.dirname(sealed), { recursive: true })
    await untilOnDisk(payload)
    await saveOwner(sealed, owner)
    await renameWithRetry(payload, sealed)
    return { fileName: name, sealed, wasThere: false }
  }
  throw new ActionFailure({
    zh: `文件名无效: ${fileName.slice(0, 80)}`,
    en: 'This file name is not allowed',
    ja: 'このファイル名は使用できません',
  })
}

/** Checks an encrypted effect preset like a plain one. VTube Studio gets the decrypted file. */
async function refuseRemotePreset(payload: string, fileName: string): Promise<void> {
  if ((await stat(payload)).size > maxRecordBytes) throw wrongKind()
  const content = decryptedText(payload)
  if (content !== null) refuseRemoteReferences(fileName, content)
}

function damagedAsset(name: string): ActionFailure {
  return new ActionFailure({
    zh: `素材 ${name} 已损坏`,
    en: `The asset ${name} is damaged`,
    ja: `素材 ${name} が破損しています`,
  })
}

function splitName(fileName: string): { readonly name: string; readonly ext: string } {
  const ext = /(\.effects\.json|\.[^.]*)$/i.exec(fileName)?.[0] ?? ''
  return { name: fileName.slice(0, fileName.length - ext.length), ext }
}

/**
 * Compares names as VTube Studio and Windows do: VTube Studio ignores the extension of a background, Windows the case.
 */
function keyOf(fileName: string): string {
  return splitName(fileName).name.toLowerCase()
}
