import * as v from 'valibot'
import { fetchFromWeb } from '../../platform/proxy.ts'
import { isRecord, recordOf, textOf, type UnknownRecord } from '../../shared/records.ts'
import type { Success } from '../../shared/results.ts'
import { addressOf, type ServiceName } from './addresses.ts'
import { ServiceFailure } from './failures.ts'

export interface ServiceRequest<Members> {
  readonly service: ServiceName
  readonly request: string
  readonly content: UnknownRecord
  /** Schema for the members of a successful answer. */
  readonly answer: v.GenericSchema<unknown, Members>
  /** Token of the signed-in account, or null to send none. */
  readonly session: string | null
}

/** Milliseconds without new data after which a request fails. A letter with large images may take minutes. */
const silenceTimeoutMs = 20_000
const maxAnswerBytes = 256 * 1024 * 1024

/** Sends a request to a web service. Throws a `ServiceFailure` unless the answer is a success of this schema. */
export async function ask<Members extends object>(question: ServiceRequest<Members>): Promise<Members & Success> {
  const silence = new AbortController()
  const limit = setTimeout(() => silence.abort(new DOMException('Nothing comes', 'TimeoutError')), silenceTimeoutMs)
  try {
    const response = await send(question, silence.signal)
    return parseAnswer(question, response, await readAnswer(response, () => limit.refresh()))
  } finally {
    clearTimeout(limit)
  }
}

function parseAnswer<Members extends object>(
  question: ServiceRequest<Members>,
  response: Response,
  answer: unknown,
): Members & Success {
  if (isRecord(answer) && answer.success === false) throw refusalOf(answer, question)
  if (!response.ok) throw new ServiceFailure('broken')
  const { success, output } = v.safeParse(question.answer, answer)
  if (!success) {
    // Some servers report errors with status 200 and without `success`
    throw isRecord(answer) && answer.success !== true
      ? refusalOf(answer, question)
      : new ServiceFailure('notUnderstood')
  }
  return { ...output, success: true }
}

async function send(
  { service, request, content, session }: ServiceRequest<unknown>,
  signal: AbortSignal,
): Promise<Response> {
  const address = addressOf(service, request)
  try {
    return await fetchFromWeb(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...(session ? { Authorization: `Bearer ${session}` } : {}) },
      body: JSON.stringify(content),
      // A redirect could send a password to another server
      redirect: 'error',
      signal,
    })
  } catch (error) {
    throw lostConnection(error)
  }
}

async function readAnswer({ body }: Response, onChunk: () => void): Promise<unknown> {
  const chunks: Uint8Array[] = []
  let size = 0
  try {
    for await (const chunk of body ?? []) {
      onChunk()
      chunks.push(chunk)
      size += chunk.length
      if (size > maxAnswerBytes) return null
    }
  } catch (error) {
    throw lostConnection(error)
  }
  try {
    return JSON.parse(Buffer.concat(chunks).toString())
  } catch {
    return null
  }
}

function lostConnection(error: unknown): ServiceFailure {
  const { name, cause } = error instanceof Error ? error : {}
  if (name === 'TimeoutError') return new ServiceFailure('tooSlow')
  // With a wrong date, the computer takes valid certificates for expired ones
  const isWrongDate = ['CERT_NOT_YET_VALID', 'CERT_HAS_EXPIRED'].includes(textOf(recordOf(cause).code))
  return new ServiceFailure(isWrongDate ? 'wrongDate' : 'unreachable')
}

/**
 * Makes a failure from the service's error message. Its code is `REFUSED` when the service gives none. Masks secrets
 * that the message repeats, since it is logged.
 */
function refusalOf(answer: UnknownRecord, { content, session }: ServiceRequest<unknown>): ServiceFailure {
  const [text, code] = [textOf(answer.error) || textOf(answer.message), textOf(answer.code)]
  if (!text) return new ServiceFailure('broken')
  const secrets = [session, ...secretMembers.map(name => content[name])].filter(value => textOf(value) !== '')
  const shown = secrets.reduce((shown: string, secret) => shown.replaceAll(String(secret), '***'), text)
  return new ServiceFailure({ error: shown.slice(0, 500), code: code || 'REFUSED' })
}
const secretMembers = ['password', 'code', 'verify_token', 'verified_token', 'reset_token', 'session_token']
