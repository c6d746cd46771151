import { reasonOf } from '../../services/user-language.ts'

/** Why something failed. A call that could not even be made also says what was tried. */
export function failureText(what: string, answer: { readonly code?: string }): string {
  const reason = reasonOf(answer)
  if (!reason) return what
  return answer.code === 'IPC_ERROR' ? `${what}: ${reason}` : reason
}
