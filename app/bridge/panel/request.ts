import type { CommandName } from '../../../backend/commands/index.ts'
import type { LiveActions } from '../../../backend/vts/actions/index.ts'
import type { Answer } from '../../../shared/results.ts'
import type { Request } from '../request.ts'

/**
 * A request of the control panel. `Members` is what its answer brings on success: a type that stands beside the action
 * or command that answers.
 */
export interface PanelRequest<
  Form extends 'positional' | 'record',
  Arguments extends readonly unknown[],
  Members extends object,
  Way extends Route | null,
> extends Request<Form, Arguments, Answer<Members>> {
  /** Null when a handler in `app/ipc` answers. */
  readonly route: Way
  /** What a call that fails still gives its caller. */
  readonly fallback: object
}

/** How the main process gets the answer. */
export type Route = LiveRoute | CommandRoute

/** An action of the live bridge, which holds the connection to VTube Studio. For its time limit see `live-limits.ts`. */
export interface LiveRoute {
  readonly action: keyof LiveActions
  readonly payload: Shape
  /** Callers that ask the same at the same moment share one answer. */
  readonly isShared: boolean
  readonly attempts: number
}

/** A backend command, for work on files. */
export interface CommandRoute {
  readonly command: CommandName
  readonly payload: Shape
  /** Each member as an argument, or all as one record; `alone` as a record while the live bridge stands still. */
  readonly travels: 'arguments' | 'record' | 'alone'
}

/** Makes what is sent from what the page gives. */
type Shape = (...args: never) => object

interface LiveOptions<Arguments extends readonly unknown[], Members> {
  readonly payload?: (...args: Arguments) => object
  readonly isShared?: boolean
  readonly attempts?: number
  readonly fallback?: Partial<Members>
  /** Values for arguments that the caller leaves out. */
  readonly defaults?: readonly unknown[]
}

/** Misspelt actions do not compile, nor those that answer something else. */
type ActionAnswering<Members extends object> = {
  [Name in keyof LiveActions]: Awaited<ReturnType<LiveActions[Name]>> extends Answer<Members> ? Name : never
}[keyof LiveActions]

export function live<Arguments extends readonly unknown[], Members extends object = object>(
  action: ActionAnswering<Members>,
  options: LiveOptions<Arguments, Members> = {},
): PanelRequest<'positional', Arguments, Members, LiveRoute> {
  const { payload = nothing, isShared = false, attempts = 1, fallback = {}, defaults = [] } = options
  return { form: 'positional', defaults, fallback, route: { action, payload, isShared, attempts } }
}

/** Takes one record. */
export function liveWith<Given extends object, Members extends object = object>(
  action: ActionAnswering<Members>,
  payload: (given: Given) => object,
): PanelRequest<'record', [given?: Given], Members, LiveRoute> {
  return { form: 'record', defaults: [], fallback: {}, route: { action, payload, isShared: false, attempts: 1 } }
}

export function command<Arguments extends readonly unknown[], Members extends object = object>(
  name: CommandName,
  payload: (...args: Arguments) => object = nothing,
): PanelRequest<'positional', Arguments, Members, CommandRoute> {
  return { form: 'positional', defaults: [], fallback: {}, route: { command: name, payload, travels: 'arguments' } }
}

/** Takes one record. */
export function commandWith<Given extends object, Members extends object = object>(
  name: CommandName,
  payload: (given: Given) => object = given => given,
  travels: 'record' | 'alone' = 'record',
): PanelRequest<'record', [given?: Given], Members, CommandRoute> {
  return { form: 'record', defaults: [], fallback: {}, route: { command: name, payload, travels } }
}

/** For what takes more than one action or command. */
export function handled<Arguments extends readonly unknown[], Members extends object = object>(
  fallback: object = {},
): PanelRequest<'positional', Arguments, Members, null> {
  return { form: 'positional', defaults: [], fallback, route: null }
}

/** Takes one record. */
export function handledWith<Given extends object, Members extends object = object>(
  fallback: object = {},
): PanelRequest<'record', [given?: Given], Members, null> {
  return { form: 'record', defaults: [], fallback, route: null }
}

function nothing(): object {
  return {}
}
