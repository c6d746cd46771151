import type { CommandName } from '../../backend/commands/index.ts'
import type { Result } from '../../shared/results.ts'
import type { Request } from './request.ts'

/** A request for one of the maker's web services, which the backend command of this row answers. */
export interface ServiceRequest<
  Form extends 'positional' | 'record',
  Arguments extends readonly unknown[],
  Answer extends Result,
> extends Request<Form, Arguments, Answer> {
  readonly command: CommandName
  /** Makes the command's arguments from what the page gives. */
  readonly payload: (...args: never) => object
  /** `folder`: the arguments and the VTube Studio folder. `record`: all as one record. */
  readonly travels: 'folder' | 'record' | 'alone'
  /** Members that pages read in every answer, also where the command tells nothing of them or fails. */
  readonly fallback: object
  /** Ends the command when it is over. */
  readonly timeoutMs: number | undefined
}

interface Options {
  readonly fallback?: object
  readonly timeoutMs?: number
}

export function command<Arguments extends readonly unknown[], Answer extends Result>(
  name: CommandName,
  payload: (...args: Arguments) => object = nothing,
  { fallback = {}, timeoutMs }: Options = {},
): ServiceRequest<'positional', Arguments, Answer> {
  return { form: 'positional', defaults: [], command: name, payload, travels: 'folder', fallback, timeoutMs }
}

/** Takes one record. */
export function commandWith<Given extends object, Answer extends Result>(
  name: CommandName,
): ServiceRequest<'record', [given?: Given], Answer> {
  const payload = (given: Given) => given
  return { form: 'record', defaults: [], command: name, payload, travels: 'record', fallback: {}, timeoutMs: undefined }
}

/** Takes nothing. */
export function bareCommand<Answer extends Result>(
  name: CommandName,
  fallback: object = {},
): ServiceRequest<'positional', [], Answer> {
  const payload = nothing
  return { form: 'positional', defaults: [], command: name, payload, travels: 'alone', fallback, timeoutMs: undefined }
}

function nothing(): object {
  return {}
}
