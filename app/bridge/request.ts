/**
 * How a request travels. `positional`: the arguments as they are. `record`: one record; anything else becomes an empty
 * one. `synchronous`: the page stands still until the answer is there.
 */
export type CallForm = 'positional' | 'record' | 'synchronous'

/** One row of the table: the form exists at run time, arguments and answer only for the compiler. */
export interface Request<Form extends CallForm, Arguments extends readonly unknown[], Answer> {
  readonly form: Form
  /** Values for arguments that the caller leaves out. */
  readonly defaults: readonly unknown[]
  /** What a call that fails still gives its caller. */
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

/** What the page calls. */
export type Operation<Row> =
  Row extends Request<infer Form, infer Arguments, infer Answer>
    ? (...args: Arguments) => Form extends 'synchronous' ? Answer : Promise<Answer>
    : never

/** What the main process provides: one handler for each row, or it does not compile. */
export type Handlers<Rows extends Family> = {
  readonly [Name in keyof Rows]: Handler<Rows[Name]>
}

type Handler<Row> =
  Row extends Request<infer Form, infer Arguments, infer Answer>
    ? (
        ...args: Form extends 'record' ? [payload: NonNullable<Arguments[0]>] : Arguments
      ) => Form extends 'synchronous' ? Answer : Answer | Promise<Answer>
    : never
