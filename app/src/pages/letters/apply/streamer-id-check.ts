import { isRecord, textOf } from '../../../../../shared/records.ts'

/** How far the check of a streamer's ID has come. It advises: `blocking` alone stops an application. */
export interface StreamerIdCheckState {
  /** Nothing was checked. */
  readonly idle?: boolean
  readonly pending?: boolean
  /** The ID exists. */
  readonly valid: boolean
  readonly blocking: boolean
  /** False when there is nothing to check on this platform. */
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

/** An answer that says nothing clear counts as a check that could not be made. */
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
