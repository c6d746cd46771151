import { copyFile, mkdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { isPlainFileName } from '../../platform/files.ts'
import { unpackArchive } from '../archives/read-archive.ts'
import { belongsToFigure, belongsToPage } from '../assets/file-kinds.ts'
import { unlessInstalled } from '../assets/installed-before.ts'
import { replaceEntry } from '../assets/placing.ts'
import { innerFolder, withStaging } from '../assets/staging.ts'
import { pagesFolder } from '../share/item-page.ts'
import { ActionFailure } from '../vts/errors.ts'
import type { Installation } from '../vts/installation.ts'
import type { InstalledAsset, PackagedAsset } from './install-assets.ts'

/** Names in the Items folder that begin like this are the launcher's own, and may be written over. */
const ownNames = 'TVR_SCENE_'

/** Puts a file of an item scene to its place among VTube Studio's items; archives are unpacked. */
export async function installSceneFile(
  asset: PackagedAsset,
  file: string,
  installation: Installation,
): Promise<Partial<InstalledAsset>> {
  const isWeb = asset.domain === 'webCompositions'
  const place = isWeb ? webPlaceOf(asset, installation) : nativePlaceOf(asset, installation)
  const isArchive = isWeb || asset.configData.sourceIsDirectory
  const { entry } = asset.configData
  const runtimeName = path.relative(installation.items, place).replaceAll('\\', '/')
  await unlessInstalled(file, { place, isArchive, entry: isWeb ? entry : '' }, async () => {
    await withStaging(installation, async staging => {
      const copy = path.join(staging, 'copy')
      if (isArchive) await unpackArchive(file, copy, isWeb ? belongsToPage : belongsToFigure)
      else await copyFile(file, copy)
      if (isWeb) await requireEntry(copy, entry)
      await mkdir(path.dirname(place), { recursive: true })
      await replaceEntry(isArchive && !isWeb ? await innerFolder(copy) : copy, place)
    })
    return [{ fileName: runtimeName, runtimeName, targetPath: place, installedResourceId: runtimeName }]
  })
  const opened = isWeb ? { entryPath: path.join(place, ...entry.split('/')) } : {}
  return { targetPath: place, runtimeName, installedResourceId: runtimeName, ...opened }
}

function nativePlaceOf({ configData }: PackagedAsset, { items }: Installation): string {
  const { runtimeFileName } = configData
  if (runtimeFileName.startsWith(ownNames) && isPlainFileName(runtimeFileName)) return path.join(items, runtimeFileName)
  throw new ActionFailure({
    zh: '挂件场景素材的文件名无效',
    en: 'The item scene names a file that is not allowed',
    ja: 'アイテムシーンに許可されていないファイルが指定されています',
  })
}

function webPlaceOf({ assetId }: PackagedAsset, { items }: Installation): string {
  return path.join(items, pagesFolder, assetId.replace(/[^\p{L}\p{N}_-]/gu, '_').slice(0, 100))
}

async function requireEntry(folder: string, entry: string): Promise<void> {
  const parts = entry.split('/')
  const file = path.join(folder, ...parts)
  if (parts.every(isPlainFileName) && (await stat(file).catch(() => null))?.isFile()) return
  throw new ActionFailure({
    zh: '网页挂件缺少入口文件',
    en: 'The web item does not have the page that it opens',
    ja: 'Web アイテムに開くページがありません',
  })
}
