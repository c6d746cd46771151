import { writeSync } from 'node:fs'
import { endMarks } from '../shared/backend-calls.ts'
import type { AnyAnswer } from '../shared/results.ts'
import type { Progress } from './command.ts'

export function writeLine(value: object): void {
  writeText(lineOf(value))
}

export function writeText(text: string): void {
  writeBytes(1, Buffer.from(text))
}

export function writeProgress(progress: Progress): void {
  writeLine({ type: 'progress', ...progress })
}

export function writeResult(result: AnyAnswer): void {
  writeLine(result)
}

export function writeLog(text: string): void {
  writeBytes(2, Buffer.from(`${text}\n`))
}

/** Marks the end of a command's output, since the process goes on to the next command. */
export function writeEnd(exitCode: number): void {
  const mark = Buffer.of(exitCode === 0 ? endMarks.done : endMarks.failed)
  writeBytes(2, mark)
  writeBytes(1, mark)
}

/**
 * Writes a space after each colon and comma, since the uninstaller looks for the text `"success": true`. Members inside
 * members stay compact: lists can be long.
 */
function lineOf(value: object): string {
  const members = Object.entries(value).filter(([, member]) => member !== undefined)
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}: ${JSON.stringify(member)}`).join(', ')}}\n`
}

/**
 * Writes synchronously instead of through `process.stdout`, whose pipe would refuse bytes when it is full. Never throws
 * when the reader has gone: a stop must still save the model cache.
 */
function writeBytes(stream: 1 | 2, bytes: Buffer): void {
  let rest = bytes
  try {
    while (rest.length > 0) rest = rest.subarray(writeSome(stream, rest))
  } catch {
    // Nobody reads the pipe any more, but the command goes on
  }
}

/** Returns how many bytes were written. Waits a millisecond when the caller's pipe is full. */
function writeSome(stream: 1 | 2, bytes: Buffer): number {
  try {
    return writeSync(stream, bytes)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1)
    return 0
  }
}
