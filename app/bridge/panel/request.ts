import type { LiveActions } from '../../../backend/vts/actions/index.ts'
import type { Answer } from '../../../shared/results.ts'
import type { Request } from '../request.ts'

/** A request that an action of the live bridge answers. `Members` are the members of a successful answer. */
export interface LiveRequest<
  Form extends 'positional' | 'record',
  Arguments extends readonly unknown[],
  Members extends object,
> extends Request<Form, Arguments, Answer<Members>> {
  /** The timeout of each action is in `shared/live-limits.ts`. */
  readonly action: keyof LiveActions
  /** Turns the page's arguments into the action's payload. */
  readonly payload: (...args: never) => object
  /** Equal requests at the same moment share one answer. */
  readonly isShared: boolean
  readonly attempts: number
}

export type AnyLiveRequest = LiveRequest<'positional' | 'record', never, never>

interface LiveOptions<Arguments extends readonly unknown[], Members> {
  readonly payload?: (...args: Arguments) => object
  readonly isShared?: boolean
  readonly attempts?: number
  readonly fallback?: Partial<Members>
  /** Values for arguments that the caller leaves out. */
  readonly defaults?: readonly unknown[]
}

/** Names of the actions whose answer has these members. A misspelt or wrong action does not compile. */
type ActionAnswering<Members extends object> = {
  [Name in keyof LiveActions]: Awaited<ReturnType<LiveActions[Name]>> extends Answer<Members> ? Name : never
}[keyof LiveActions]

export function live<Arguments extends readonly unknown[], Members extends object = object>(
  action: ActionAnswering<Members>,
  options: LiveOptions<Arguments, Members> = {},
): LiveRequest<'positional', Arguments, Members> {
  const { payload = () => ({}), isShared = false, attempts = 1, fallback = {}, defaults = [] } = options
  return { form: 'positional', defaults, fallback, action, payload, isShared, attempts }
}

/** A live request for which the page gives one record. */
export function liveWith<Given extends object, Members extends object = object>(
  action: ActionAnswering<Members>,
  payload: (given: Given) => object,
): LiveRequest<'record', [given?: Given], Members> {
  return { form: 'record', defaults: [], fallback: {}, action, payload, isShared: false, attempts: 1 }
}

/** A request that has its own handler in `app/ipc`. */
export function handled<Arguments extends readonly unknown[], Members extends object = object>(
  fallback: object = {},
): Request<'positional', Arguments, Answer<Members>> {
  return { form: 'positional', defaults: [], fallback }
}

/** A request that has its own handler in `app/ipc`, and for which the page gives one record. */
export function handledWith<Given extends object, Members extends object = object>(
  fallback: object = {},
): Request<'record', [given?: Given], Answer<Members>> {
  return { form: 'record', defaults: [], fallback }
}
