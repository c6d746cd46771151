/*
 * Runs `ask` against real servers on the loopback address and checks whether each request ends as
 * a whole answer or with which failure code. The plain HTTP server is shared, and its request
 * event hands each test the response to fill in. Only the timeout functions are faked, so a
 * silence of many seconds passes at once while the data still travels in real time.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import * as v from 'valibot'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { makeCertificate } from '../../simulators/services/filing/certificate.ts'
import { ask } from './ask.ts'
import { confirmed } from './shapes.ts'

const server = createServer()
/**
 * Kept before the fake timers replace the global function, since `arrival` has to wait in real
 * time.
 */
const realTimeout = setTimeout

beforeAll(async () => {
  // Port 0 lets the system choose a free port, so the address is known only after listening has
  // begun.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  process.env.QUOREL_LETTER_SERVICE = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterAll(() => {
  delete process.env.QUOREL_LETTER_SERVICE
  server.closeAllConnections()
  server.close()
})
beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/** Sends an answer in pieces, with a pause of so many seconds before each. Returns how `ask` ended. */
async function answerOverSlowLine(seconds: readonly number[]) {
  const answer = ask({ service: 'letters', request: 'images', content: {}, answer: v.object({}), session: null })
  const outcome = answer.then(
    () => 'whole',
    error => error.result.code,
  )
  const [, response] = (await once(server, 'request')) as [unknown, ServerResponse]
  response.write('{"success":')
  for (const pause of seconds) {
    // Without this wait, the clock could advance before the last piece has restarted the limit,
    // and two pauses would count as one silence.
    await arrival()
    await vi.advanceTimersByTimeAsync(pause * 1000)
    response.write(' ')
  }
  response.end('true}')
  return outcome
}

/** Waits until `ask` has received what the server has sent. */
const arrival = () => new Promise(resolve => realTimeout(resolve, 50))

// The numeric code 500 isn't taken over, which leaves `REFUSED`, and `{}` has no message to show,
// which makes it `SERVICE_ERROR`.
test.each([
  ['<h1>系统繁忙</h1>', 'SERVICE_ANSWER_INVALID'],
  ['{}', 'SERVICE_ERROR'],
  ['{"error": "系统繁忙", "code": "BUSY"}', 'BUSY'],
  ['{"code": 500, "message": "系统繁忙"}', 'REFUSED'],
  ['{"success": true}', 'whole'],
])('with status 200, %s means %s', async (content, outcome) => {
  const answer = ask({ service: 'letters', request: 'apply', content: {}, answer: v.object(confirmed), session: null })
  const end = answer.then(
    () => 'whole',
    ({ result }) => result.code ?? result.error,
  )
  const [, response] = (await once(server, 'request')) as [unknown, ServerResponse]
  response.end(content)
  expect(await end).toBe(outcome)
})

test('where the certificate is not valid on this day, the user is told to look at the date', async () => {
  const { cert, key } = makeCertificate(Date.now() + 365 * 24 * 60 * 60 * 1000)
  const authorities = getCACertificates()
  // An unknown issuer could otherwise be reported instead of the date, and would end as
  // `SERVICE_UNREACHABLE`. The setting holds for the whole process, so the previous list is put
  // back below.
  setDefaultCACertificates([cert])
  const secure = createSecureServer({ cert, key }).listen(0, '127.0.0.1')
  await once(secure, 'listening')
  vi.stubEnv('QUOREL_SHOP_SERVICE', `https://127.0.0.1:${(secure.address() as AddressInfo).port}`)
  const answer = ask({ service: 'shop', request: 'products', content: {}, answer: v.object({}), session: null })
  await expect(answer).rejects.toMatchObject({ result: { code: 'SERVICE_CERTIFICATE_DATE' } })
  secure.close()
  setDefaultCACertificates(authorities)
  vi.unstubAllEnvs()
})

// Three pauses of 19 seconds make 57 in all and still pass the limit of 20, since it restarts with
// each piece. A single pause of 21 fails.
test.each([
  [[19, 19, 19], 'whole'],
  [[19, 21], 'SERVICE_TIMEOUT'],
])('an answer with pauses of %j seconds: %s', async (pauses, outcome) => {
  expect(await answerOverSlowLine(pauses)).toBe(outcome)
})
