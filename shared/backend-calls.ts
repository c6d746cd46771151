import type { UnknownRecord } from './records.ts'

/**
 * How the launcher speaks to its own backend program beyond `backend <command> --key value …`, which every other caller
 * uses.
 */

/** In place of all arguments: they come as one record on the standard input, since every program can read a command line. */
export const argumentsFromInput = 'arguments_from_input'

/** The command that stays and carries out others. Each comes as a line. */
export const shortCommands = 'short-commands'

export interface ShortCall {
  readonly name: string
  readonly args: UnknownRecord
}

/**
 * Ends what a command has written, on both streams, and goes ahead of the first one. Neither JSON nor readable text has
 * such characters.
 */
export const endMarks = { done: 0x04, failed: 0x18 } as const
