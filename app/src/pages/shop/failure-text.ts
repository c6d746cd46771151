import { reasonOf } from '../../services/user-language.ts'

/** Returns why a request failed. Adds `what` when the request never reached the backend. */
export function failureText(what: string, answer: { readonly code?: string }): string {
  const reason = reasonOf(answer)
  if (!reason) return what
  return answer.code === 'IPC_ERROR' ? `${what}: ${reason}` : reason
}
