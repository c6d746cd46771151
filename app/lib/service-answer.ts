import type { CommandName } from '../../backend/commands/index.ts'
import { errorText, type Result } from '../../shared/results.ts'
import type { AnyCommandRequest } from '../bridge/command-request.ts'
import type { Family, Handlers } from '../bridge/request.ts'
import { type BackendArguments, type CallOptions, callPython, withOptsJson } from './python-bridge.ts'
import { log, state } from './shared.ts'

/** The requests of a family that a backend command answers. */
export type CommandRows<Rows extends Family> = {
  [Name in keyof Rows as Rows[Name] extends AnyCommandRequest ? Name : never]: Rows[Name]
}

/**
 * Builds the arguments of a backend command. `folder` holds the VTube Studio folder, for commands that take arguments.
 */
type MakeArguments = (folder?: BackendArguments) => BackendArguments

/** Makes the handlers of all requests that a backend command answers. */
export function handlersByCommand<Rows extends Family>(
  rows: Rows,
  ask: (request: AnyCommandRequest, args: MakeArguments) => Promise<unknown>,
): Handlers<CommandRows<Rows>> {
  const handlers = Object.entries(rows).flatMap(([name, row]) => {
    if (!isCommandRequest(row)) return []
    return [[name, (...given: readonly unknown[]) => ask(row, folder => argumentsFor(row, given, folder))] as const]
  })
  return Object.fromEntries(handlers) as unknown as Handlers<CommandRows<Rows>>
}

function isCommandRequest(row: Family[string]): row is AnyCommandRequest {
  return 'command' in row
}

function argumentsFor(row: AnyCommandRequest, given: readonly unknown[], folder?: BackendArguments): BackendArguments {
  if (row.args === 'none') return {}
  const payload = (row.payload as (...given: readonly unknown[]) => object)(...given)
  return row.args === 'record' ? withOptsJson(payload, folder) : { ...folder, ...payload }
}

/** Runs the command of a request. Never rejects, even if the page calls the request without its arguments. */
export function askOrRefuse({ command, fallback, timeoutMs }: AnyCommandRequest, args: MakeArguments): Promise<Result> {
  const run = () => askBackend(command, args({ vts: state.currentVtsRoot }), { timeoutMs })
  return orRefusal(command, run, fallback)
}

/** Runs the command of a request. Rejects when the backend ends without an answer. */
export function askOrReject({ command }: AnyCommandRequest, args: MakeArguments): Promise<Result> {
  return askBackend(command, args(), { reasonIn: ['error', 'message'] })
}

/** Runs a backend command. Its answer has the type that backend and page share. */
export function askBackend<Reply extends Result>(
  command: CommandName,
  args: BackendArguments,
  options?: CallOptions,
): Promise<Reply> {
  return callPython(command, args, options) as Promise<Result> as Promise<Reply>
}

/** Turns an error into a failed answer with the `members` that the page reads. */
export async function orRefusal<Reply extends Result, Members extends object>(
  request: string,
  ask: () => Promise<Reply>,
  members: Members,
): Promise<Reply | (Members & { readonly success: false; readonly error: string })> {
  try {
    return await ask()
  } catch (error) {
    log().error(`[${request}]`, errorText(error))
    return { success: false, error: errorText(error), ...members }
  }
}
