/*
 * Defines the errors between the client and its child process, and turns them into the failure
 * records that callers receive. Factories pair each message with a code, the client decides by the
 * code whether a new child is needed, and `bridgeFailure` makes the final answer. Answers that did
 * arrive take another path, where a missing reason can be found from their text.
 */
import type { Failure } from '../../../backend/failures.ts'
import { isRecord, textOf } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import { CONFIG } from '../shared.ts'

/** Codes of all errors between the launcher and its bridge child. */
export const BRIDGE_ERROR = {
  CLOSED: 'BRIDGE_CLOSED',
  PROCESS_EXITED: 'BRIDGE_PROCESS_EXITED',
  PROCESS_ERROR: 'BRIDGE_PROCESS_ERROR',
  START_TIMEOUT: 'BRIDGE_START_TIMEOUT',
  REQUEST_TIMEOUT: 'BRIDGE_REQUEST_TIMEOUT',
  STDIN_UNAVAILABLE: 'BRIDGE_STDIN_UNAVAILABLE',
  WRITE_FAILED: 'BRIDGE_WRITE_FAILED',
  STOP_TIMEOUT: 'BRIDGE_STOP_TIMEOUT',
} as const

export type BridgeErrorCode = (typeof BRIDGE_ERROR)[keyof typeof BRIDGE_ERROR]

export class BridgeError extends Error {
  readonly code: BridgeErrorCode

  constructor(code: BridgeErrorCode, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

/** Turns an error of the bridge into the answer that callers get. */
export function bridgeFailure(error: unknown, hint = ''): Failure {
  const text = errorText(error) + hint
  // This code is not one of the values in `BRIDGE_ERROR`, so `isBridgeFailure` returns false for
  // such an answer.
  if (!(error instanceof BridgeError)) return { success: false, error: text, code: 'BRIDGE_ERROR' }
  return { success: false, error: text, code: error.code, reason: 'connection' }
}

/** Returns true if the bridge child itself failed, and false if it answered that VTube Studio doesn't respond. */
export function isBridgeFailure(answer: unknown): boolean {
  return isRecord(answer) && Object.values<unknown>(BRIDGE_ERROR).includes(answer.code)
}

/** Adds the `reason` to a failure of another backend program, which names it only in the error text. */
export function withReason<Answer>(answer: Answer): Answer {
  // Only `success: true` counts as success, so a record with just an `error` is searched too. A
  // reason that is already there wins over the words.
  if (CONFIG.isOwnBackend || !isRecord(answer) || answer.success === true || answer.reason) return answer
  const { error, error_en, message, data } = answer
  const inner = isRecord(data) ? data.error : ''
  // The search words are in lower case, so "API连接" is found only after this conversion.
  const text = `${textOf(error) || textOf(message) || textOf(inner)} ${textOf(error_en)}`.toLowerCase()
  // The first entry that matches wins: "connection refused" gets `connection`, not `refused`.
  const found = reasons.find(({ words }) => words.some(word => text.includes(word)))
  return found ? { ...answer, reason: found.reason } : answer
}

const reasons = [
  { reason: 'connection', words: ['websocket', 'connect', 'timeout', 'timed out', 'api连接', '断开'] },
  { reason: 'no_model', words: ['no model', '当前没有加载模型'] },
  { reason: 'refused', words: ['refused'] },
]

export const bridgeErrors = {
  isClosed: () => new BridgeError(BRIDGE_ERROR.CLOSED, 'VTS live bridge is closed'),

  closed: () => new BridgeError(BRIDGE_ERROR.CLOSED, 'VTS live bridge closed'),

  cannotStart: (cause: unknown) =>
    new BridgeError(BRIDGE_ERROR.PROCESS_ERROR, `Unable to start VTS live bridge: ${errorText(cause)}`, cause),

  previousStillRuns: () =>
    new BridgeError(
      BRIDGE_ERROR.PROCESS_ERROR,
      'Previous VTS live bridge has not exited; refusing to start another backend',
    ),

  processFailed: (cause: unknown) =>
    new BridgeError(BRIDGE_ERROR.PROCESS_ERROR, errorText(cause) || 'VTS live bridge process error', cause),

  notReadyInTime: () => new BridgeError(BRIDGE_ERROR.START_TIMEOUT, 'VTS live bridge startup timeout'),

  exited: (code: number | null, signal: string | null, lastErrorOutput: readonly string[]) => {
    // Compares with null so that exit code 0 is still shown. Code 3 with the output "no licence"
    // gives "VTS live bridge exited (code=3); stderr: no licence".
    const details = [code === null ? '' : `code=${code}`, signal ? `signal=${signal}` : ''].filter(Boolean).join(' ')
    const output = lastErrorOutput.length > 0 ? `; stderr: ${lastErrorOutput.join(' | ')}` : ''
    return new BridgeError(
      BRIDGE_ERROR.PROCESS_EXITED,
      `VTS live bridge exited${details ? ` (${details})` : ''}${output}`,
    )
  },

  // Shares its code with a real exit, so the client treats interrupted requests as lost and may
  // repeat them after the operation.
  paused: () =>
    new BridgeError(BRIDGE_ERROR.PROCESS_EXITED, 'VTS live bridge paused for an exclusive one-shot operation'),

  unavailable: () => new BridgeError(BRIDGE_ERROR.STDIN_UNAVAILABLE, 'VTS live bridge unavailable'),

  writeFailed: (cause: unknown) =>
    new BridgeError(BRIDGE_ERROR.WRITE_FAILED, `VTS live bridge write failed: ${errorText(cause)}`, cause),

  // The client does not replace the child for every error with this code, since a busy backend can
  // also be late. It first looks at the earlier timeouts.
  noAnswerInTime: () => new BridgeError(BRIDGE_ERROR.REQUEST_TIMEOUT, 'VTS live bridge timeout'),

  cannotTerminate: (cause: unknown) =>
    new BridgeError(
      BRIDGE_ERROR.PROCESS_ERROR,
      `Unable to terminate owned VTS live bridge: ${errorText(cause)}`,
      cause,
    ),

  notGoneInTime: () =>
    new BridgeError(
      BRIDGE_ERROR.STOP_TIMEOUT,
      'VTS live bridge did not exit after its owned process handle was terminated',
    ),
}
