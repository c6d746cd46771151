import { StringDecoder } from 'node:string_decoder'
import { isRecord } from '../../shared/records.ts'
import { isUnifiedResponse } from '../../shared/results.ts'
import type { ProgressMessage } from '../bridge/events.ts'

/** Collects what a backend command prints and hands out its progress lines as they arrive. */
export class CommandOutput {
  text = ''
  readonly #decoder = new StringDecoder('utf8')
  readonly #onProgress: (progress: ProgressMessage) => void
  #unfinished = ''

  constructor(onProgress: (progress: ProgressMessage) => void) {
    this.#onProgress = onProgress
  }

  add(bytes: Buffer): void {
    const piece = this.#decoder.write(bytes)
    this.text += piece
    const [end = '', ...next] = piece.split('\n')
    this.#unfinished += end
    for (const start of next) {
      this.endLine()
      this.#unfinished = start
    }
  }

  /** Call this once more at the end: the last line may lack its line break. */
  endLine(): void {
    const progress = asProgress(this.#unfinished)
    if (progress) this.#onProgress(progress)
    this.#unfinished = ''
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
