import { StringDecoder } from 'node:string_decoder'
import type { ProgressMessage } from '../bridge/events.ts'
import { isRecord } from '../shared/records.ts'
import { isUnifiedResponse } from '../shared/results.ts'

/** Collects one output stream of a backend command and hands out its progress lines as they arrive. */
export class CommandOutput {
  readonly #decoder = new StringDecoder('utf8')
  readonly #pieces: string[] = []
  readonly #onProgress: (progress: ProgressMessage) => void
  #unfinished = ''

  constructor(onProgress: (progress: ProgressMessage) => void) {
    this.#onProgress = onProgress
  }

  get text(): string {
    return this.#pieces.join('')
  }

  add(bytes: Buffer): void {
    const piece = this.#decoder.write(bytes)
    this.#pieces.push(piece)
    const lastBreak = piece.lastIndexOf('\n')
    if (lastBreak < 0) {
      this.#unfinished += piece
      return
    }
    const lines = (this.#unfinished + piece.slice(0, lastBreak)).split('\n')
    this.#unfinished = piece.slice(lastBreak + 1)
    for (const line of lines) {
      const progress = asProgress(line)
      if (progress) this.#onProgress(progress)
    }
  }
}

/** The last line of JSON that is no progress message, or the whole output when it is one value over several lines. */
export function extractResult(output: string): unknown {
  const text = output.trim()
  let end = text.length
  while (end > 0) {
    const start = text.lastIndexOf('\n', end - 1) + 1
    const value = parsed(text.slice(start, end).trim())
    if (value !== undefined && !isProgress(value)) return value
    end = start - 1
  }
  const whole = parsed(text)
  return isProgress(whole) ? undefined : whole
}

/** An envelope inside an envelope becomes one; the inner failure is never lost. */
export function adaptUnifiedResponse(result: unknown): unknown {
  if (!isUnifiedResponse(result)) return result
  const inner = result.data
  if (!isUnifiedResponse(inner)) return { ...result }
  if (inner.success) return { ...inner, _unified: result }
  return { ...result, success: false, error: inner.error || inner.message || result.error, data: inner.data }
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
  if (!text.startsWith('{') && !text.startsWith('[')) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
