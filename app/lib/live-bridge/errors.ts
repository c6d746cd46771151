import { errorText } from '../../../shared/results.ts'

/** The codes of everything that can go wrong between the launcher and its bridge child. */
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

const texts = {
  noAnswer: 'VTS live bridge timeout',
  exited: 'VTS live bridge exited',
  unavailable: 'VTS live bridge unavailable',
}

/** The last four are the backend's words for the same. */
const lostConnection = [...Object.values(texts), 'websocket', 'connection', 'timed out', 'timeout']

/** True when the way to VTube Studio failed, and not the request itself. */
export function isConnectionLost(error: string): boolean {
  const text = error.toLowerCase()
  return lostConnection.some(part => text.includes(part.toLowerCase()))
}

export class BridgeError extends Error {
  readonly code: BridgeErrorCode

  constructor(code: BridgeErrorCode, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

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
    const details = [code === null ? '' : `code=${code}`, signal ? `signal=${signal}` : ''].filter(Boolean).join(' ')
    const output = lastErrorOutput.length > 0 ? `; stderr: ${lastErrorOutput.join(' | ')}` : ''
    return new BridgeError(BRIDGE_ERROR.PROCESS_EXITED, `${texts.exited}${details ? ` (${details})` : ''}${output}`)
  },

  paused: () =>
    new BridgeError(BRIDGE_ERROR.PROCESS_EXITED, 'VTS live bridge paused for an exclusive one-shot operation'),

  unavailable: () => new BridgeError(BRIDGE_ERROR.STDIN_UNAVAILABLE, texts.unavailable),

  writeFailed: (cause: unknown) =>
    new BridgeError(BRIDGE_ERROR.WRITE_FAILED, `VTS live bridge write failed: ${errorText(cause)}`, cause),

  noAnswerInTime: () => new BridgeError(BRIDGE_ERROR.REQUEST_TIMEOUT, texts.noAnswer),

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
