import { StringDecoder } from 'node:string_decoder'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { isUnifiedResponse } from '../../shared/results.ts'
import type { ProgressMessage } from '../bridge/events.ts'
import { LineSplitter, withMaxLength } from './backend-lines.ts'
import { maskText } from './log-masking.ts'
import { OutputThrottle } from './output-throttle.ts'
import { sendToPage } from './shared.ts'

/** Maximum number of characters that are kept of a command's output. No working command prints that much. */
const maxOutputLength = 64 * 1024 * 1024
const maxProgressLength = 64 * 1024
const maxErrorLength = 1024 * 1024

/** Collects the output of a backend command, and passes on its progress lines as they arrive. */
export class CommandOutput {
  text = ''
  readonly #decoder = new StringDecoder('utf8')
  readonly #lines: LineSplitter

  constructor(onProgress: (progress: ProgressMessage) => void) {
    this.#lines = new LineSplitter(maxProgressLength, line => {
      const progress = asProgress(line)
      if (progress) onProgress(progress)
    })
  }

  add(bytes: Buffer): void {
    const chunk = this.#decoder.write(bytes)
    this.text = withMaxLength(this.text + chunk, maxOutputLength)
    this.#lines.add(chunk)
  }

  end(): void {
    this.#lines.end()
  }
}

/** Collects the error output of a backend command, and shows it as it arrives. */
export class ErrorOutput {
  readonly #decoder = new StringDecoder('utf8')
  readonly #shown = new OutputThrottle<string>(text => {
    // biome-ignore lint/style/noRestrictedGlobals: the log gets an excerpt when the command ends
    console.error(text)
    sendToPage('backend-log', text)
  })
  #text = ''

  add(bytes: Buffer): void {
    const chunk = this.#decoder.write(bytes)
    this.#text = withMaxLength(this.#text + chunk, maxErrorLength)
    const shown = maskText(chunk.trim())
    if (shown) this.#shown.add(shown)
  }

  /** Returns the whole error output, with secrets masked. */
  end(): string {
    this.#shown.flush()
    return maskText(this.#text.trim())
  }
}

/**
 * Returns the last JSON line that is no progress message, or the whole output if it is one value on several lines.
 * Throws when the output begins like JSON but can't be parsed.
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
  const wholeOutput = startsLikeJson(text) ? JSON.parse(text) : undefined
  return isProgress(wholeOutput) ? undefined : wholeOutput
}

/** Members of an answer's `data` that may hold the reason of a failure. */
export type ReasonIn = readonly ('error' | 'message')[]

/**
 * Moves the members of `data` to the top level, where our own backend has them. Other backends may even put a whole
 * answer into `data`. The result is a failure if any level is one.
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

/** Parses a JSON object or list. Undefined for any other text. */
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
