import { copyFile, mkdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { isPlainFileName } from '../../platform/files.ts'
import { unpackArchive } from '../archives/read-archive.ts'
import { belongsToFigure, belongsToPage } from '../assets/file-kinds.ts'
import { unlessInstalled } from '../assets/installed-before.ts'
import { replaceEntry } from '../assets/placing.ts'
import { innerFolder, withStaging } from '../assets/staging.ts'
import { installPage, pagesFolder } from '../share/item-page.ts'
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
  const { assetId, domain, configData } = asset
  const { runtimeFileName, sourceIsDirectory, entry } = configData
  const isPage = domain === 'webCompositions'
  const request = {
    items: installation.items,
    ...(isPage ? { assetId, entry } : { runtimeFileName, sourceIsDirectory }),
  }
  const install = isPage ? placePage : placeItem
  const [installed] = await unlessInstalled(file, request, async () => {
    const place = await withStaging(installation, staging =>
      install(asset, file, path.join(staging, 'copy'), installation),
    )
    const runtimeName = path.relative(installation.items, place).replaceAll('\\', '/')
    return [{ fileName: runtimeName, runtimeName, targetPath: place, installedResourceId: runtimeName }]
  })
  if (!installed) return {}
  const { targetPath, runtimeName, installedResourceId } = installed
  const opened = isPage ? { entryPath: path.join(targetPath, ...entry.split('/')) } : {}
  return { targetPath, runtimeName, installedResourceId, ...opened }
}

type Place = (asset: PackagedAsset, file: string, copy: string, installation: Installation) => Promise<string>

/** A page that a friend has shared, or another package, may have the same name. */
const placePage: Place = async ({ assetId, configData }, file, copy, installation) => {
  await unpackArchive(file, copy, belongsToPage)
  await requireEntry(copy, configData.entry)
  const name = assetId.replace(/[^\p{L}\p{N}_-]/gu, '_').slice(0, 100)
  const rules = { renameOnConflict: true, collisionKey: assetId }
  return (await installPage({ path: copy, name }, configData.entry, rules, installation)).path
}

const placeItem: Place = async ({ configData }, file, copy, { items }) => {
  const { runtimeFileName: name, sourceIsDirectory } = configData
  // Windows tells no capitals
  const isOurs = name.startsWith(ownNames) && isPlainFileName(name) && name.toUpperCase() !== pagesFolder
  if (!isOurs) throw nameNotAllowed()
  if (sourceIsDirectory) await unpackArchive(file, copy, belongsToFigure)
  else await copyFile(file, copy)
  const place = path.join(items, name)
  await mkdir(items, { recursive: true })
  await replaceEntry(sourceIsDirectory ? await innerFolder(copy) : copy, place)
  return place
}

function nameNotAllowed(): ActionFailure {
  return new ActionFailure({
    zh: '挂件场景素材的文件名无效',
    en: 'The item scene names a file that is not allowed',
    ja: 'アイテムシーンに許可されていないファイルが指定されています',
  })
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
