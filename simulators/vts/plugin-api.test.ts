/*
 * Drives one simulated VTube Studio over real WebSocket connections and compares what a plugin
 * hears with the state that `vts` reports. The tests share the instance started in `beforeAll`, so
 * what one changes is still there for the next. That is why the permission and the stutter are set
 * back at the end of their tests, and why the fault cases deactivate the expression again. Where
 * timing matters, a test first polls for a state and only then acts.
 */
import { once } from 'node:events'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { delay } from '../../shared/async/time-limit.ts'
import { type SimulatedVts, startSimulatedVts } from './index.ts'
import type { Fault } from './settings.ts'
import { connectPlugin, signedInPlugin } from './test-plugin.ts'

let vts: SimulatedVts
beforeAll(async () => {
  vts = await startSimulatedVts()
})
afterAll(async () => {
  // A handler that throws something other than an `ApiError` shows a plugin just error 0, so the
  // crashes are checked here for the tests as a whole.
  expect(vts.crashes()).toEqual([])
  await vts.stop()
})

const envelope = { apiName: 'VTubeStudioPublicAPI', apiVersion: '1.0', requestID: 'a', messageType: 'APIStateRequest' }

test('messages are checked in the order of the error numbers', async () => {
  const plugin = await connectPlugin(vts.port)
  // Each later message repairs one more member, so the answer moves on to the next error number.
  // The ID `é` gives 5 although the type is empty too. `toString` gives 7, as inherited members do
  // not count as request types. A known type without sign-in gives 8, and a message without an ID
  // is answered normally.
  const everythingWrong = { apiName: 'Other', apiVersion: '2.0', requestID: '', messageType: '' }
  const messages = [
    '{',
    everythingWrong,
    { ...everythingWrong, apiName: envelope.apiName },
    { ...envelope, requestID: 'é', messageType: '' },
    { ...envelope, messageType: '' },
    { ...envelope, messageType: 'toString' },
    { ...envelope, messageType: 'ItemListRequest' },
    { ...envelope, requestID: undefined },
  ]
  const answers: unknown[] = []
  // Waits for each answer before sending the next message, because answer times alternate and
  // answers could overtake one another.
  for (const message of messages) {
    const answer = once(plugin.socket, 'message')
    plugin.socket.send(typeof message === 'string' ? message : JSON.stringify(message))
    const [text] = await answer
    answers.push(JSON.parse(String(text)))
  }
  expect(answers).toMatchObject([
    ...[2, 3, 4, 5, 6, 7, 8].map(errorID => ({ messageType: 'APIError', data: { errorID } })),
    {
      messageType: 'APIStateResponse',
      requestID: expect.stringMatching(/^[0-9a-f]{32}$/),
      data: { currentSessionAuthenticated: false },
    },
  ])
  await plugin.close()
})

test('the user is asked once for a token, which then signs in every session until it is withdrawn', async () => {
  await vts.configure({ permission: 'leave open' })
  const identity = { pluginName: 'Curious plugin', pluginDeveloper: 'Somebody' }
  const [first, second] = [await connectPlugin(vts.port), await connectPlugin(vts.port)]

  const refused = first.ask('AuthenticationTokenRequest', identity)
  // The second plugin may ask only once the first question is open; otherwise its own request
  // could be the one that opens it.
  await expect.poll(async () => (await vts.state()).openQuestion?.name).toBe('Curious plugin')
  expect(await second.ask('AuthenticationTokenRequest', identity)).toMatchObject({ errorID: 51 })
  await vts.user.answerQuestion(false)
  expect(await refused).toMatchObject({ errorID: 50 })

  const allowed = first.ask('AuthenticationTokenRequest', identity)
  // Tried again until it succeeds, since the new request may not have opened its question yet.
  await vi.waitFor(() => vts.user.answerQuestion(true), 15_000)
  const { authenticationToken } = await allowed
  // The request refused with error 51 asked the user nothing, so there are two questions for three
  // requests.
  expect(vts.questions()).toHaveLength(2)
  const signIn = (name: string) =>
    second.ask('AuthenticationRequest', { ...identity, pluginName: name, authenticationToken })
  // The token is tied to the plugin's name: the same token fails under another one.
  expect(await signIn('Another plugin')).toMatchObject({ authenticated: false })
  expect(await signIn('Curious plugin')).toMatchObject({ authenticated: true })
  expect(await second.ask('StatisticsRequest')).toMatchObject({ connectedPlugins: 1 })
  await vts.user.withdrawPlugins()
  // Withdrawal also hits a session that is already signed in, at its next request.
  expect(await second.ask('StatisticsRequest')).toMatchObject({ errorID: 50 })
  await vts.configure({ permission: 'allow' })
  await Promise.all([first.close(), second.close()])
})

// The flag tells whether the expression is active when the plugin sees the outcome. `answerLate`
// waits after the request is carried out, so it is true there; `delay` waits before, so it is
// still false after 200 ms.
test.each<[outcome: string, done: boolean, fault: Fault]>([
  ['error 206', false, { answer: 206 }],
  ['error 206', true, { answer: 206, carriedOut: true }],
  ['no answer', false, { answer: 'none' }],
  ['no answer', true, { answer: 'none', carriedOut: true }],
  ['no answer', true, { answerLate: 1000 }],
  ['no answer', false, { delay: 1000 }],
  ['connection lost', false, { answer: 'drop the connection' }],
  ['connection lost', true, { answer: 'drop the connection', carriedOut: true }],
  ['connection lost', false, { answer: 'close the port', portClosedFor: 50 }],
])('%s, carried out: %s', async (outcome, done, fault) => {
  const plugin = await signedInPlugin(vts.port)
  const request = { expressionFile: 'tears.exp3.json', active: true }
  // The timer joins the race only where silence is expected, so a slow answer in another case is
  // not taken for none.
  const send = () =>
    Promise.race([
      plugin
        .ask('ExpressionActivationRequest', request)
        .then(({ errorID }) => (errorID ? `error ${errorID}` : 'answer')),
      once(plugin.socket, 'close').then(() => 'connection lost'),
      ...(outcome === 'no answer' ? [delay(200).then(() => 'no answer')] : []),
    ])
  await vts.addFault('ExpressionActivationRequest', fault)
  expect(await send()).toBe(outcome)
  expect((await vts.state()).model?.expressions['tears.exp3.json']).toBe(done)

  // Signing in is repeated because the port may still be closed from the fault.
  const next = await vi.waitFor(() => signedInPlugin(vts.port), 15_000)
  expect(await next.ask('ExpressionActivationRequest', { ...request, active: false })).toEqual({})
  // A delayed request is still carried out later and switches the expression on again. Waiting it
  // out and deactivating once more lets the next case start from `false`.
  await delay(fault.delay ?? 0)
  await next.ask('ExpressionActivationRequest', { ...request, active: false })
  await next.close()
})

test('while the whole API is silent, requests wait and are answered afterwards', async () => {
  const plugin = await signedInPlugin(vts.port)
  await vts.beSilent(1000)
  const asked = performance.now()
  expect(await plugin.ask('StatisticsRequest')).toHaveProperty('uptime')
  // The bound is below 1000 ms because part of the silence may pass before the clock starts.
  expect(performance.now() - asked).toBeGreaterThan(500)
  await plugin.close()
})

test('a value of a wrong type is refused, and one thread may stutter', async () => {
  const plugin = await signedInPlugin(vts.port)
  // A number in place of text, a fraction in place of a whole number, and text in place of a flag.
  const wrong = [{ fileName: 1 }, { fileName: 'mug.png', order: 1.5 }, { fileName: 'mug.png', locked: 'true' }]
  for (const data of wrong) expect(await plugin.ask('ItemLoadRequest', data)).toMatchObject({ errorID: 2 })
  await vts.configure({ maxStutterMs: 400 })
  // Asks one request after another until `end` and returns the longest wait. A request begun just
  // before `end` still counts.
  const longest = async (end: number, most = 0): Promise<number> => {
    if (performance.now() > end) return most
    const asked = performance.now()
    await plugin.ask('StatisticsRequest')
    return longest(end, Math.max(most, performance.now() - asked))
  }
  expect(await longest(performance.now() + 8000)).toBeGreaterThan(300)
  await vts.configure({ maxStutterMs: 0 })
  await plugin.close()
})

test('a big model may silence the API while it loads', async () => {
  await vts.configure({ silentWhileLoading: true, modelLoadTime: 1500 })
  const plugin = await signedInPlugin(vts.port)
  const loaded = vts.user.loadModel('Nimbus')
  // Without this wait the request could be answered before the loading, and with it the silence,
  // has begun.
  await expect.poll(async () => (await vts.state()).loadingModel).toBe(true)
  const asked = performance.now()
  await plugin.ask('StatisticsRequest')
  expect(performance.now() - asked).toBeGreaterThan(100)
  await loaded
  await plugin.close()
})

test('switched off by the user, the API is gone until it is switched on again', async () => {
  const plugin = await signedInPlugin(vts.port)
  await vts.user.switchApi(false)
  await expect.poll(() => plugin.socket.readyState).toBe(WebSocket.CLOSED)
  await expect(connectPlugin(vts.port)).rejects.toBeDefined()
  await vts.user.switchApi(true)
  await (await signedInPlugin(vts.port)).close()
})
