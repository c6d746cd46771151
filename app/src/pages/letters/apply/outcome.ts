import type { LetterApplied } from '../../../../../shared/letters.ts'
import { isRecord, textOf } from '../../../../../shared/records.ts'
import { letterForm } from '../letter-form.ts'
import { requiresAuthDocument } from '../platforms.ts'

export interface LiveCompanionOutcome {
  readonly level: 'success' | 'warning'
  readonly text: string
}

type LetterAccepted = LetterApplied & { readonly success: true }

/** Returns the messages after an accepted application. The warnings are about parts that have failed. */
export function messagesAbout(
  answer: LetterAccepted,
  { isEdit, platform }: { readonly isEdit: boolean; readonly platform: string },
): { readonly success: string; readonly warnings: readonly string[] } {
  const companion = normalizeLiveCompanionOutcome(answer.live_companion)
  const isOpen = companion?.level === 'success'
  const reviewMessage = isEdit ? letterForm.EDIT_SUCCESS_MESSAGE : letterForm.APPLY_SUCCESS_MESSAGE
  const message = requiresAuthDocument(platform) ? reviewMessage : letterForm.NO_LETTER_NEEDED_MESSAGE
  const keepsId = textOf(answer.uid_change_message).trim() || '抖音ID 没有修改（需要购买时登记的邮箱）'
  return {
    success: [message, ...(isOpen ? [companion.text] : [])].join('\n\n'),
    warnings: [
      ...(answer.uid_change_rejected === true ? [keepsId] : []),
      ...(companion && !isOpen ? [companion.text] : []),
    ],
  }
}

/** Returns the message about access to Douyin's streaming program. Null when access wasn't requested. */
export function normalizeLiveCompanionOutcome(companion: unknown): LiveCompanionOutcome | null {
  const state = isRecord(companion) ? textOf(companion.state).trim().toLowerCase() : ''
  if (state === 'authorized') return { level: 'success', text: letterForm.LIVE_COMPANION_SUCCESS_TEXT }
  if (!['failed', 'fail', 'error'].includes(state)) return null
  return { level: 'warning', text: letterForm.LIVE_COMPANION_FAILURE_FALLBACK_TEXT }
}

export function isApplyAuthSuccess(answer: LetterApplied | boolean | null | undefined): answer is LetterAccepted {
  return answer === true || (isRecord(answer) && answer.success === true)
}
