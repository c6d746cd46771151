import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import { errorText, type Result } from '../../shared/results.ts'
import { type BackendArguments, type CallOptions, callPython } from './python-bridge.ts'

/** Where the reason of a failure inside `data` may stand. */
export type ReasonIn = readonly ('error' | 'message')[]

/** Runs a command that speaks to a service of the maker. Its answer has the type that backend and page share. */
export async function askBackend<Reply extends Result>(
  command: string,
  args: BackendArguments,
  options: CallOptions & { readonly reasonIn: ReasonIn } = { reasonIn: ['error'] },
): Promise<Reply> {
  return flatAnswer(await callPython(command, args, options), options.reasonIn) as Reply
}

/** Lays the members of `data` over the answer; a failure on either level is a failure. */
export function flatAnswer(result: unknown, reasonIn: ReasonIn): unknown {
  if (!isRecord(result) || !isRecord(result.data)) return result
  const inner: UnknownRecord = result.data
  const error = reasonIn.map(member => inner[member]).find(Boolean) || result.error
  return { ...result, ...inner, success: result.success === true && inner.success !== false, error }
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
