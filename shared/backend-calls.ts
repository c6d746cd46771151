import type { UnknownRecord } from './records.ts'

/** Protocol between the launcher and its own backend program. Other callers use the command line. */

/**
 * Replaces all arguments on the command line, which every program can read. The backend then reads them as one record
 * from the standard input.
 */
export const argumentsFromInput = 'arguments_from_input'

/** Name of the command that keeps running and carries out short commands. It reads one per line. */
export const shortCommands = 'short-commands'

export interface ShortCall {
  readonly name: string
  readonly args: UnknownRecord
}

/**
 * Bytes after a command's output, on both streams. One is also written before the first command. They occur neither in
 * JSON nor in readable text.
 */
export const endMarks = { done: 0x04, failed: 0x18 } as const
