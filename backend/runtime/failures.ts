import { type AnyAnswer, failure } from '../../shared/results.ts'
import type { Text } from '../../shared/text.ts'
import { diskFull } from '../disk-faults.ts'
import { failureOf } from '../vts/errors.ts'

export type { Text }

/** Ends a runtime command with a result of its own. */
export class RuntimeFailure extends Error {
  readonly result: AnyAnswer

  constructor(code: string, { zh, en, ja }: Text, members: Readonly<Record<string, unknown>> = {}) {
    super(en)
    this.result = { success: false, code, error: zh, error_en: en, error_ja: ja, ...members }
  }
}

export function fileInUse(file: string): RuntimeFailure {
  return new RuntimeFailure('PROJECTION_FILE_IN_USE', {
    zh: `模型文件正被其他程序占用：${file}`,
    en: `Another program is using a model file: ${file}`,
    ja: `モデルファイルが別のプログラムで使用中です：${file}`,
  })
}

/** The result of an operation. Whatever goes wrong becomes a record with its reason in all languages. */
export async function resultOf(operation: () => Promise<AnyAnswer>): Promise<AnyAnswer> {
  const result = await operation().catch(describeError)
  if (result.success) return result
  const { error_en = result.error, error_ja = error_en, message = error_en } = result
  return { ...result, error_en, error_ja, message }
}

function describeError(error: unknown): AnyAnswer {
  if (error instanceof RuntimeFailure) return error.result
  const { code, path = '' } = error as NodeJS.ErrnoException
  if (code === 'EBUSY') return fileInUse(path).result
  const text = diskFault(error as NodeJS.ErrnoException)
  if (text) return new RuntimeFailure('RUNTIME_FAILED', text).result
  return failureOf(error) ?? { ...failure(error), code: 'RUNTIME_FAILED' }
}

function diskFault({ code = '', path = '' }: NodeJS.ErrnoException): Text | null {
  if (code === 'ENOSPC') return diskFull
  if (!['EACCES', 'EPERM', 'EROFS'].includes(code)) return null
  return {
    zh: `没有写入权限，请检查后重试：${path}`,
    en: `This place may not be written to; check its permissions and try again: ${path}`,
    ja: `書き込みが許可されていません。権限を確認してからお試しください：${path}`,
  }
}
