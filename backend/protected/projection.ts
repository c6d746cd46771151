import { copyFile, mkdir, symlink } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { driveRoot } from '../../platform/drives.ts'
import {
  isDeleted,
  linkTarget,
  lstatIfReadable,
  lstatIfThere,
  statIfReadable,
  statIfThere,
} from '../../platform/file-lookup.ts'
import { isInside, removeWithRetry, renameWithRetry, replaceFile } from '../../platform/files.ts'
import { readEach, requireAll } from '../../platform/read-each.ts'
import { listOf } from '../../shared/outside-records.ts'
import { unpackArchive } from '../archives/read-archive.ts'
import { isModelOrItemFile } from '../assets/file-kinds.ts'
import { innerFolder } from '../assets/staging.ts'
import { digestFiles } from '../content-digest.ts'
import { reasonTextOf, type Text } from '../failures.ts'
import { readJsonFile, readJsonIfThere } from '../json-file.ts'
import { stampOf } from '../models/encrypted-models.ts'
import { warnUser } from '../notices.ts'
import { driveFolder, type RuntimeRecord, runtimeFolder, runtimesOf } from '../runtime/record.ts'
import { installationAt } from '../vts/installation.ts'
import {
  forgetProtectedAsset,
  foundAssets,
  type ProtectedAsset,
  type ProtectedDomain,
  protectedDomains,
  readProtectedAssets,
} from './assets.ts'
import { holdsPayload, isSealedFolder, unsealPayload } from './sealed-payload.ts'

/** Shows VTube Studio the protected assets while the runtime is running, as links into the virtual drive. */

const shownAsset = v.object({
  domain: v.picklist(protectedDomains),
  fileName: v.string(),
  /** Stamp of the encrypted file; empty as soon as the asset is to be hidden. */
  stamp: v.string(),
  /** Stamp of the copy in VTube Studio's folder; empty when a link is there. */
  copy: v.string(),
  /** Identifies the folder that showed the asset. Versions up to 2.5 stored none. */
  folderId: v.optional(v.string(), ''),
})
type ShownAsset = Readonly<v.InferOutput<typeof shownAsset>>

/** Returns the assets that VTube Studio can use now. Deletes those that the user has deleted in its folders. */
export async function showProtectedAssets(runtime: RuntimeRecord): Promise<readonly ProtectedAsset[]> {
  const lists = await readProtectedAssets()
  // The encrypted models can be used without the assets
  const assets = runtime.models.length > 0 ? lists.found.flat() : foundAssets(lists)
  for (const { error } of lists.refused) warnOfFolder(reasonTextOf(error))
  const isRefused = ({ domain }: ShownAsset) => lists.refused.some(({ element }) => element === domain)
  const before = (await readShown(runtime)).filter(({ stamp }) => stamp !== '')
  // Check first: showing an asset creates a missing folder, and all other assets in it would pass for deleted
  const areDeleted = await Promise.all(before.map(shown => isGone(shownPathOf(runtime, shown), shown)))
  const deleted = new Set(before.filter((_, index) => areDeleted[index]))
  const visible: { readonly asset: ProtectedAsset; readonly shown: ShownAsset }[] = []
  const unusable: UnusableAsset[] = []
  for (const asset of assets) {
    const { fileName } = asset
    const earlier = before.find(known => isSameAsset(known, asset)) ?? null
    if (earlier?.stamp === asset.stamp && deleted.has(earlier)) {
      await forgetProtectedAsset(asset)
      continue
    }
    // A damaged or locked asset doesn't keep the others from VTube Studio
    const shown = await updateShown(runtime, asset, earlier).catch(error => {
      unusable.push({ fileName, reason: reasonTextOf(error) })
      return earlier
    })
    if (shown) visible.push({ asset, shown })
  }
  warnOfUnusable(unusable)
  // A copy whose encrypted file is gone stays in the list, so that it is removed with the others and never shared. So does
  // an asset that the user has deleted, until its encrypted file can be deleted
  const orphans = before.filter(
    known => (isRefused(known) || !deleted.has(known)) && !assets.some(asset => isSameAsset(known, asset)),
  )
  const shown = [...visible.map(entry => entry.shown), ...orphans]
  if (shown.length > 0 || before.length > 0) await replaceFile(listFile(runtime), JSON.stringify(shown))
  return visible.map(entry => entry.asset)
}

/**
 * Tells whether the user has deleted the file, and not replaced its whole folder, for example to move it to another disk.
 * Lists the folder only when the file isn't found: it can hold thousands.
 */
async function isGone(shownPath: string, { folderId }: ShownAsset): Promise<boolean> {
  if (await lstatIfReadable(shownPath)) return false
  return (folderId === '' || folderId === (await folderIdOf(shownPath))) && isDeleted(shownPath)
}

async function folderIdOf(file: string): Promise<string> {
  const folder = await statIfReadable(path.dirname(file))
  return folder ? `${folder.dev} ${folder.ino}` : ''
}

/** Shows an asset unless its current version is shown already. Null when the user's own file has its name. */
async function updateShown(
  runtime: RuntimeRecord,
  asset: ProtectedAsset,
  earlier: ShownAsset | null,
): Promise<ShownAsset | null> {
  const { domain, fileName, stamp } = asset
  const shownPath = shownPathOf(runtime, asset)
  const isThere = (await lstatIfThere(shownPath)) !== null
  if (isThere && earlier?.stamp === stamp) return { ...earlier, folderId: await folderIdOf(shownPath) }
  const isUsersOwn = isThere && !earlier && !(await isLeftBehind(shownPath, asset, runtime))
  if (isUsersOwn) return null
  const copy = await show(runtime, asset, shownPath)
  return { domain, fileName, stamp, copy, folderId: await folderIdOf(shownPath) }
}

function warnOfFolder({ zh, en, ja }: Text): void {
  warnUser({
    zh: `VTube Studio 暂时无法使用部分加密的挂件、背景或特效：${zh}`,
    en: `VTube Studio cannot use some encrypted items, backgrounds or effects now: ${en}`,
    ja: `VTube Studio で暗号化されたアイテム・背景・エフェクトの一部を今は使用できません: ${ja}`,
  })
}

interface UnusableAsset {
  readonly fileName: string
  readonly reason: Text
}

/** Warns the user, once for each reason: when a disk is not connected, hundreds of assets can be missing. */
function warnOfUnusable(assets: readonly UnusableAsset[]): void {
  for (const same of Map.groupBy(assets, ({ reason }) => reason.zh).values()) {
    const { zh, en, ja } = (same[0] as UnusableAsset).reason
    const names = same.map(({ fileName }) => fileName).join(', ')
    warnUser({
      zh: `VTube Studio 无法使用素材“${names}”：${zh}`,
      en: `VTube Studio cannot use "${names}": ${en}`,
      ja: `VTube Studio で「${names}」を使用できません: ${ja}`,
    })
  }
}

/**
 * Removes the assets from VTube Studio's folders. A file that can't be removed now doesn't keep the runtime from
 * stopping: the next `showProtectedAssets` recognises it by its content.
 */
export async function hideProtectedAssets(runtime: RuntimeRecord): Promise<void> {
  const all = await readShown(runtime)
  // If the process is ended half-way, the removed files must not pass for deleted by the user
  if (all.length > 0) await replaceFile(listFile(runtime), JSON.stringify(all.map(shown => ({ ...shown, stamp: '' }))))
  for (const shown of all) await hide(runtime, shown).catch(() => {})
}

/**
 * Returns true if a file in VTube Studio's folder is the decrypted copy of a protected asset, even if the encrypted file
 * is gone. Throws if that can't be read.
 */
export async function isDecryptedCopy(vtsFolder: string, domain: ProtectedDomain, fileName: string): Promise<boolean> {
  const runtimes = await runtimesOf(vtsFolder)
  const lists = await readEach(runtimes, async runtime => {
    const shown = v.parse(listOf(shownAsset), await readJsonIfThere(listFile(runtime)))
    return shown.some(asset => isSameAsset(asset, { domain, fileName }))
  })
  return lists.found.includes(true) || requireAll(lists).includes(true)
}

/** Removes an asset from VTube Studio's folder, unless the user has put a file of their own there. */
async function hide(runtime: RuntimeRecord, shown: ShownAsset): Promise<void> {
  const shownPath = shownPathOf(runtime, shown)
  const isCopy = shown.copy !== '' && shown.copy === (await copyStamp(shownPath))
  if (isCopy || (await isLinkIntoDrive(shownPath, runtime))) await removeWithRetry(shownPath)
}

/** Puts an asset into VTube Studio's folder. Returns the stamp of the copy; empty for a link. */
async function show(runtime: RuntimeRecord, asset: ProtectedAsset, shownPath: string): Promise<string> {
  await mkdir(path.dirname(shownPath), { recursive: true })
  if (runtime.mode === 'slow') {
    await unsealTo(asset, shownPath)
    return copyStamp(shownPath)
  }
  const behindDrive = path.join(driveFolder(runtime), folderOnDrive, asset.domain, asset.fileName)
  await unsealTo(asset, behindDrive)
  await removeWithRetry(shownPath)
  const onDrive = path.join(driveRoot(runtime.letter), folderOnDrive, asset.domain, asset.fileName)
  try {
    await symlink(onDrive, shownPath, isSealedFolder(asset.sealed) ? 'junction' : 'file')
    return ''
  } catch {
    // Without administrator rights Windows may refuse links to files
    await copyAtomically(behindDrive, shownPath)
    return copyStamp(shownPath)
  }
}

/**
 * Identifies a copy, so that a file of the user in its place is never removed. VTube Studio writes into the folders of
 * Live2D items, so the stamp of a folder doesn't depend on what is in it.
 */
async function copyStamp(shownPath: string): Promise<string> {
  const copy = await statIfThere(shownPath)
  if (!copy) return ''
  return copy.isDirectory() ? `${copy.dev} ${copy.ino} ${copy.birthtimeMs}` : stampOf(copy)
}

async function unsealTo({ sealed }: ProtectedAsset, target: string): Promise<void> {
  await mkdir(path.dirname(target), { recursive: true })
  const [aside, unpacked] = [`${target}.unsealed`, `${target}.unpacked`]
  try {
    await unsealPayload(sealed, aside)
    const isFolder = isSealedFolder(sealed)
    // A process that was killed while it unpacked can have left files there
    await removeWithRetry(unpacked)
    if (isFolder) await unpackArchive(aside, unpacked, isModelOrItemFile)
    await removeWithRetry(target)
    await renameWithRetry(isFolder ? await innerFolder(unpacked) : aside, target)
  } finally {
    await removeWithRetry(aside)
    await removeWithRetry(unpacked)
  }
}

async function copyAtomically(file: string, target: string): Promise<void> {
  const aside = `${target}.unsealed`
  try {
    await copyFile(file, aside)
    await renameWithRetry(aside, target)
  } finally {
    await removeWithRetry(aside)
  }
}

/** True when an earlier process showed the asset here, but was ended before it recorded that or could not remove it. */
async function isLeftBehind(shownPath: string, asset: ProtectedAsset, runtime: RuntimeRecord): Promise<boolean> {
  if (await isLinkIntoDrive(shownPath, runtime)) return true
  return isSealedFolder(asset.sealed) ? isFolderOf(asset, shownPath, runtime) : holdsPayload(shownPath, asset.sealed)
}

/**
 * True when a folder has only files of the encrypted item, and settings that VTube Studio has saved. Some may be missing:
 * the folder could not be removed completely.
 */
async function isFolderOf(asset: ProtectedAsset, shownPath: string, runtime: RuntimeRecord): Promise<boolean> {
  const unsealed = path.join(runtimeFolder(runtime.letter), 'unsealed-item')
  try {
    await unsealTo(asset, unsealed)
    const own = new Map((await digestFiles(unsealed, [''])).map(({ relativePath, sha256 }) => [relativePath, sha256]))
    const present = await digestFiles(shownPath, [''])
    return present.every(
      ({ relativePath, sha256 }) => relativePath.endsWith('.vtube.json') || own.get(relativePath) === sha256,
    )
  } finally {
    await removeWithRetry(unsealed)
  }
}

/** `assetLocation` in `backend/vts` recognises links to protected assets by this name. */
const folderOnDrive = 'protected_assets'

async function isLinkIntoDrive(shownPath: string, { letter }: RuntimeRecord): Promise<boolean> {
  const target = await linkTarget(shownPath)
  return target !== null && isInside(path.join(driveRoot(letter), folderOnDrive), target)
}

type AssetName = Pick<ProtectedAsset, 'domain' | 'fileName'>

function isSameAsset(one: AssetName, other: AssetName): boolean {
  return one.domain === other.domain && one.fileName === other.fileName
}

function shownPathOf({ vtsFolder }: RuntimeRecord, { domain, fileName }: AssetName) {
  return path.join(installationAt(vtsFolder)[domain], fileName)
}

async function readShown(runtime: RuntimeRecord): Promise<readonly ShownAsset[]> {
  return v.parse(listOf(shownAsset), await readJsonFile(listFile(runtime)))
}

function listFile({ letter }: RuntimeRecord): string {
  return path.join(runtimeFolder(letter), 'shown-assets.json')
}
