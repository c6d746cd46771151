import type { CommandName } from '../../backend/commands/index.ts'
import type { Request } from './request.ts'

/** A request that a backend command answers. */
export interface CommandRequest<Form extends 'positional' | 'record', Arguments extends readonly unknown[], Answer>
  extends Request<Form, Arguments, Answer> {
  readonly command: CommandName
  /** Turns the page's arguments into those of the command. */
  readonly payload: (...args: never) => object
  /** How the command gets the payload: each member as an argument, all as one JSON record, or not at all. */
  readonly args: 'members' | 'record' | 'none'
  /** Stops the live bridge while the command runs, for commands that may reload the model or restart VTube Studio. */
  readonly isExclusive: boolean
  readonly fallback: object
  /** Milliseconds after which the command is ended. Undefined for no limit. */
  readonly timeoutMs: number | undefined
}

export type AnyCommandRequest = CommandRequest<'positional' | 'record', never, unknown>

interface Options {
  readonly fallback?: object
  readonly timeoutMs?: number
  readonly isExclusive?: boolean
}

export function command<Arguments extends readonly unknown[], Answer>(
  name: CommandName,
  payload: (...args: Arguments) => object = () => ({}),
  options?: Options,
): CommandRequest<'positional', Arguments, Answer> {
  return { form: 'positional', args: 'members', payload, ...commonMembers(name, options) }
}

/** The page gives one record, and the command gets one. */
export function commandWith<Given extends object, Answer>(
  name: CommandName,
  payload: (given: Given) => object = given => given,
  options?: Options,
): CommandRequest<'record', [given?: Given], Answer> {
  return { form: 'record', args: 'record', payload, ...commonMembers(name, options) }
}

/** Runs the command without any argument, also without the VTube Studio folder. */
export function bareCommand<Answer>(name: CommandName, fallback?: object): CommandRequest<'positional', [], Answer> {
  return { form: 'positional', args: 'none', payload: () => ({}), ...commonMembers(name, { fallback }) }
}

function commonMembers(command: CommandName, { fallback = {}, timeoutMs, isExclusive = false }: Options = {}) {
  return { command, defaults: [], fallback, timeoutMs, isExclusive }
}
