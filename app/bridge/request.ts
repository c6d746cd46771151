/**
 * How the arguments are sent. `positional`: unchanged. `record`: as one record, which is empty if the caller gives
 * none. `synchronous`: unchanged, and the page is blocked until the answer arrives.
 */
export type CallForm = 'positional' | 'record' | 'synchronous'

/** One row of the request table. Only the compiler uses `Arguments` and `Answer`. */
export interface Request<Form extends CallForm, Arguments extends readonly unknown[], Answer> {
  readonly form: Form
  /** Values for arguments that the caller leaves out. */
  readonly defaults: readonly unknown[]
  /** Members that `apiService` adds to the answer when the call fails. */
  readonly fallback?: object
  readonly types?: (...args: Arguments) => Answer
}

export type AnyRequest = Request<CallForm, never, unknown>
export type Family = Readonly<Record<string, AnyRequest>>

export function positional<Arguments extends readonly unknown[], Answer>(
  ...defaults: readonly unknown[]
): Request<'positional', Arguments, Answer> {
  return { form: 'positional', defaults }
}

export function oneRecord<Payload extends object, Answer>(): Request<'record', [payload?: Payload], Answer> {
  return { form: 'record', defaults: [] }
}

export function synchronous<Arguments extends readonly unknown[], Answer>(): Request<'synchronous', Arguments, Answer> {
  return { form: 'synchronous', defaults: [] }
}

export type ArgumentsOf<Row> =
  Row extends Request<infer _Form, infer Arguments extends readonly unknown[], infer _Answer> ? Arguments : never

export type AnswerOf<Row> = Row extends Request<infer _Form, infer _Arguments, infer Answer> ? Answer : never

/** The function that the page calls for a row. */
export type Operation<Row> =
  Row extends Request<infer Form, infer Arguments, infer Answer>
    ? (...args: Arguments) => Form extends 'synchronous' ? Answer : Promise<Answer>
    : never

/** The handlers of the main process for a family of requests. Each row needs one. */
export type Handlers<Rows extends Family> = {
  readonly [Name in keyof Rows]: Handler<Rows[Name]>
}

type Handler<Row> =
  Row extends Request<infer Form, infer Arguments, infer Answer>
    ? (
        ...args: Form extends 'record' ? [payload: NonNullable<Arguments[0]>] : Arguments
      ) => Form extends 'synchronous' ? Answer : Answer | Promise<Answer>
    : never
