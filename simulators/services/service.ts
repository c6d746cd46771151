import type { IncomingMessage, ServerResponse } from 'node:http'
import type { UnknownRecord } from '../../shared/records.ts'

/** A simulated web service. To add one, write a file that creates it, and name it in `index.ts`. */
export interface Service {
  /** Environment variables for the service's address. */
  readonly settings: readonly string[]
  /** Request handlers by the last part of the path, such as `sign-in`. They return the answer, or throw a `Refusal`. */
  readonly requests: Readonly<Record<string, (request: ServiceRequest) => object | Promise<object>>>
}

export interface ServiceRequest {
  readonly content: UnknownRecord
  /** Session of the signed-in user, or an empty text. */
  readonly session: string
  /** Address of the services, such as `http://127.0.0.1:8123`. */
  readonly origin: string
}

/** Handlers of pages and files by the first part of the path. */
export type Site = Readonly<Record<string, (visit: Visit) => void | Promise<void>>>

export interface Visit {
  readonly address: URL
  readonly request: IncomingMessage
  readonly response: ServerResponse
}

export class Refusal extends Error {
  readonly code: string

  constructor(error: string, code = 'REFUSED') {
    super(error)
    this.code = code
  }
}
