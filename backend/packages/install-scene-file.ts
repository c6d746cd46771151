/*
 * Installs one file of an item scene, either as an item or as a web page. `installSceneFile`
 * chooses between two installers of the same type and runs the chosen one in a staging folder,
 * unless `unlessInstalled` already has a result. The installer prepares its content at the path
 * `copy`, has it placed, and returns the final path. The names in the result are derived from that
 * path, so they stay right after a renaming.
 */
import { copyFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { statIfThere } from '../../platform/file-lookup.ts'
import { isPlainFileName } from '../../platform/files.ts'
import { unpackArchive } from '../archives/read-archive.ts'
import { isModelOrItemFile, isWebItemFile } from '../assets/file-kinds.ts'
import { unlessInstalled } from '../assets/install-cache.ts'
import { placeAsset } from '../assets/placing.ts'
import { innerFolder, withStaging } from '../assets/staging.ts'
import { ActionFailure } from '../failures.ts'
import { sha256Of } from '../large-files.ts'
import { installPage, pagesFolder } from '../share/item-page.ts'
import type { Installation } from '../vts/installation.ts'
import type { InstalledAsset, PackagedAsset } from './install-assets.ts'

/** Prefix of the launcher's own files in VTube Studio's Items folder. */
const launcherPrefix = 'TVR_SCENE_'

/** Copies a file of an item scene into VTube Studio's Items folder, and unpacks archives. */
export async function installSceneFile(
  asset: PackagedAsset,
  file: string,
  installation: Installation,
): Promise<Partial<InstalledAsset>> {
  const { assetId, domain, configData } = asset
  const { runtimeFileName, sourceIsDirectory, entry } = configData
  const isPage = domain === 'webCompositions'
  // Holds what shapes the result besides the file: a page depends on its id and entry, an item on
  // its file name and on whether its source is an archive.
  const request = {
    items: installation.items,
    ...(isPage ? { assetId, entry } : { runtimeFileName, sourceIsDirectory }),
  }
  const install = isPage ? installWebPage : installItem
  const [installed] = await unlessInstalled(file, request, async () => {
    const place = await withStaging(installation, staging =>
      install(asset, file, path.join(staging, 'copy'), installation),
    )
    // The name is relative to the Items folder and has forward slashes. With items in `C:\Items`,
    // the place `C:\Items\web\clock` gives "web/clock".
    const runtimeName = path.relative(installation.items, place).replaceAll('\\', '/')
    return [{ fileName: runtimeName, runtimeName, targetPath: place, installedResourceId: runtimeName }]
  })
  // The list can be empty as far as its type goes, so the first element may be undefined.
  if (!installed) return {}
  const { targetPath, runtimeName, installedResourceId } = installed
  // Worked out after `unlessInstalled`, so a page that was installed earlier gets its entry path,
  // too. The entry "html/index.html" is split at the slashes and joined to the page's folder.
  const opened = isPage ? { entryPath: path.join(targetPath, ...entry.split('/')) } : {}
  return { targetPath, runtimeName, installedResourceId, ...opened }
}

/**
 * `copy` is a path in the staging folder that the installer fills with a file or a folder. The
 * promise gives the full path of the installed result, not of `copy`.
 */
type SceneFileInstaller = (
  asset: PackagedAsset,
  file: string,
  copy: string,
  installation: Installation,
) => Promise<string>

/** Installs a web page. Another package or a shared page may have the same name, so this one can get another name. */
const installWebPage: SceneFileInstaller = async ({ assetId, configData }, file, copy, installation) => {
  await unpackArchive(file, copy, isWebItemFile)
  // Must come after unpacking, since it looks for the entry on the disk, and before `installPage`,
  // so that a page without its entry is not installed.
  await requireEntry(copy, configData.entry)
  // Two ids can end up with the same name, such as "a.b" and "a b", or long ids that differ only
  // after the first 100 characters. The collision key is therefore the whole id.
  const name = assetId.replace(/[^\p{L}\p{N}_-]/gu, '_').slice(0, 100)
  const rules = { renameOnConflict: true, collisionKey: assetId }
  return (await installPage({ path: copy, name }, configData.entry, rules, installation)).path
}

const installItem: SceneFileInstaller = async ({ configData }, file, copy, { items }) => {
  const { runtimeFileName: name, sourceIsDirectory } = configData
  // Windows ignores case in file names
  const isOurs = name.startsWith(launcherPrefix) && isPlainFileName(name) && name.toUpperCase() !== pagesFolder
  // Thrown before anything is unpacked or copied. "cat.png" is refused for its missing prefix,
  // while "TVR_SCENE_cat.png" passes that check.
  if (!isOurs) throw nameNotAllowed()
  if (sourceIsDirectory) await unpackArchive(file, copy, isModelOrItemFile)
  else await copyFile(file, copy)
  // The Items folder may not exist yet. With `recursive`, an existing one is no error.
  await mkdir(items, { recursive: true })
  // A folder's name is not split at a dot. "TVR_SCENE_a.b" stays whole for a folder, but for a
  // file it gives the stem "TVR_SCENE_a" and the extension ".b".
  const { name: stem, ext: ending } = sourceIsDirectory ? { name, ext: '' } : path.parse(name)
  // Another preset may have its own file of this name in use
  const rules = { renameOnConflict: true, collisionKey: await sha256Of(file), keepsChanges: true } as const
  const content = sourceIsDirectory ? await innerFolder(copy) : copy
  return (await placeAsset(content, { folder: items, stem, extension: ending }, rules)).path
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
  // The name check comes first, so the disk is not looked at for an entry with an unusable part. A
  // missing file and a folder of that name both lead to the failure below.
  if (parts.every(isPlainFileName) && (await statIfThere(file))?.isFile()) return
  throw new ActionFailure({
    zh: '网页挂件缺少入口文件',
    en: 'The web item does not have the page that it opens',
    ja: 'Web アイテムに開くページがありません',
  })
}
