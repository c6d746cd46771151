import { errorText } from '../shared/results.ts'
import type { Failure } from './vts/action.ts'
import { ActionFailure, failed, failureOf, type Text } from './vts/errors.ts'

/** One operation of several that failed, in all languages, for the result that tells of them. */
export function failedOne(error: unknown): Failure {
  return failureOf(error) ?? diskFailureOf(error) ?? { success: false, error: errorText(error) }
}

/** Gives the user a reason that he can do something about, where the disk refuses; null for any other fault. */
export function diskFailureOf(error: unknown): Failure | null {
  const text = reasonOf(error)
  return text && failed(text)
}

/** As `diskFailureOf`, for work that goes on to throw. */
export function explainDisk(error: unknown): never {
  const text = reasonOf(error)
  throw text ? new ActionFailure(text) : error
}

function reasonOf(error: unknown): Text | null {
  const { code = '' } = error as NodeJS.ErrnoException
  return reasons[code] ?? null
}

export const diskFull: Text = {
  zh: '磁盘空间不足，请清理后重试',
  en: 'The disk is full; make room and try again',
  ja: 'ディスクがいっぱいです。空き容量を増やしてもう一度お試しください',
}
/** Windows tells no difference between a file that is in use and one that may not be written. */
const refused: Text = {
  zh: '无法写入该位置。请关闭正在使用它的程序，或检查文件夹权限，然后重试',
  en: 'This place cannot be written. Close programs that use it, or check its permissions, and try again',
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
