/*
 * Runs the client against real child processes that execute a scripted backend, and checks when a
 * child is started, shared, replaced or stopped. Each payload tells the backend how to answer, and
 * the answer reveals which process gave it and what that process had heard. Backoff and health run
 * on a fake clock, while request, startup and shutdown timeouts pass in real time and are
 * therefore kept short. The list of spawned children, the clock and the recorded pauses are shared
 * by the tests and reset before each one.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { type BridgeClientOptions, VtsLiveBridgeClient } from './client.ts'

type Script = 'normal' | 'mute' | 'crash' | 'slow to end' | 'stubborn'

/**
 * Failures are cast to this type too, but they carry no `pid` or `heard`, so check `success`
 * before relying on those.
 */
interface Answer {
  readonly success: boolean
  readonly pid: number
  readonly heard: readonly { id: number; command: string; payload: Record<string, unknown> }[]
}

const backend = path.join(import.meta.dirname, 'fixtures', 'scripted-backend.ts')
/**
 * Time moves only when a test sets it or the client pauses. The client reads it through `now` at
 * each call, so the object must be changed in place.
 */
const clock = { now: 0 }
/**
 * In order of spawning, so the index tells the first backend from its replacement, and the length
 * counts the starts.
 */
let children: ChildProcessWithoutNullStreams[] = []
let pauses: number[] = []

beforeEach(() => {
  clock.now = 0
  children = []
  pauses = []
})

afterEach(() => {
  // SIGKILL cannot be caught, so this also ends a backend that ignores a normal request to stop.
  // For a child that has already ended it does nothing.
  for (const child of children) child.kill('SIGKILL')
  vi.restoreAllMocks()
})

/** Creates a client. Each of its children follows the next script, and all further ones follow the last. */
function clientOf(scripts: readonly Script[] = ['normal'], options: Partial<BridgeClientOptions> = {}) {
  return new VtsLiveBridgeClient('test', {
    requestTimeoutGraceMs: 60,
    now: () => clock.now,
    // Moves the clock instead of waiting, so that the backoff is over when the client goes on, and
    // a pause of 15 seconds costs no real time.
    delay: async milliseconds => {
      pauses.push(milliseconds)
      clock.now += milliseconds
    },
    spawnProcess: () => {
      // With two scripts, child 0 gets the first one, and children 1, 2 and later get the second.
      // Tests that pass an empty list bring their own `spawnProcess`, so this lookup does not run
      // for them.
      const script = scripts[Math.min(children.length, scripts.length - 1)]
      const child = spawn(process.execPath, [backend], { env: { ...process.env, SCRIPT: script } })
      children.push(child)
      return child
    },
    ...options,
  })
}

function ask(client: VtsLiveBridgeClient, payload = {}, budgetMs = 5000) {
  return client.request('call', payload, budgetMs) as Promise<Answer>
}

function alive(): number {
  // Both fields must be checked: a child that was ended by a signal keeps `exitCode` null and sets
  // only `signalCode`.
  return children.filter(child => child.exitCode === null && child.signalCode === null).length
}

describe('the child', () => {
  test('requests at the same time share one backend process, and are answered in any order', async () => {
    const client = clientOf()
    const order: string[] = []
    const [slow, quick] = await Promise.all([
      ask(client, { after: 80 }).finally(() => order.push('slow')),
      ask(client).finally(() => order.push('quick')),
    ])
    expect(slow.pid).toBe(quick.pid)
    expect(children).toHaveLength(1)
    expect(order).toEqual(['quick', 'slow'])
    // The slow answer comes last, so its backend has already heard both requests. The ids count up
    // from 1 per client.
    expect(slow.heard.map(request => request.id)).toEqual([1, 2])
  })

  test('stray output of the backend is ignored, and a failed answer does not restart it', async () => {
    // JSON allows U+2028 unescaped inside a string, so a reader that took it for a line break
    // would cut this answer in two.
    const data = { success: false, error: 'no model loaded', name: 'line\u2028separator 猫' }
    const client = clientOf()
    expect(await ask(client, { reply: 'noise', data })).toEqual(data)
    expect(await ask(client, { reply: 'noise' })).toEqual({ success: false })
    expect(children).toHaveLength(1)
  })

  test.each([
    ['crash', 10_000, 'VTS live bridge exited (code=3); stderr: no licence', 'BRIDGE_PROCESS_EXITED'],
    ['mute', 200, 'VTS live bridge startup timeout', 'BRIDGE_START_TIMEOUT'],
  ] as const)(
    'a backend that begins with "%s" has ended before the request fails',
    async (script, startupTimeoutMs, error, code) => {
      // Without retries there is no second start and no "(retried 1 time)" in the error. Both
      // requests wait for the same start, so they fail with the same error.
      const client = clientOf([script], { startupTimeoutMs, maxRequestRetries: 0 })
      expect(await Promise.all([ask(client), ask(client)])).toEqual(
        Array(2).fill({ success: false, error, code, reason: 'connection' }),
      )
      expect(children).toHaveLength(1)
      // A failed start stops its child before it passes the error on, so no process may be left at
      // this point.
      expect(alive()).toBe(0)
    },
  )

  test('a failed request names the backend program that is missing', async () => {
    // `spawn` does not throw for a missing program but reports it later through an `error` event,
    // so the message lacks the prefix "Unable to start".
    const client = clientOf([], { spawnProcess: () => spawn('/nowhere/backend') })
    const error = 'spawn /nowhere/backend ENOENT (retried 1 time)'
    expect(await ask(client)).toMatchObject({ success: false, error, code: 'BRIDGE_PROCESS_ERROR' })
  })

  // On Windows a kill signal ends a process unconditionally, so no script could resist it there.
  test.skipIf(process.platform === 'win32')('no second backend starts while the first one does not end', async () => {
    const client = clientOf(['stubborn'], { shutdownTimeoutMs: 50 })
    await ask(client)
    const operation = vi.fn()
    await expect(client.runExclusiveOneShot(operation)).rejects.toMatchObject({ code: 'BRIDGE_STOP_TIMEOUT' })
    expect(operation).not.toHaveBeenCalled()
    // The recovery of this request fails to stop the old child. That error replaces the request's
    // own one and rules out a retry, so nothing is spawned.
    expect(await ask(client)).toMatchObject({ success: false, code: 'BRIDGE_STOP_TIMEOUT' })
    expect(children).toHaveLength(1)
  })

  test('a backend with a broken pipe is replaced, and new requests wait for the next one', async () => {
    const client = clientOf(['slow to end', 'normal'], { maxRequestRetries: 0 })
    await ask(client)
    const open = ask(client, { reply: 'silence' })
    // Lets the request reach the child first. Otherwise the pipe would break before anything was
    // open on it.
    await wait(0)
    children[0]?.stdin.destroy(new Error('broken pipe'))
    // The old child is still ending now, so the next request has to wait for the recovery. As
    // retries are off, it could not succeed after an attempt on the old child.
    await wait(20)
    expect(await ask(client)).toMatchObject({ success: true, pid: children[1]?.pid })
    expect(await open).toMatchObject({ success: false, error: 'broken pipe', code: 'BRIDGE_PROCESS_ERROR' })
  })

  test('closing the client ends its backend, fails open requests and refuses new ones', async () => {
    const client = clientOf()
    await ask(client)
    const open = ask(client, { reply: 'silence' })
    await wait(0)
    await client.close()
    expect(alive()).toBe(0)
    // The two messages differ on purpose of the check: requests that were open get "closed", later
    // ones "is closed". Neither is retried, as both share the code that rules out a new child.
    expect(await open).toMatchObject({ error: 'VTS live bridge closed', code: 'BRIDGE_CLOSED' })
    expect(await ask(client)).toMatchObject({ error: 'VTS live bridge is closed', code: 'BRIDGE_CLOSED' })
    expect(children).toHaveLength(1)
  })
})

describe('failed requests', () => {
  const timeout = { success: false, error: 'VTS live bridge timeout', reason: 'connection' }
  // A budget of 0 is raised to 1 ms, and the grace of 60 ms is added, so each call fails after
  // about 61 ms of real time.
  const silence = (client: VtsLiveBridgeClient) => ask(client, { reply: 'silence' }, 0)

  test('a busy backend is kept, one that has been silent for half a minute is replaced', async () => {
    const client = clientOf()
    await ask(client)
    // By default a backend is lost after 3 timeouts that span 30 seconds. The third one here
    // reaches the count, but only 10 seconds have passed since the first.
    for (const time of [0, 5000, 10_000]) {
      clock.now = time
      expect(await silence(client)).toMatchObject(timeout)
    }
    expect(children).toHaveLength(1)
    expect(pauses).toEqual([])

    clock.now = 31_000
    // The repeated request is silent on the new child as well. That is the first timeout of this
    // child, so it is kept and the request fails.
    expect(await silence(client)).toMatchObject({ ...timeout, error: 'VTS live bridge timeout (retried 1 time)' })
    expect(children).toHaveLength(2)
    expect(pauses).toEqual([250])
  })

  test('any answer of the backend resets its count of timeouts', async () => {
    const client = clientOf()
    await ask(client)
    await silence(client)
    await silence(client)
    expect(await ask(client)).toMatchObject({ success: true })
    // These two timeouts are 31 seconds apart, but they are only two. Had the answer not reset the
    // count, there would be four, and the backend would be replaced.
    for (const time of [40_000, 71_000]) {
      clock.now = time
      expect(await silence(client)).toMatchObject(timeout)
    }
    expect(children).toHaveLength(1)
  })

  test('requests that were open when the backend died are sent again to a new one, after one pause', async () => {
    const client = clientOf()
    await ask(client)
    const open = [ask(client, { after: 500 }), ask(client, { after: 500 })]
    await wait(0)
    children[0]?.kill()
    for (const answer of await Promise.all(open)) expect(answer.pid).toBe(children[1]?.pid)
    // Both requests fail together but count as one failure. A second failure would have doubled
    // the pause to 500.
    expect(pauses).toEqual([250])
  })

  test('a hotkey that may have arrived is never sent again: it would turn its expression off', async () => {
    const client = clientOf()
    await ask(client)
    const open = ask(client, { action: 'trigger_hotkey', reply: 'silence' })
    await wait(0)
    // Stops the child while the hotkey is unanswered. Other requests are sent again after such a
    // stop.
    await client.runExclusiveOneShot(() => {})
    expect(await open).toMatchObject({ success: false, reason: 'connection' })
    // The new backend has heard only this request, so the hotkey was not repeated.
    expect((await ask(client)).heard).toHaveLength(1)
  })

  test('the pauses between restarts of the backend grow while it cannot start', async () => {
    const client = clientOf([], {
      spawnProcess: () => {
        throw new Error('access denied')
      },
    })
    for (let count = 0; count < 5; count += 1) {
      expect(await ask(client)).toMatchObject({
        success: false,
        error: 'Unable to start VTS live bridge: access denied (retried 1 time)',
        code: 'BRIDGE_PROCESS_ERROR',
      })
    }
    // Five requests with two attempts each make ten failed starts, and all but the first wait
    // before they begin. The pause doubles from 250 until 16,000 would exceed the limit of 15,000,
    // and no output of a backend ever resets it.
    expect(pauses).toEqual([250, 500, 1000, 2000, 4000, 8000, 15_000, 15_000, 15_000])
  })
})

test('only the newest move of an item waits, and takes over `forceApply` from the one that it replaces', async () => {
  const client = clientOf()
  const move = (key: string, payload: object) =>
    client.requestLatest('move_item', key, { ...payload }, 5000) as Promise<Answer>
  const overtaken = { success: true, skipped: true, superseded: true }
  const [first, second, third, other] = await Promise.all([
    move('hat', { x: 1, after: 40 }),
    move('hat', { x: 2, forceApply: true }),
    move('hat', { x: 3, forceApply: false }),
    move('cat', { x: 9 }),
  ])
  expect(first.success).toBe(true)
  expect(second).toEqual(overtaken)
  // The first move is open and the second waits until the third replaces it. The cat has a key of
  // its own, so 9 is sent without waiting for the hat, and 3 follows once 1 is answered.
  expect(third.heard.map(({ payload }) => payload.x)).toEqual([1, 9, 3])
  expect(third.heard.at(-1)?.payload.forceApply).toBe(true)
  expect(other.heard).toHaveLength(2)
})

describe('exclusive one-shots', () => {
  test('exclusive operations run one after the other without a backend; open requests are answered afterwards', async () => {
    const client = clientOf()
    // Having model colours makes the client want a new child after an exclusive operation. The
    // first operation must still return without one, because the second is already waiting.
    await client.syncModelStyles()
    const steps: string[] = []
    const operation = (name: string) => async () => {
      steps.push(`${name} begins, ${alive()} alive`)
      await wait(30)
      steps.push(`${name} ends`)
      if (name === 'first') throw new Error('refused')
      return name
    }
    const open = ask(client, { after: 500 }).finally(() => steps.push('answer'))
    await wait(0)
    const results = await Promise.allSettled([
      client.runExclusiveOneShot(operation('first')).finally(() => steps.push('first is back')),
      client.runExclusiveOneShot(operation('second'), { resume: false }),
    ])
    expect(results).toMatchObject([{ reason: { message: 'refused' } }, { value: 'second' }])
    expect(await open).toMatchObject({ success: true, pid: children[1]?.pid })
    expect(steps).toEqual([
      'first begins, 0 alive',
      'first ends',
      'first is back',
      'second begins, 0 alive',
      'second ends',
      'answer',
    ])
  })

  test('an exclusive operation returns at once when it ends, and the backend starts again only after the next one', async () => {
    const pause = Promise.withResolvers<void>()
    // Holds the restart in its backoff pause until the test releases it. The clock stays at 0, so
    // a later pass through the start loop waits on the same promise, which is resolved by then.
    const client = clientOf(['normal'], { delay: () => pause.promise })
    await client.syncModelStyles({ revision: 1, groups: [] })
    const open = ask(client, { reply: 'silence' }, 0)
    await wait(0)
    const first = client.runExclusiveOneShot(() => 'first')
    await wait(50)
    const end = Promise.withResolvers<string>()
    // Announcing a second operation releases the first from waiting for the restart. When the
    // pause ends, the start loop sees the pending operation and waits again instead of spawning.
    const second = client.runExclusiveOneShot(() => end.promise)
    pause.resolve()
    expect(await first).toBe('first')
    expect(children).toHaveLength(1)
    end.resolve('second')
    expect(await second).toBe('second')
    await open
    expect(children).toHaveLength(2)
  })

  test('an exclusive operation succeeds even if the backend cannot start again afterwards', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    const client = clientOf(['normal', 'crash'])
    await client.syncModelStyles()
    expect(await client.runExclusiveOneShot(() => 'done')).toBe('done')
    // The restart does not go through `request`, so it is tried once and leaves a single warning.
    expect(warn.mock.calls).toEqual([
      ['[VTS Live test] resume after one-shot failed:', expect.stringContaining('VTS live bridge exited (code=3)')],
    ])
  })

  test('no waiting operation starts once the launcher closes, and the running one may end', async () => {
    const client = clientOf()
    const end = Promise.withResolvers<void>()
    const running = client.runExclusiveOneShot(() => end.promise)
    const waiting = client.runExclusiveOneShot(() => 'started')
    // The first operation must have begun before the client closes, or it would be refused like
    // the waiting one.
    await wait(0)
    await client.close()
    end.resolve()
    expect(await Promise.allSettled([running, waiting])).toMatchObject([
      { status: 'fulfilled' },
      { reason: { code: 'BRIDGE_CLOSED' } },
    ])
  })

  test('an exclusive operation must be a function', async () => {
    const client = clientOf()
    const notCallable = 'stop' as unknown as () => void
    await expect(client.runExclusiveOneShot(notCallable)).rejects.toThrow(
      new TypeError('Exclusive VTS operation must be a function'),
    )
  })
})

describe('model colours', () => {
  const groups = [{ stateKey: 'hair', color: { r: 1 } }]

  test('a new backend gets the model colours before any other request', async () => {
    const client = clientOf()
    // The backend hears the colours once: a new child gets no restored copy while a submission of
    // colours is under way.
    expect(await client.syncModelStyles({ revision: 4, groups })).toMatchObject({ success: true, heard: { length: 1 } })
    await client.runExclusiveOneShot(() => {})
    expect(children).toHaveLength(2)
    const { heard } = await ask(client)
    expect(heard.map(request => request.command)).toEqual(['model_style_sync', 'call'])
    expect(heard[0]?.payload).toMatchObject({ snapshot: { revision: 4, groups: [{ stateKey: 'personal:hair' }] } })
    // Only submitted colours carry `forceApply`, so its absence shows that these were restored by
    // the client.
    expect(heard[0]?.payload).not.toHaveProperty('forceApply')
  })

  test('without model colours, the backend starts again only when it is needed', async () => {
    const client = clientOf()
    await ask(client)
    await client.runExclusiveOneShot(() => {})
    expect(children).toHaveLength(1)
    expect(await ask(client)).toMatchObject({ success: true })
  })

  test('an unknown layer of model colours is refused', async () => {
    // The name is trimmed and put in lower case before it is compared, which is why the error says
    // "overlay".
    expect(await clientOf().syncModelStyleLayer(' Overlay ', { groups })).toEqual({
      success: false,
      code: 'MODEL_STYLE_LAYER_INVALID',
      error: 'Unsupported model-style layer: overlay',
    })
  })
})
