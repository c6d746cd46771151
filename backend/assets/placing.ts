import { createHash, randomBytes } from 'node:crypto'
import path from 'node:path'
import { lstatIfThere, namesOnConnectedDisk, statIfThere } from '../../platform/file-lookup.ts'
import { insideFolder, renameWithRetry } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { withFileLock } from '../../platform/shared-file.ts'
import { type DigestedFile, digestFiles, digestOfAll } from '../content-digest.ts'
import { ActionFailure } from '../failures.ts'
import { warnUser } from '../notices.ts'
import { discard } from '../unfinished.ts'
import { isShownFile } from './file-kinds.ts'

export interface Destination {
  readonly folder: string
  readonly stem: string
  readonly extension: string
  /** True where VTube Studio takes names that differ only in their extension for the same asset. */
  readonly ignoresExtension?: true
}

export interface PlacingRules {
  readonly renameOnConflict: boolean
  /**
   * Identifies an asset of a package. On a conflict it gets the same other name each time, and replaces its earlier
   * version there.
   */
  readonly collisionKey: string
  /**
   * True when the key stands for exactly this content. An installed file that differs was then changed by the user, and
   * stays.
   */
  readonly keepsChanges?: true
  /**
   * Paths of files that are still as the launcher installed them. An earlier version that isn't among them may have the
   * user's changes, so it gets a free name instead of being replaced. Without this list, all are replaced.
   */
  readonly unchanged?: readonly string[]
}

export interface PlacedAsset {
  readonly name: string
  readonly path: string
  readonly isRenamed: boolean
  /** True when the same content was already there. */
  readonly wasThere: boolean
}

/**
 * Moves a file or folder into `destination`. Never replaces the user's own files: on a conflict the new file gets
 * another name, or this throws. Throws also when the folder can't be listed.
 */
export async function placeAsset(source: string, destination: Destination, rules: PlacingRules): Promise<PlacedAsset> {
  const { folder, stem, extension } = destination
  const name = stem + extension
  if (stem === '' || !insideFolder(folder, name)) {
    throw new ActionFailure({
      zh: `文件名无效: ${name.slice(0, 80)}`,
      en: 'This file name is not allowed',
      ja: 'このファイル名は使用できません',
    })
  }
  const present = await namesOnConnectedDisk(folder)
  const isFree = (other: string) => !present.some(entry => clashes(entry, other, destination))
  const placedAs = (other: string, wasThere: boolean): PlacedAsset => {
    return { name: other, path: path.join(folder, other), isRenamed: other !== name, wasThere }
  }
  const moveTo = async (other: string, mayHaveChanges = false) => {
    // After a power cut an empty file would pass for the user's own change
    await untilOnDisk(source)
    const isMoved = await withFileLock(folder, async () => {
      const now = await namesOnConnectedDisk(folder)
      // Another import may have taken the name meanwhile
      if (now.some(entry => clashes(entry, other, destination)) === isFree(other)) return false
      if (mayHaveChanges) await keepEarlier(other, freeName(path.basename(other, extension), now, destination), folder)
      await replaceEntry(source, path.join(folder, other))
      return true
    })
    return isMoved ? placedAs(other, false) : placeAsset(source, destination, rules)
  }

  const ofPackage = rules.collisionKey && `${stem}_${digestOfText(rules.collisionKey)}${extension}`
  for (const other of [ofPackage, name].filter(other => present.includes(other))) {
    if (await hasContentOf(source, path.join(folder, other))) return placedAs(other, true)
  }
  if (present.includes(ofPackage)) {
    if (rules.keepsChanges) return placedAs(ofPackage, true)
    return moveTo(ofPackage, await mayBeChanged(path.join(folder, ofPackage), rules))
  }
  // An earlier version of the same asset, which nobody has changed
  if (present.includes(name) && rules.unchanged?.includes(path.join(folder, name))) return moveTo(name)
  // Windows also opens a file by its short name, such as `MYHAT~1.PNG`, which no folder list shows
  const isThere = (await lstatIfThere(path.join(folder, name))) !== null
  if (isFree(name) && !isThere) return moveTo(name)
  if (!rules.renameOnConflict) {
    throw new ActionFailure({
      zh: `已存在同名素材: ${name}`,
      en: 'There is an asset of this name already',
      ja: 'この名前の素材はすでにあります',
    })
  }
  return moveTo(ofPackage || freeName(stem, present, destination))
}

/** Returns the name with the first number that no file in the folder has. */
function freeName(stem: string, present: readonly string[], destination: Destination): string {
  for (let number = 2; ; number += 1) {
    const name = `${stem}_${number}${destination.extension}`
    if (!present.some(entry => clashes(entry, name, destination))) return name
  }
}

/** False for folders: VTube Studio itself can write into the folder of a Live2D item. */
async function mayBeChanged(file: string, { unchanged }: PlacingRules): Promise<boolean> {
  if (!unchanged || unchanged.includes(file)) return false
  return (await statIfThere(file))?.isFile() === true
}

async function keepEarlier(name: string, newName: string, folder: string): Promise<void> {
  await renameWithRetry(path.join(folder, name), path.join(folder, newName))
  warnUser({
    zh: `直播预设重新安装了自带的素材“${name}”。原来的文件可能有改动，已保留为“${newName}”`,
    en: `The live preset has installed its own “${name}” again. The earlier file may have your changes: it is now “${newName}”`,
    ja: `ライブプリセットが付属の素材「${name}」を再インストールしました。以前のファイルは変更されている可能性があるため、「${newName}」として残してあります`,
  })
}

/** Replaces a file or folder. The old content is deleted only after the new one is in its place. */
export async function replaceEntry(source: string, target: string): Promise<void> {
  const isFolder = (await statIfThere(target))?.isDirectory()
  if (!isFolder) return renameWithRetry(source, target)
  // Outside the folder that VTube Studio lists, where it would appear as another asset
  const aside = path.join(path.dirname(path.dirname(target)), `.replaced_${randomBytes(6).toString('hex')}`)
  await renameWithRetry(target, aside)
  try {
    await renameWithRetry(source, target)
  } catch (error) {
    await renameWithRetry(aside, target)
    throw error
  }
  await discard(aside)
}

/** Tells whether two names stand for the same asset. Windows ignores case. */
function clashes(entry: string, name: string, { ignoresExtension }: Destination): boolean {
  const compared = (value: string) => (ignoresExtension ? path.parse(value).name : value).toLowerCase()
  return compared(entry) === compared(name)
}

/**
 * True if the installed file or folder has the same content. Ignores notes that the user keeps in the folder. False if
 * it can't be read: the source then gets another name beside it.
 */
async function hasContentOf(source: string, installed: string): Promise<boolean> {
  const wanted = await digestFiles(source, [''])
  const present = await digestFiles(installed, ['']).catch(() => null)
  const isWanted = ({ relativePath }: DigestedFile) => wanted.some(file => file.relativePath === relativePath)
  const compared = present?.filter(file => isWanted(file) || isShownFile(file.relativePath))
  return compared !== undefined && digestOfAll(compared) === digestOfAll(wanted)
}

function digestOfText(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 8)
}
