/*
 * Answers the requests of the simulated services and the pages of their site over one HTTP server
 * on the loopback address. A POST whose first two path parts name a handler gets a JSON answer,
 * which a fault taken for that request can delay, replace or drop. Other requests go to the page
 * handler of the first path part, or end in a 404.
 */
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { json } from 'node:stream/consumers'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, type UnknownRecord } from '../../shared/records.ts'
import type { Fault, Faults } from './faults.ts'
import { Refusal, type Service, type Site, type Visit } from './service.ts'

export interface Served {
  readonly services: Readonly<Record<string, Service>>
  readonly site: Site
  readonly faults: Faults
  /** Called after each request that may have changed the state. */
  onChange(): void
}

type Handler = Service['requests'][string]

/** Starts a server for all services on a free port. */
export async function serve(served: Served): Promise<{ readonly server: Server; readonly origin: string }> {
  const server = createServer((request, response) => {
    // The callback reads `origin` when a request arrives. The constant is set further down,
    // because the port is unknown until the server listens.
    answer(served, { address: new URL(request.url ?? '/', origin), request, response }).catch(error => {
      console.error('[services]', error)
      response.destroy()
    })
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return { server, origin }
}

async function answer(served: Served, visit: Visit): Promise<void> {
  const [, first = '', second = ''] = visit.address.pathname.split('/')
  const isPost = visit.request.method === 'POST'
  const handler = isPost ? served.services[first]?.requests[second] : undefined
  // A fault is taken when a handler exists, under a key such as `shop/order`, so requests for
  // pages use up none.
  if (handler) return answerWithFault(served, visit, handler, served.faults.take(`${first}/${second}`))
  const page = served.site[first]
  if (page) await page(visit)
  else visit.response.writeHead(404).end()
  if (isPost) served.onChange()
}

async function answerWithFault(served: Served, visit: Visit, handler: Handler, fault?: Fault): Promise<void> {
  const { response } = visit
  // The response stays open without an answer, and the handler doesn't run, so the state is
  // unchanged.
  if (fault?.kind === 'silent') return
  if (fault?.kind === 'slow') await delay(fault.milliseconds)
  if (fault?.kind === 'held') await fault.until
  if (fault?.kind === 'broken') return void response.writeHead(fault.status).end('<h1>Out of order</h1>')
  if (fault?.kind === 'refusal') return send(visit, { success: false, error: fault.error, code: fault.code })

  const result = await runHandler(handler, visit)
  served.onChange()
  // The handler has already run and the change is reported. The client sees a broken connection
  // although, for example, its order exists.
  if (fault?.kind === 'lost answer') return void response.destroy()
  send(visit, { ...result, ...(fault?.kind === 'lie' ? fault.members : {}) })
}

async function runHandler(handle: Handler, { address, request }: Visit): Promise<UnknownRecord> {
  // Content that isn't JSON throws outside the `try`, so it ends the connection instead of giving
  // a refusal.
  const content = await json(request)
  const session = request.headers.authorization?.replace(/^Bearer /, '') ?? ''
  try {
    const { origin } = address
    return { success: true, ...(await handle({ content: isRecord(content) ? content : {}, session, origin })) }
  } catch (error) {
    if (!(error instanceof Refusal)) throw error
    return { success: false, error: error.message, code: error.code }
  }
}

function send({ response }: Visit, answer: UnknownRecord): void {
  const status = answer.success === false ? 400 : 200
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer))
}
