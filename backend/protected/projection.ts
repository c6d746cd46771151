import { copyFile, lstat, mkdir, readlink, rm, symlink } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { driveRoot } from '../../platform/drives.ts'
import { isInside, removePatiently, renamePatiently, replaceFile } from '../../platform/files.ts'
import { listOf } from '../../shared/outside-records.ts'
import { unpackArchive } from '../archives/read-archive.ts'
import { belongsToFigure } from '../assets/file-kinds.ts'
import { innerFolder } from '../assets/staging.ts'
import { failedOne } from '../disk-faults.ts'
import { readJsonFile } from '../json-file.ts'
import { fileStamp } from '../models/encrypted-models.ts'
import { tellUser } from '../notices.ts'
import { driveFolder, type RuntimeRecord, runtimeFolder } from '../runtime/record.ts'
import { installationAt } from '../vts/installation.ts'
import { forgetProtectedAsset, listProtectedAssets, type ProtectedAsset, protectedDomains } from './assets.ts'
import { holdsPayload, isSealedFolder, unsealPayload } from './sealed-payload.ts'

/** Shows VTube Studio the protected assets while the runtime is up, as links into the drive. */

const shownAsset = v.object({
  domain: v.picklist(protectedDomains),
  fileName: v.string(),
  /** Of the sealed asset; empty from the moment when it is to be hidden. */
  stamp: v.string(),
  /** Of the file in VTube Studio's folder where that is no link; else empty. */
  copy: v.string(),
})
type ShownAsset = Readonly<v.InferOutput<typeof shownAsset>>

/** Gives the assets that VTube Studio can use now. One that the user has deleted there meanwhile is forgotten. */
export async function showProtectedAssets(runtime: RuntimeRecord): Promise<readonly ProtectedAsset[]> {
  const before = (await readShown(runtime)).filter(({ stamp }) => stamp !== '')
  // without its folder, VTube Studio was removed or moved, and the user has deleted nothing
  const folders = installationAt(runtime.vtsFolder)
  const isThereFor = await Promise.all(protectedDomains.map(domain => exists(folders[domain])))
  const present = protectedDomains.filter((_, index) => isThereFor[index])
  const visible: { readonly asset: ProtectedAsset; readonly shown: ShownAsset }[] = []
  for (const asset of await listProtectedAssets()) {
    const { domain, fileName, stamp } = asset
    const earlier = before.find(known => known.domain === domain && known.fileName === fileName)
    const place = placeOf(runtime, asset)
    const isThere = await exists(place)
    const isUpToDate = earlier?.stamp === stamp
    if (isUpToDate && isThere) visible.push({ asset, shown: earlier })
    else if (isUpToDate && present.includes(domain)) await forgetProtectedAsset(asset)
    // a file of the user's own stays
    else if (!isThere || earlier || (await isLeftBehind(place, asset, runtime))) {
      const shown = (await tryToShow(runtime, asset, place)) ?? earlier
      if (shown) visible.push({ asset, shown })
    }
  }
  const shown = visible.map(entry => entry.shown)
  if (shown.length > 0 || before.length > 0) await replaceFile(listFile(runtime), JSON.stringify(shown))
  return visible.map(entry => entry.asset)
}

export async function hideProtectedAssets(runtime: RuntimeRecord): Promise<void> {
  const all = await readShown(runtime)
  // should this be ended in the middle, what is gone must not pass for deleted by the user
  if (all.length > 0) await replaceFile(listFile(runtime), JSON.stringify(all.map(shown => ({ ...shown, stamp: '' }))))
  for (const shown of all) {
    const place = placeOf(runtime, shown)
    const isOurs =
      (await isLinkIntoDrive(place, runtime)) || (shown.copy !== '' && shown.copy === (await fileStamp(place)))
    if (isOurs) await rm(place, { recursive: true, force: true }).catch(() => {})
  }
}

async function exists(place: string): Promise<boolean> {
  return (await lstat(place).catch(() => null)) !== null
}

/** One that is damaged or in use must not keep everything else from VTube Studio. */
async function tryToShow(runtime: RuntimeRecord, asset: ProtectedAsset, place: string): Promise<ShownAsset | null> {
  const { domain, fileName, stamp } = asset
  try {
    return { domain, fileName, stamp, copy: await show(runtime, asset, place) }
  } catch (error) {
    const { error: zh = '', error_en: en = zh, error_ja: ja = zh } = failedOne(error)
    tellUser({
      zh: `VTube Studio 无法使用素材“${fileName}”：${zh}`,
      en: `VTube Studio cannot use "${fileName}": ${en}`,
      ja: `VTube Studio で「${fileName}」を使用できません: ${ja}`,
    })
    return null
  }
}

/** Gives the stamp of a copy, or an empty text for a link. */
async function show(runtime: RuntimeRecord, asset: ProtectedAsset, place: string): Promise<string> {
  await mkdir(path.dirname(place), { recursive: true })
  if (runtime.mode === 'slow') {
    await unsealTo(asset, place)
    return fileStamp(place)
  }
  const behindDrive = path.join(driveFolder(runtime), folderOnDrive, asset.domain, asset.fileName)
  await unsealTo(asset, behindDrive)
  await removePatiently(place)
  const onDrive = path.join(driveRoot(runtime.letter), folderOnDrive, asset.domain, asset.fileName)
  try {
    await symlink(onDrive, place, isSealedFolder(asset.sealed) ? 'junction' : 'file')
    return ''
  } catch {
    // Windows lets not everybody make links to files
    await copyWhole(behindDrive, place)
    return fileStamp(place)
  }
}

async function unsealTo({ sealed }: ProtectedAsset, target: string): Promise<void> {
  await mkdir(path.dirname(target), { recursive: true })
  const [aside, unpacked] = [`${target}.unsealed`, `${target}.unpacked`]
  try {
    await unsealPayload(sealed, aside)
    const isFolder = isSealedFolder(sealed)
    if (isFolder) await unpackArchive(aside, unpacked, belongsToFigure)
    await removePatiently(target)
    await renamePatiently(isFolder ? await innerFolder(unpacked) : aside, target)
  } finally {
    await removePatiently(aside)
    await removePatiently(unpacked)
  }
}

async function copyWhole(file: string, target: string): Promise<void> {
  const aside = `${target}.unsealed`
  try {
    await copyFile(file, aside)
    await renamePatiently(aside, target)
  } finally {
    await removePatiently(aside)
  }
}

/** Whoever showed the asset there was ended before it was noted down. */
async function isLeftBehind(place: string, { sealed }: ProtectedAsset, runtime: RuntimeRecord): Promise<boolean> {
  return (await isLinkIntoDrive(place, runtime)) || holdsPayload(place, sealed)
}

/** By this name the panel knows where a link leads. */
const folderOnDrive = 'protected_assets'

async function isLinkIntoDrive(place: string, { letter }: RuntimeRecord): Promise<boolean> {
  const target = await readlink(place).catch(() => null)
  return target !== null && isInside(path.join(driveRoot(letter), folderOnDrive), target)
}

function placeOf({ vtsFolder }: RuntimeRecord, { domain, fileName }: Pick<ProtectedAsset, 'domain' | 'fileName'>) {
  return path.join(installationAt(vtsFolder)[domain], fileName)
}

async function readShown(runtime: RuntimeRecord): Promise<readonly ShownAsset[]> {
  return v.parse(listOf(shownAsset), await readJsonFile(listFile(runtime)))
}

function listFile({ letter }: RuntimeRecord): string {
  return path.join(runtimeFolder(letter), 'shown-assets.json')
}
