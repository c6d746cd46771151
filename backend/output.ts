import { writeSync } from 'node:fs'
import type { CommandResult, Progress } from './command.ts'

/** Writes one line whole. A reader that has gone away never ends a command: a stop must still save the model cache. */
export function writeLine(value: object): void {
  let rest = Buffer.from(`${spacedJson(value)}\n`)
  try {
    while (rest.length > 0) rest = rest.subarray(writeSome(rest))
  } catch {
    // nobody reads any more
  }
}

export function writeProgress(progress: Progress): void {
  writeLine({ type: 'progress', ...progress })
}

export function writeResult(result: CommandResult): void {
  writeLine(result)
}

export function writeLog(text: string): void {
  try {
    process.stderr.write(`${text}\n`)
  } catch {
    // as above
  }
}

/** The uninstaller looks for the text `"success": true`, so separators carry a blank. */
export function spacedJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(item => spacedJson(item ?? null)).join(', ')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value ?? null)
  const members = Object.entries(value).filter(([, member]) => member !== undefined)
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}: ${spacedJson(member)}`).join(', ')}}`
}

/** A full pipe refuses for a moment. */
function writeSome(bytes: Buffer): number {
  try {
    return writeSync(1, bytes)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2)
    return 0
  }
}
