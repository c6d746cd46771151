import type { LauncherEvents } from './events.ts'

/** The messages between page and main process. They are sent as JSON text. */
export interface RequestMessage {
  readonly id: number
  readonly name: string
  readonly args: readonly unknown[]
}

export type ReplyMessage =
  { readonly id: number; readonly answer: unknown } | { readonly id: number; readonly failure: string }

export interface EventMessage<Name extends keyof LauncherEvents = keyof LauncherEvents> {
  readonly event: Name
  readonly data: LauncherEvents[Name]
}

export type PageMessage = ReplyMessage | EventMessage
