import { createHash } from 'node:crypto'
import { readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { insideFolder } from '../../platform/files.ts'
import { digestFiles, digestOfAll } from '../content-digest.ts'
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
}

export interface Placed {
  readonly name: string
  readonly path: string
  readonly isRenamed: boolean
}

/** Moves a file or folder to its place. Nothing of the user is ever replaced: it gets another name, or this fails. */
export async function place(source: string, destination: Destination, rules: PlacingRules): Promise<Placed> {
  const { folder, stem, ending } = destination
  const name = stem + ending
  const target = insideFolder(folder, name)
  if (stem === '' || !target) {
    throw new ActionFailure({ zh: `文件名无效: ${name.slice(0, 80)}`, en: 'This file name is not allowed' })
  }
  const present: readonly string[] = await readdir(folder).catch(() => [])
  const isFree = (other: string) => !present.some(entry => clashes(entry, other, destination))
  const moveTo = async (other: string) => {
    await replaceEntry(source, path.join(folder, other))
    return { name: other, path: path.join(folder, other), isRenamed: other !== name }
  }

  const ofPackage = rules.collisionKey && `${stem}_${digestOfText(rules.collisionKey)}${ending}`
  if (ofPackage && present.includes(ofPackage)) return moveTo(ofPackage)
  if (isFree(name)) return moveTo(name)
  if (present.includes(name) && (await digestOf(source)) === (await digestOf(target))) {
    return { name, path: target, isRenamed: false }
  }
  if (!rules.renameOnConflict) {
    throw new ActionFailure({ zh: `已存在同名素材: ${name}`, en: 'There is an asset of this name already' })
  }
  if (ofPackage) return moveTo(ofPackage)
  let number = 2
  while (!isFree(`${stem}_${number}${ending}`)) number += 1
  return moveTo(`${stem}_${number}${ending}`)
}

/** What was there goes only when the new content is in its place. */
export async function replaceEntry(source: string, target: string): Promise<void> {
  const aside = `${source}.replaced`
  const hadOld = await rename(target, aside).then(
    () => true,
    (error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') throw error
      return false
    },
  )
  try {
    await rename(source, target)
  } catch (error) {
    if (hadOld) await rename(aside, target)
    throw error
  }
  await rm(aside, { recursive: true, force: true })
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
