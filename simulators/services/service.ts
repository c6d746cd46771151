import type { IncomingMessage, ServerResponse } from 'node:http'
import type { UnknownRecord } from '../../shared/records.ts'

/** One of the maker's web services. To add one: a file that makes it, and its name in `index.ts`. */
export interface Service {
  /** Settings of the launcher that hold the service's address. */
  readonly settings: readonly string[]
  /** By the last part of their path: `sign-in`. What they return is the answer; a `Refusal` says no. */
  readonly requests: Readonly<Record<string, (request: ServiceRequest) => object | Promise<object>>>
}

export interface ServiceRequest {
  readonly content: UnknownRecord
  /** The sign-in that came along, or an empty text. */
  readonly session: string
  /** Where the services stand: `http://127.0.0.1:8123`. */
  readonly origin: string
}

/** Pages and files, by the first part of their path. */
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
