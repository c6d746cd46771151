import { textOf } from '../../../../../shared/records.ts'
import type { Result } from '../../../../../shared/results.ts'

/** Advice for each error code of the letter service. */
const DOWNLOAD_AUTH_FAILURE_HINTS: ReadonlyMap<string, string> = new Map([
  ['NOT_FOUND', '没有找到这个订单的授权记录，请核对订单号是否正确。'],
  ['NOT_APPLIED', '这个订单还没有提交授权书申请，请先点「申请授权书」。'],
  ['PENDING_REVIEW', '授权书还在审核中，审核通过后才能下载。'],
  ['REJECTED', '这个订单的授权书申请没有通过，请联系客服咨询。'],
  ['AUTHORIZATION_RESTRICTED', '这个订单的使用授权已被限制，请联系客服咨询。'],
  ['NO_IMAGE', '服务器上还没有这个订单的授权书图片，请稍后再试或联系客服。'],
])

const unknownReason = [
  '这个订单还没有可下载的授权书。',
  '可能原因：授权书还在审核中，或订单号/模型名不匹配。\n审核通过后请再点一次「下载授权书」。',
].join('\n\n')

/** True when the letter service has answered that this letter can't be downloaded. */
export function isRefusedLetter({ code }: Partial<Result>): boolean {
  return DOWNLOAD_AUTH_FAILURE_HINTS.has(textOf(code))
}

/** Explains why a letter has no images: the service's message, followed by advice. */
export function describeDownloadAuthFailure({ code, message, error }: Partial<Result>): string {
  const hint = DOWNLOAD_AUTH_FAILURE_HINTS.get(textOf(code)) ?? ''
  const text = [message, error].map(each => textOf(each).trim()).find(Boolean) ?? ''
  return [...new Set([text, hint])].filter(Boolean).join('\n\n') || unknownReason
}
