/*
 * Turns what operations throw into failed answers. `resultOf` hands an error to `describeError`,
 * which tells busy files and refused writes from everything else, and then fills in the languages
 * that are still missing.
 */
import { type AnyAnswer, failure } from '../../shared/results.ts'
import { type ActionFailure, failureOf, failureWithCode } from '../failures.ts'

export function fileInUse(file: string): ActionFailure {
  return failureWithCode('PROJECTION_FILE_IN_USE', {
    zh: `模型文件正被其他程序占用：${file}`,
    en: `Another program is using a model file: ${file}`,
    ja: `モデルファイルが別のプログラムで使用中です：${file}`,
  })
}

/** Runs an operation. Turns whatever it throws into a failed answer with texts in all languages. */
export async function resultOf(operation: () => Promise<AnyAnswer>): Promise<AnyAnswer> {
  const result = await operation().catch(describeError)
  if (result.success) return result
  // Defaults apply from left to right: with only `error` set, English takes it over, and Japanese
  // and `message` take over the English.
  const { error_en = result.error, error_ja = error_en, message = error_en } = result
  return { ...result, error_en, error_ja, message }
}

function describeError(error: unknown): AnyAnswer {
  const { code, path = '' } = error as NodeJS.ErrnoException
  if (code === 'EBUSY') return fileInUse(path).result
  if (isWriteRefusal(error as NodeJS.ErrnoException)) return notWritable(path).result
  // The general code comes first, so a code in the described failure replaces it.
  return { code: 'RUNTIME_FAILED', ...(failureOf(error) ?? failure(error)) }
}

function isWriteRefusal({ code = '', syscall = '' }: NodeJS.ErrnoException): boolean {
  // A refused `open` is not among these, as it may have been for reading.
  const writes = ['mkdir', 'rename', 'rmdir', 'unlink', 'symlink', 'link', 'chmod']
  return ['EACCES', 'EPERM', 'EROFS'].includes(code) && writes.includes(syscall)
}

function notWritable(file: string): ActionFailure {
  return failureWithCode('RUNTIME_FAILED', {
    zh: `没有写入权限，请检查后重试：${file}`,
    en: `This may not be changed. Check its permissions and try again: ${file}`,
    ja: `書き込みが許可されていません。権限を確認してからお試しください：${file}`,
  })
}
