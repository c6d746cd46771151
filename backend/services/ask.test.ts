import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import * as v from 'valibot'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { ask } from './ask.ts'

const server = createServer()
const realTimeout = setTimeout

beforeAll(async () => {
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
    await arrival()
    await vi.advanceTimersByTimeAsync(pause * 1000)
    response.write(' ')
  }
  response.end('true}')
  return outcome
}

/** Waits until `ask` has received what the server has sent. */
const arrival = () => new Promise(resolve => realTimeout(resolve, 50))

test.each([
  [[19, 19, 19], 'whole'],
  [[19, 21], 'SERVICE_TIMEOUT'],
])('an answer with pauses of %j seconds: %s', async (pauses, outcome) => {
  expect(await answerOverSlowLine(pauses)).toBe(outcome)
})
