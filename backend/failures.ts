import { errorText, type Refused } from '../shared/results.ts'
import { chineseAndEnglish, reasonIn, type Text, textMembers } from '../shared/text.ts'
import { diskTextOf } from './disk-errors.ts'
import { writeLog } from './output.ts'

export type { Text }

/** The record of a failed command or action. `errorID` is the number of VTube Studio's own error. */
export type Failure = Refused & { readonly errorID?: number }

/** Says why something failed: in words for the user, and as the `reason` that callers decide by. */
export interface FailureText extends Text {
  readonly reason?: string
}

type Members = Readonly<Record<string, unknown>>

/** Ends a command or action with the failure record in `result`. The error's `message` is for the log only. */
export class ActionFailure extends Error {
  readonly result: Failure

  constructor(text: FailureText | string, members: Members = {}, message = typeof text === 'string' ? text : text.en) {
    super(message)
    this.result = failed(text, members)
  }
}

/** Makes a failure whose `error` is in Chinese only, for commands whose callers choose the language themselves. */
export function failureWithCode(code: string, text: FailureText, members: Members = {}): ActionFailure {
  return new ActionFailure(text, { code, error: text.zh, ...members })
}

/**
 * Makes a failure record. Pass a plain string for a text that has no translations, such as the reply of a web service.
 */
export function failed(text: FailureText | string, members: Members = {}): Failure {
  if (typeof text === 'string') return { success: false, error: text, ...members }
  const { reason } = text
  return {
    success: false,
    ...textMembers('error', { ...text, zh: chineseAndEnglish(text) }),
    ...(reason ? { reason } : {}),
    ...members,
  }
}

/** Returns the failure record for an error that the user can be told about; null for a bug. */
export function failureOf(error: unknown): Failure | null {
  if (error instanceof ActionFailure) return error.result
  const text = diskTextOf(error)
  return text && failed(text)
}

/** Returns the failure record for any error. A bug is explained in the log only. */
export function anyFailureOf(error: unknown): Failure {
  const known = failureOf(error)
  if (!known) writeLog(stackOf(error))
  return known ?? unexpectedFailure
}

export const unexpectedFailure = failed({
  zh: '操作失败，详情请见日志',
  en: 'This did not work; the log says why',
  ja: '操作に失敗しました。詳細はログをご覧ください',
})

export function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || errorText(error)
}

/** Returns the reason of an error in each language, to be put into a longer sentence. */
export function reasonTextOf(error: unknown): Text {
  return reasonIn(anyFailureOf(error))
}

/** Throws an error of the disk again, with a text for the user. Other errors are thrown unchanged. */
export function throwExplained(error: unknown): never {
  const text = diskTextOf(error)
  throw text ? new ActionFailure(text) : error
}

export const folderUnknown: Text = {
  zh: '尚未选择 VTube Studio 文件夹',
  en: 'The VTube Studio folder is not known yet',
  ja: 'VTube Studio のフォルダーがまだ選択されていません',
}
