import { rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { readIfThere, statIfThere } from '../platform/file-lookup.ts'
import { renameWithRetry, replaceFile, setAsideSync } from '../platform/files.ts'
import { backendStateFolder } from '../platform/folders.ts'
import { changeSharedFile } from '../platform/shared-file.ts'
import { ActionFailure } from './failures.ts'
import { warnUser } from './notices.ts'

/**
 * Reads and changes JSON files in the state folder, or at a full path. Each file has a copy beside it, which replaces a
 * file that is damaged or was removed by a virus scanner. A file that can't be read now may be intact, so it is neither
 * replaced nor taken for missing.
 */

/** Returns the stored value. Null when neither the file nor its copy exists. */
export async function readStateFile(name: string): Promise<unknown> {
  const file = pathOf(name)
  const text = await readIfThere(file).catch(() => '')
  if (text === null && !(await statIfThere(copyOf(file)))) return null
  const stored = parse(text ?? '')
  if (stored !== damaged) return stored
  let restored: unknown = null
  await changeStateFile(name, current => {
    restored = current
    return current
  })
  return restored
}

/**
 * Passes the stored value, or null, to `change`, and stores what it returns; null deletes the file. The file is locked
 * meanwhile.
 */
export async function changeStateFile(name: string, change: (stored: unknown) => unknown): Promise<void> {
  const file = pathOf(name)
  await readIfThere(file).catch(error => makeReadable(file, error))
  await changeSharedFile(file, async text => {
    const next = change(await readOrRestore(file, text))
    const content = next === null ? null : JSON.stringify(next, null, 2)
    // Delete the copy first: it would restore a missing file
    if (content === null) for (const obsolete of [copyOf(file), file]) await rm(obsolete, { force: true })
    if (content === null || content === text) return { content: null, result: undefined }
    // Write the copy last: a virus scanner then checks both new files at the same time
    return { content, result: undefined, beforehand: () => replaceFile(copyOf(file), content) }
  })
}

export async function writeStateFile(name: string, value: unknown): Promise<void> {
  await changeStateFile(name, () => value)
}

/**
 * Moves aside something that can never be read, such as a folder at this path, and leaves an empty file, which counts
 * as damaged.
 */
async function makeReadable(file: string, { code = '' }: NodeJS.ErrnoException): Promise<string> {
  if (!['EISDIR', 'EIO', 'ELOOP'].includes(code)) throw notReadableYet(path.basename(file))
  await renameWithRetry(file, `${file}.unreadable_${Date.now()}`)
  await writeFile(file, '')
  return ''
}

function notReadableYet(name: string): ActionFailure {
  const text = {
    zh: `现在无法读取 ${name}：它可能正被其他程序占用，或没有访问权限。请稍后重试`,
    en: `${name} cannot be read now: another program may be using it, or its permissions are missing. Try again in a moment`,
    ja: `${name} を今は読み取れません。他のプログラムが使用中か、アクセス権がない可能性があります。しばらくしてからもう一度お試しください`,
  }
  return new ActionFailure(text, { code: 'STATE_FILE_HELD' })
}

async function readOrRestore(file: string, text: string | null): Promise<unknown> {
  const stored = parse(text ?? '')
  if (stored !== damaged) return stored
  const copy = await readIfThere(copyOf(file)).catch(error => makeReadable(copyOf(file), error))
  if (text === null && copy === null) return null
  const copied = parse(copy ?? '')
  const name = path.basename(file)
  if (text === null && copied !== damaged) {
    warnUser({
      zh: `${name} 丢失，已用完好的副本恢复`,
      en: `${name} was missing and has been restored from its copy`,
      ja: `${name} が見つからなかったため、コピーから復元しました`,
    })
    return copied
  }
  const aside = path.basename(setAsideSync(text === null ? copyOf(file) : file) ?? file)
  if (copied !== damaged) {
    warnUser({
      zh: `${name} 已损坏，已用完好的副本恢复。损坏的文件保存为 ${aside}`,
      en: `${name} was damaged and has been restored from its copy. The damaged file is kept as ${aside}`,
      ja: `${name} が破損していたため、コピーから復元しました。破損したファイルは ${aside} として残してあります`,
    })
    return copied
  }
  warnUser({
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
