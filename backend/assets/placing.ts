import { createHash, randomBytes } from 'node:crypto'
import { lstat, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { insideFolder, renamePatiently } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { whileClaimed } from '../../platform/shared-file.ts'
import { digestFiles, digestOfAll } from '../content-digest.ts'
import { discard } from '../unfinished.ts'
import { ActionFailure } from '../vts/errors.ts'

export interface Destination {
  readonly folder: string
  readonly stem: string
  readonly ending: string
  /** Where two names with different endings mean the same thing to VTube Studio. */
  readonly ignoresEndings?: true
}

export interface PlacingRules {
  readonly renameOnConflict: boolean
  /** Names the asset of a package: it gets the same other name each time, and may replace its own earlier version there. */
  readonly collisionKey: string
  /** The key stands for this very content, so whatever differs there is the user's own change and stays. */
  readonly keepsChanges?: true
}

export interface Placed {
  readonly name: string
  readonly path: string
  readonly isRenamed: boolean
  /** The same content lay there already. */
  readonly wasThere: boolean
}

/** Moves a file or folder to its place. Nothing of the user is ever replaced: it gets another name, or this fails. */
export async function place(source: string, destination: Destination, rules: PlacingRules): Promise<Placed> {
  const { folder, stem, ending } = destination
  const name = stem + ending
  if (stem === '' || !insideFolder(folder, name)) {
    throw new ActionFailure({
      zh: `文件名无效: ${name.slice(0, 80)}`,
      en: 'This file name is not allowed',
      ja: 'このファイル名は使用できません',
    })
  }
  const present: readonly string[] = await readdir(folder).catch(() => [])
  const isFree = (other: string) => !present.some(entry => clashes(entry, other, destination))
  const placedAs = (other: string, wasThere: boolean): Placed => {
    return { name: other, path: path.join(folder, other), isRenamed: other !== name, wasThere }
  }
  const moveTo = async (other: string) => {
    // After a power cut a blank file would pass for the user's own change
    await untilOnDisk(source)
    const isMoved = await whileClaimed(folder, async () => {
      const now: readonly string[] = await readdir(folder).catch(() => [])
      // another import may have taken the name since the look
      if (now.some(entry => clashes(entry, other, destination)) === isFree(other)) return false
      await replaceEntry(source, path.join(folder, other))
      return true
    })
    return isMoved ? placedAs(other, false) : place(source, destination, rules)
  }

  const ofPackage = rules.collisionKey && `${stem}_${digestOfText(rules.collisionKey)}${ending}`
  for (const other of [ofPackage, name].filter(other => present.includes(other))) {
    if ((await digestOf(source)) === (await digestOf(path.join(folder, other)))) return placedAs(other, true)
  }
  if (present.includes(ofPackage)) return rules.keepsChanges ? placedAs(ofPackage, true) : moveTo(ofPackage)
  // Windows knows every file by a short name, too, such as `MYHAT~1.PNG`, which no list of the folder shows
  const isThere = (await lstat(path.join(folder, name)).catch(() => null)) !== null
  if (isFree(name) && !isThere) return moveTo(name)
  if (!rules.renameOnConflict) {
    throw new ActionFailure({
      zh: `已存在同名素材: ${name}`,
      en: 'There is an asset of this name already',
      ja: 'この名前の素材はすでにあります',
    })
  }
  if (ofPackage) return moveTo(ofPackage)
  let number = 2
  while (!isFree(`${stem}_${number}${ending}`)) number += 1
  return moveTo(`${stem}_${number}${ending}`)
}

/** What was there goes only when the new content is in its place. */
export async function replaceEntry(source: string, target: string): Promise<void> {
  const isFolder = (await stat(target).catch(() => null))?.isDirectory()
  if (!isFolder) return renamePatiently(source, target)
  // beside VTube Studio's own folders: inside them it would be one more asset
  const aside = path.join(path.dirname(path.dirname(target)), `.replaced_${randomBytes(6).toString('hex')}`)
  await renamePatiently(target, aside)
  try {
    await renamePatiently(source, target)
  } catch (error) {
    await renamePatiently(aside, target)
    throw error
  }
  await discard(aside)
}

/** Windows does not tell upper from lower case. */
function clashes(entry: string, name: string, { ignoresEndings }: Destination): boolean {
  const compared = (value: string) => (ignoresEndings ? path.parse(value).name : value).toLowerCase()
  return compared(entry) === compared(name)
}

async function digestOf(entry: string): Promise<string> {
  return digestOfAll(await digestFiles(entry, ['']))
}

function digestOfText(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 8)
}
