import { StringDecoder } from 'node:string_decoder'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { isUnifiedResponse } from '../../shared/results.ts'
import type { ProgressMessage } from '../bridge/events.ts'
import { FloodGate } from './backend-flood.ts'
import { bounded, Lines } from './backend-lines.ts'
import { maskText } from './log-masking.ts'
import { sendToPage } from './shared.ts'

/** In characters, and more than any sound command prints. */
const longestOutput = 64 * 1024 * 1024
const longestProgress = 64 * 1024
const longestErrors = 1024 * 1024

/** Collects what a backend command prints and hands out its progress lines as they arrive. */
export class CommandOutput {
  text = ''
  readonly #decoder = new StringDecoder('utf8')
  readonly #lines: Lines

  constructor(onProgress: (progress: ProgressMessage) => void) {
    this.#lines = new Lines(longestProgress, line => {
      const progress = asProgress(line)
      if (progress) onProgress(progress)
    })
  }

  add(bytes: Buffer): void {
    const piece = this.#decoder.write(bytes)
    this.text = bounded(this.text + piece, longestOutput)
    this.#lines.add(piece)
  }

  end(): void {
    this.#lines.end()
  }
}

/** Collects what a backend command says on its error stream, and shows it as it arrives. */
export class ErrorOutput {
  readonly #decoder = new StringDecoder('utf8')
  readonly #shown = new FloodGate<string>(text => {
    console.error(text)
    sendToPage('backend-log', text)
  })
  #text = ''

  add(bytes: Buffer): void {
    const piece = this.#decoder.write(bytes)
    this.#text = bounded(this.#text + piece, longestErrors)
    const shown = maskText(piece.trim())
    if (shown) this.#shown.add(shown)
  }

  /** Gives the whole text without its secrets. */
  end(): string {
    this.#shown.open()
    return maskText(this.#text.trim())
  }
}

/**
 * The last line of JSON that is no progress message, or the whole output when it is one value over several lines.
 * Throws when it only looks like one.
 */
export function extractResult(output: string): unknown {
  const text = output.trim()
  let end = text.length
  while (end > 0) {
    const start = text.lastIndexOf('\n', end - 1) + 1
    const value = parsed(text.slice(start, end).trim())
    if (value !== undefined && !isProgress(value)) return value
    end = start - 1
  }
  const whole = startsLikeJson(text) ? JSON.parse(text) : undefined
  return isProgress(whole) ? undefined : whole
}

/** Where the reason of a failure inside `data` may stand. */
export type ReasonIn = readonly ('error' | 'message')[]

/**
 * The members at the top, where our own backend has them. Others may put them into `data`, or a whole answer of its own.
 * A failure on any level is one.
 */
export function unwrapped(result: unknown, reasonIn: ReasonIn = ['error']): unknown {
  const answer = adaptUnifiedResponse(result)
  if (!isRecord(answer) || !isRecord(answer.data)) return answer
  const inner: UnknownRecord = answer.data
  const error = reasonIn.map(member => inner[member]).find(Boolean) || answer.error
  return { ...answer, ...inner, success: answer.success === true && inner.success !== false, error }
}

function adaptUnifiedResponse(result: unknown): unknown {
  if (!isUnifiedResponse(result) || !isUnifiedResponse(result.data)) return result
  const inner = result.data
  if (result.success && inner.success) return { ...inner, _unified: result }
  const reason = inner.success ? '' : inner.error || inner.message
  return { ...result, success: false, error: reason || result.error, data: inner.data }
}

function asProgress(line: string): ProgressMessage | null {
  if (!line.includes('"progress"')) return null
  const value = parsed(line.trim())
  return isProgress(value) ? value : null
}

function isProgress(value: unknown): value is ProgressMessage {
  return isRecord(value) && value.type === 'progress'
}

/** An object or a list, else undefined. */
function parsed(text: string): unknown {
  if (!startsLikeJson(text)) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

function startsLikeJson(text: string): boolean {
  return text.startsWith('{') || text.startsWith('[')
}
