import { rm } from 'node:fs/promises'
import path from 'node:path'
import { readIfThere, replaceFile, setAsideSync } from '../platform/files.ts'
import { backendStateFolder } from '../platform/folders.ts'
import { changeSharedFile } from '../platform/shared-file.ts'
import { tellUser } from './notices.ts'

/**
 * JSON files of the state folder, or of another one when a full path is given. Each has a copy beside it, so that one that
 * was damaged costs nothing: it is set aside, and the copy takes its place.
 */

/** Null when there is no such file. */
export async function readStateFile(name: string): Promise<unknown> {
  const text = await readIfThere(pathOf(name))
  if (text === null) return null
  const stored = parse(text)
  if (stored !== damaged) return stored
  let mended: unknown = null
  await changeStateFile(name, current => {
    mended = current
    return current
  })
  return mended
}

/** Hands over what is stored, or null, and stores what comes back; null removes the file. Nobody else changes it meanwhile. */
export async function changeStateFile(name: string, change: (stored: unknown) => unknown): Promise<void> {
  const file = pathOf(name)
  await changeSharedFile(file, async text => {
    const next = change(text === null ? null : await readWhole(file, text))
    const content = next === null ? null : JSON.stringify(next, null, 2)
    if (content === null) await Promise.all([copyOf(file), file].map(place => rm(place, { force: true })))
    else if (content !== text) await replaceFile(copyOf(file), content)
    return { content: content === text ? null : content, result: undefined }
  })
}

export async function writeStateFile(name: string, value: unknown): Promise<void> {
  await changeStateFile(name, () => value)
}

async function readWhole(file: string, text: string): Promise<unknown> {
  const stored = parse(text)
  if (stored !== damaged) return stored
  const aside = path.basename(setAsideSync(file) ?? file)
  const copied = parse((await readIfThere(copyOf(file))) ?? '')
  const name = path.basename(file)
  if (copied !== damaged) {
    tellUser({
      zh: `${name} 已损坏，已用完好的副本恢复。损坏的文件保存为 ${aside}`,
      en: `${name} was damaged and has been restored from its copy. The damaged file is kept as ${aside}`,
      ja: `${name} が破損していたため、コピーから復元しました。破損したファイルは ${aside} として残してあります`,
    })
    return copied
  }
  tellUser({
    zh: `${name} 已损坏且没有可用的副本，其内容需要重新设置。损坏的文件保存为 ${aside}`,
    en: `${name} was damaged and there is no copy: what it held must be set again. The damaged file is kept as ${aside}`,
    ja: `${name} が破損しており、コピーもないため、内容の再設定が必要です。破損したファイルは ${aside} として残してあります`,
  })
  return null
}

const damaged = Symbol('damaged')

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return damaged
  }
}

function pathOf(name: string): string {
  return path.resolve(backendStateFolder(), name)
}

function copyOf(file: string): string {
  return `${file}.bak`
}
