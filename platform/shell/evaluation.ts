import type { Protocol } from 'devtools-protocol'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import type { ProtocolSession } from './protocol.ts'

/** Runs an expression in a page as if the user had clicked, and returns its awaited value as plain data. */
export async function evaluate(page: ProtocolSession, expression: string): Promise<unknown> {
  const evaluation = await page.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
    userGesture: true,
  })
  return plainValue(evaluation)
}

/** False when the page hangs. An error also counts as an answer, since a page that is being replaced sends one. */
export function isAnswering(page: ProtocolSession, milliseconds: number): Promise<boolean> {
  const answer = page.send('Runtime.evaluate', { expression: '0' }).catch(() => {})
  const error = () => new Error('The page hangs')
  return withTimeLimit(answer, { milliseconds, error }).then(
    () => true,
    () => false,
  )
}

interface Evaluation {
  readonly result: Protocol.Runtime.RemoteObject
  readonly exceptionDetails?: Protocol.Runtime.ExceptionDetails
}

export function plainValue({ result, exceptionDetails }: Evaluation) {
  if (exceptionDetails) throw new Error(errorIn(exceptionDetails))
  return result.value
}

export function errorIn({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  return exception?.description ?? (exception ? String(exception.value) : text)
}
