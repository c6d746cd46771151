import * as v from 'valibot'
import { fetchFromWeb } from '../../platform/proxy.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import type { Success } from '../../shared/results.ts'
import { addressOf, type ServiceName } from './addresses.ts'
import { ServiceFailure } from './failures.ts'

export interface Question<Members> {
  readonly service: ServiceName
  readonly request: string
  readonly content: UnknownRecord
  /** What a success must look like. */
  readonly answer: v.GenericSchema<unknown, Members>
  /** The sign-in that the question is asked with. */
  readonly session: string | null
}

/** Only silence has a limit: the pictures of a letter may take minutes to come. */
const patience = 20_000
const largestAnswer = 256 * 1024 * 1024

/** Asks a web service of the maker. Throws a `ServiceFailure` for everything but a success that can be understood. */
export async function ask<Members extends object>(question: Question<Members>): Promise<Members & Success> {
  const silence = new AbortController()
  const limit = setTimeout(() => silence.abort(new DOMException('Nothing comes', 'TimeoutError')), patience)
  try {
    const response = await send(question, silence.signal)
    return understood(question, response, await readAnswer(response, () => limit.refresh()))
  } finally {
    clearTimeout(limit)
  }
}

function understood<Members extends object>(
  question: Question<Members>,
  response: Response,
  answer: unknown,
): Members & Success {
  if (isRecord(answer) && answer.success === false) throw refusalOf(answer, question)
  if (!response.ok) throw new ServiceFailure('broken')
  const { success, output } = v.safeParse(question.answer, answer)
  if (!success) throw new ServiceFailure('notUnderstood')
  return { ...output, success: true }
}

async function send({ service, request, content, session }: Question<unknown>, signal: AbortSignal): Promise<Response> {
  const address = addressOf(service, request)
  try {
    return await fetchFromWeb(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...(session ? { Authorization: `Bearer ${session}` } : {}) },
      body: JSON.stringify(content),
      // A password follows nobody to another address.
      redirect: 'error',
      signal,
    })
  } catch (error) {
    throw lostConnection(error)
  }
}

async function readAnswer({ body }: Response, onPiece: () => void): Promise<unknown> {
  const pieces: Uint8Array[] = []
  let size = 0
  try {
    for await (const piece of body ?? []) {
      onPiece()
      pieces.push(piece)
      size += piece.length
      if (size > largestAnswer) return null
    }
  } catch (error) {
    throw lostConnection(error)
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString())
  } catch {
    return null
  }
}

function lostConnection(error: unknown): ServiceFailure {
  const isLate = error instanceof Error && error.name === 'TimeoutError'
  return new ServiceFailure(isLate ? 'tooSlow' : 'unreachable')
}

/** The service's own reason for the user. It may quote what it was sent, and the reason goes into logs. */
function refusalOf(answer: UnknownRecord, { content, session }: Question<unknown>): ServiceFailure {
  const [text, code] = [textOf(answer.error) || textOf(answer.message), textOf(answer.code)]
  if (!text) return new ServiceFailure('broken')
  const secrets = [session, ...secretMembers.map(name => content[name])].filter(value => textOf(value) !== '')
  const shown = secrets.reduce((shown: string, secret) => shown.replaceAll(String(secret), '***'), text)
  return new ServiceFailure({ error: shown.slice(0, 500), ...(code ? { code } : {}) })
}
const secretMembers = ['password', 'code', 'verify_token', 'verified_token', 'reset_token', 'session_token']
