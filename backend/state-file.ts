import { rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { readIfThere, renamePatiently, replaceFile, setAsideSync } from '../platform/files.ts'
import { backendStateFolder } from '../platform/folders.ts'
import { changeSharedFile } from '../platform/shared-file.ts'
import { tellUser } from './notices.ts'
import { ActionFailure } from './vts/errors.ts'

/**
 * JSON files of the state folder, or of another one when a full path is given. Each has a copy beside it, so that one that
 * was damaged costs nothing: it is set aside, and the copy takes its place. One that cannot be read now may be whole:
 * nothing begins without it, and nothing is written over it.
 */

/** Null when there is no such file. */
export async function readStateFile(name: string): Promise<unknown> {
  const text = await readIfThere(pathOf(name)).catch(() => '')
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
  await readIfThere(file).catch(error => makeReadable(file, error))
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

/** What nobody can ever read, such as a folder in this place, gives way to an empty file, which counts as damaged. */
async function makeReadable(file: string, { code = '' }: NodeJS.ErrnoException): Promise<void> {
  if (!['EISDIR', 'EIO', 'ELOOP'].includes(code)) throw notReadableYet(path.basename(file))
  await renamePatiently(file, `${file}.unreadable_${Date.now()}`)
  await writeFile(file, '')
}

function notReadableYet(name: string): ActionFailure {
  return new ActionFailure({
    zh: `现在无法读取 ${name}：它可能正被其他程序占用，或没有访问权限。请稍后重试`,
    en: `${name} cannot be read now: another program may be using it, or its permissions are missing. Try again in a moment`,
    ja: `${name} を今は読み取れません。他のプログラムが使用中か、アクセス権がない可能性があります。しばらくしてからもう一度お試しください`,
  })
}

async function readWhole(file: string, text: string): Promise<unknown> {
  const stored = parse(text)
  if (stored !== damaged) return stored
  const aside = path.basename(setAsideSync(file) ?? file)
  const copied = parse((await readIfThere(copyOf(file)).catch(() => null)) ?? '')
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
