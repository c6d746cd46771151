import { mkdir, readdir, stat, utimes } from 'node:fs/promises'
import path from 'node:path'
import { renamePatiently } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { belongsToFigure } from '../assets/file-kinds.ts'
import { wrongKind } from '../assets/install.ts'
import { sha256Of } from '../large-files.ts'
import { ActionFailure } from '../vts/errors.ts'
import type { Installation } from '../vts/installation.ts'
import { listProtectedAssets, type ProtectedDomain, sealedFileOf } from './assets.ts'
import { isSealedFolder, isWholePayload } from './sealed-payload.ts'

export interface KeptAsset {
  /** By which VTube Studio will know it. */
  readonly fileName: string
  readonly sealed: string
  readonly wasThere: boolean
}

/**
 * Takes a sealed payload among the protected assets. A name that the user's own file has, or another protected asset,
 * is not taken; `mayReplace` says that the name belongs to this asset, so that what lies there is its earlier version.
 */
export async function keepProtectedAsset(
  payload: string,
  wanted: { readonly domain: ProtectedDomain; readonly fileName: string; readonly mayReplace: boolean },
  installation: Installation,
): Promise<KeptAsset> {
  const { domain, fileName, mayReplace } = wanted
  if (!isSealedFolder(payload) && !belongsToFigure(fileName)) throw wrongKind()
  const digest = await sha256Of(payload)
  const known = (await listProtectedAssets()).filter(asset => asset.domain === domain)
  const inFolder: readonly string[] = await readdir(installation[domain]).catch(() => [])
  const foreign = new Set(inFolder.filter(name => !known.some(asset => asset.fileName === name)).map(keyOf))
  const { name: stem, ext } = splitName(fileName)
  for (const name of [fileName, `${stem}_${digest.slice(0, 8)}${ext}`]) {
    const sealed = sealedFileOf(domain, name)
    if (!sealed || foreign.has(keyOf(name))) continue
    const isThere = (await stat(sealed).catch(() => null)) !== null
    if (isThere && (await sha256Of(sealed)) === digest) {
      // As a new one: what the user has deleted in VTube Studio would be forgotten here
      if (!inFolder.includes(name)) await utimes(sealed, new Date(), new Date())
      return { fileName: name, sealed, wasThere: true }
    }
    if (isThere && !mayReplace && name === fileName) continue
    if (!isWholePayload(payload)) throw damagedAsset(fileName)
    await mkdir(path.dirname(sealed), { recursive: true })
    await untilOnDisk(payload)
    await renamePatiently(payload, sealed)
    return { fileName: name, sealed, wasThere: false }
  }
  throw new ActionFailure({
    zh: `文件名无效: ${fileName.slice(0, 80)}`,
    en: 'This file name is not allowed',
    ja: 'このファイル名は使用できません',
  })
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

/** VTube Studio knows backgrounds by their names without endings, and Windows tells no capitals. */
function keyOf(fileName: string): string {
  return splitName(fileName).name.toLowerCase()
}
