import { writeSync } from 'node:fs'
import { endMarks } from '../shared/backend-calls.ts'
import type { AnyAnswer } from '../shared/results.ts'
import type { Progress } from './command.ts'

export function writeLine(value: object): void {
  writeText(lineOf(value))
}

export function writeText(text: string): void {
  writeWhole(1, Buffer.from(text))
}

export function writeProgress(progress: Progress): void {
  writeLine({ type: 'progress', ...progress })
}

export function writeResult(result: AnyAnswer): void {
  writeLine(result)
}

export function writeLog(text: string): void {
  writeWhole(2, Buffer.from(`${text}\n`))
}

/** Nothing more comes from this command, although the process goes on. */
export function writeEnd(exitCode: number): void {
  const mark = Buffer.of(exitCode === 0 ? endMarks.done : endMarks.failed)
  writeWhole(2, mark)
  writeWhole(1, mark)
}

/** The uninstaller looks for the text `"success": true`. Inside the members nobody looks, and a list can be long. */
function lineOf(value: object): string {
  const members = Object.entries(value).filter(([, member]) => member !== undefined)
  return `{${members.map(([name, member]) => `${JSON.stringify(name)}: ${JSON.stringify(member)}`).join(', ')}}\n`
}

/**
 * Writes past `process.stdout`, which would make the pipe refuse when it is full. A reader that has gone away never ends
 * a command: a stop must still save the model cache.
 */
function writeWhole(stream: 1 | 2, bytes: Buffer): void {
  let rest = bytes
  try {
    while (rest.length > 0) rest = rest.subarray(writeSome(stream, rest))
  } catch {
    // nobody reads any more
  }
}

/** A caller may hand in a pipe that refuses all the same. */
function writeSome(stream: 1 | 2, bytes: Buffer): number {
  try {
    return writeSync(stream, bytes)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') throw error
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1)
    return 0
  }
}
