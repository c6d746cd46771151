import { isRecord, textOf } from '../../../../../shared/records.ts'

/** State of a streamer ID check. Only `blocking` stops an application. */
export interface StreamerIdCheckState {
  /** True when there is no result and no check is running. */
  readonly idle?: boolean
  readonly pending?: boolean
  /** True when the streamer ID exists. */
  readonly valid: boolean
  readonly blocking: boolean
  /** False when the platform has no streamer IDs that can be checked. */
  readonly applicable: boolean
  readonly notApplicable: boolean
  readonly code: string
  readonly message: string
  readonly nickname: string
}

const nothingKnown: StreamerIdCheckState = {
  valid: false,
  blocking: false,
  applicable: true,
  notApplicable: false,
  code: '',
  message: '',
  nickname: '',
}

export const idleVerifyState = (): StreamerIdCheckState => ({ ...nothingKnown, idle: true, pending: false })
export const pendingVerifyState = (): StreamerIdCheckState => ({ ...nothingKnown, pending: true })
export const notApplicableVerifyResult = (): StreamerIdCheckState => ({
  ...nothingKnown,
  applicable: false,
  notApplicable: true,
  code: 'NOT_APPLICABLE',
})

/** Reads the answer to a check. An unclear answer counts as a failed check, which doesn't stop the application. */
export function normalizeStreamerIdVerifyResult(answer: unknown): StreamerIdCheckState {
  const { blocking, valid, applicable, code, message, nickname } = isRecord(answer) ? answer : {}
  const isBlocking = blocking === true
  if (!isBlocking && (applicable === false || textOf(code).trim() === 'NOT_APPLICABLE')) {
    return notApplicableVerifyResult()
  }
  return {
    ...nothingKnown,
    blocking: isBlocking,
    valid: valid === true,
    code: textOf(code).trim() || 'PROVIDER_ERROR',
    message: textOf(message).trim() || (isBlocking ? VERIFY_BLOCKING_FALLBACK_MESSAGE : VERIFY_FALLBACK_MESSAGE),
    nickname: textOf(nickname).trim(),
  }
}
const VERIFY_BLOCKING_FALLBACK_MESSAGE = '抖音ID 校验未通过，请确认后重试'
const VERIFY_FALLBACK_MESSAGE = '抖音ID 暂时无法验证，可以先提交，我们会人工复核'
