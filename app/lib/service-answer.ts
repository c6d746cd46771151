import type { CommandName } from '../../backend/commands/index.ts'
import { errorText, type Result } from '../../shared/results.ts'
import type { Handlers } from '../bridge/request.ts'
import type { ServiceRequest } from '../bridge/service-request.ts'
import { type BackendArguments, type CallOptions, callPython, withOptsJson } from './python-bridge.ts'
import { state } from './shared.ts'

type AnyRequest = ServiceRequest<'positional' | 'record', never, Result>

/** Answers a family of requests, each by the command of its row. */
export function handlersByCommand<Rows extends Readonly<Record<string, AnyRequest>>>(
  rows: Rows,
  ask: (request: AnyRequest, args: () => BackendArguments) => Promise<Result>,
): Handlers<Rows> {
  const handlers = Object.entries(rows).map(([name, row]) => {
    const answer = (...given: readonly unknown[]) => ask(row, () => argumentsFor(row, given))
    return [name, answer] as const
  })
  return Object.fromEntries(handlers) as unknown as Handlers<Rows>
}

function argumentsFor({ payload, travels }: AnyRequest, given: readonly unknown[]): BackendArguments {
  const args = (payload as (...given: readonly unknown[]) => object)(...given)
  if (travels === 'record') return withOptsJson(args)
  return travels === 'folder' ? { vts: state.currentVtsRoot || null, ...args } : {}
}

/** Never rejects, also when the page forgets what the request takes. */
export function askOrRefuse(
  { command, fallback, timeoutMs }: AnyRequest,
  args: () => BackendArguments,
): Promise<Result> {
  return orRefusal(command, () => askBackend(command, args(), { timeoutMs }), fallback)
}

/** Runs a command that speaks to a service of the maker. Its answer has the type that backend and page share. */
export function askBackend<Reply extends Result>(
  command: CommandName,
  args: BackendArguments,
  options?: CallOptions,
): Promise<Reply> {
  return callPython(command, args, options) as Promise<Result> as Promise<Reply>
}

/** Never rejects: whatever goes wrong becomes an answer with the members that its page reads. */
export async function orRefusal<Reply extends Result, Members extends object>(
  request: string,
  ask: () => Promise<Reply>,
  members: Members,
): Promise<Reply | (Members & { readonly success: false; readonly error: string })> {
  try {
    return await ask()
  } catch (error) {
    console.error(`[${request}]`, errorText(error))
    return { success: false, error: errorText(error), ...members }
  }
}
