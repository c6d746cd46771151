import path from 'node:path'
import type { Text } from '../shared/text.ts'
import { DamagedFile } from './models/sealed-file.ts'

/**
 * True when the system refused something. The file itself may be fine: another program may hold it, or its disk is not
 * connected. Node has no code of its own for many errors of Windows, such as for a disk that isn't ready: they are
 * `UNKNOWN`.
 */
export function isDiskError(error: unknown): boolean {
  return /^(E[A-Z]+|UNKNOWN)$/.test((error as NodeJS.ErrnoException).code ?? '')
}

export function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
}

/** Returns what the disk refused and what the user can do about it. Null for other errors. */
export function diskTextOf(error: unknown): Text | null {
  if (error instanceof DamagedFile) return damaged
  const { code = '', syscall = '', path: file = '' } = error as NodeJS.ErrnoException
  const isRefused =
    ['open', 'read', 'stat', 'lstat', 'readlink', 'realpath'].includes(syscall) && !selfExplaining.has(code)
  // The launcher takes a deleted folder for empty and creates missing ones, so these errors mean a disconnected disk
  const isDiskMissing = syscall === 'scandir' || (syscall === 'mkdir' && code === 'ENOENT')
  return isRefused || isDiskMissing ? notReadable(path.basename(file)) : (reasons[code] ?? null)
}
/** Codes that have a text of their own in `reasons`. */
const selfExplaining: ReadonlySet<string> = new Set(['ENOENT', 'ENOSPC', 'EDQUOT', 'EROFS', 'EBUSY'])

function notReadable(name: string): Text {
  return {
    zh: `现在无法打开${name ? `“${name}”` : '文件'}：所在磁盘可能未连接，或正被其他程序占用，或没有访问权限`,
    en: `${name ? `“${name}”` : 'A file'} cannot be opened now. Its disk may not be connected, another program may be using it, or its permissions are missing`,
    ja: `${name ? `「${name}」` : 'ファイル'}を今は開けません。ディスクが接続されていないか、他のプログラムが使用中か、アクセス権がない可能性があります`,
  }
}

const damaged: Text = { zh: '文件已损坏', en: 'The file is damaged', ja: 'ファイルが破損しています' }
export const diskFull: Text = {
  zh: '磁盘空间不足，请清理后重试',
  en: 'The disk is full; make room and try again',
  ja: 'ディスクがいっぱいです。空き容量を増やしてもう一度お試しください',
}
/** Windows gives the same error for a file in use and for a file without write permission. */
const refused: Text = {
  zh: '无法写入该位置。请关闭正在使用它的程序，或检查文件夹权限，然后重试',
  en: 'This folder cannot be changed now. Close programs that use it, or check its permissions, and try again',
  ja: 'この場所に書き込めません。使用中のプログラムを終了するか、アクセス権を確認して、もう一度お試しください',
}
const inUse: Text = {
  zh: '文件正被其他程序使用，请关闭后重试',
  en: 'Another program is using the file; close it and try again',
  ja: '別のプログラムがファイルを使用しています。閉じてもう一度お試しください',
}
const missing: Text = { zh: '找不到该文件', en: 'The file is not there', ja: 'ファイルがありません' }

const reasons: Readonly<Record<string, Text | undefined>> = {
  ENOSPC: diskFull,
  EDQUOT: diskFull,
  EACCES: refused,
  EPERM: refused,
  EROFS: refused,
  EBUSY: inUse,
  ENOENT: missing,
}
