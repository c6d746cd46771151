import { errorText } from '../../app/shared/results.ts'
import type { CommandResult } from '../command.ts'
import { failureOf } from '../vts/errors.ts'

/** What the user reads, in all languages of the interface. */
export interface Text {
  readonly zh: string
  readonly en: string
  readonly ja: string
}

/** Ends a runtime command with a result of its own. */
export class RuntimeFailure extends Error {
  readonly result: CommandResult

  constructor(code: string, text: Text, members: Readonly<Record<string, unknown>> = {}) {
    super(text.en)
    this.result = { success: false, code, ...errorIn(text), message: text.en, ...members }
  }
}

function errorIn({ zh, en, ja }: Text) {
  return { error: zh, error_en: en, error_ja: ja }
}

/** The result of an operation; whatever goes wrong on the way becomes a record with a reason. */
export async function resultOf(operation: () => Promise<CommandResult>): Promise<CommandResult> {
  try {
    return await operation()
  } catch (error) {
    return describeError(error)
  }
}

export function describeError(error: unknown): CommandResult {
  if (error instanceof RuntimeFailure) return error.result
  const isFull = (error as NodeJS.ErrnoException | null)?.code === 'ENOSPC'
  const reason = isFull ? errorIn(diskFull) : { error: errorText(error) }
  return failureOf(error) ?? { success: false, code: 'RUNTIME_FAILED', ...reason }
}

const diskFull: Text = {
  zh: '磁盘空间不足，请清理后重试',
  en: 'The disk is full: free some space and try again',
  ja: 'ディスクの空き容量が足りません。空きを作ってからお試しください',
}
