import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { type BridgeClientOptions, VtsLiveBridgeClient } from './client.ts'

type Script = 'normal' | 'mute' | 'crash' | 'slow to end' | 'stubborn'

interface Answer {
  readonly success: boolean
  readonly pid: number
  readonly heard: readonly { id: number; command: string; payload: Record<string, unknown> }[]
}

const backend = path.join(import.meta.dirname, 'fixtures', 'scripted-backend.ts')
const clock = { now: 0 }
let children: ChildProcessWithoutNullStreams[] = []
let pauses: number[] = []

beforeEach(() => {
  clock.now = 0
  children = []
  pauses = []
})

afterEach(() => {
  for (const child of children) child.kill('SIGKILL')
  vi.restoreAllMocks()
})

/** Creates a client. Each of its children follows the next script, and all further ones follow the last. */
function clientOf(scripts: readonly Script[] = ['normal'], options: Partial<BridgeClientOptions> = {}) {
  return new VtsLiveBridgeClient('test', {
    requestTimeoutGraceMs: 60,
    now: () => clock.now,
    delay: async milliseconds => {
      pauses.push(milliseconds)
      clock.now += milliseconds
    },
    spawnProcess: () => {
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
  return children.filter(child => child.exitCode === null && child.signalCode === null).length
}

describe('the child', () => {
  test('requests that come together share one child, and answers come in any order', async () => {
    const client = clientOf()
    const order: string[] = []
    const [slow, quick] = await Promise.all([
      ask(client, { after: 80 }).finally(() => order.push('slow')),
      ask(client).finally(() => order.push('quick')),
    ])
    expect(slow.pid).toBe(quick.pid)
    expect(children).toHaveLength(1)
    expect(order).toEqual(['quick', 'slow'])
    expect(slow.heard.map(request => request.id)).toEqual([1, 2])
  })

  test('stray lines are passed over, and a failed answer is an answer', async () => {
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
    'one that begins with "%s" is gone before the request fails',
    async (script, startupTimeoutMs, error, code) => {
      const client = clientOf([script], { startupTimeoutMs, maxRequestRetries: 0 })
      expect(await Promise.all([ask(client), ask(client)])).toEqual(
        Array(2).fill({ success: false, error, code, reason: 'connection' }),
      )
      expect(children).toHaveLength(1)
      expect(alive()).toBe(0)
    },
  )

  test('a program that is missing is named', async () => {
    const client = clientOf([], { spawnProcess: () => spawn('/nowhere/backend') })
    const error = 'spawn /nowhere/backend ENOENT (retried 1 time)'
    expect(await ask(client)).toMatchObject({ success: false, error, code: 'BRIDGE_PROCESS_ERROR' })
  })

  test.skipIf(process.platform === 'win32')('one that will not end is never joined by a second', async () => {
    const client = clientOf(['stubborn'], { shutdownTimeoutMs: 50 })
    await ask(client)
    const operation = vi.fn()
    await expect(client.runExclusiveOneShot(operation)).rejects.toMatchObject({ code: 'BRIDGE_STOP_TIMEOUT' })
    expect(operation).not.toHaveBeenCalled()
    expect(await ask(client)).toMatchObject({ success: false, code: 'BRIDGE_STOP_TIMEOUT' })
    expect(children).toHaveLength(1)
  })

  test('one with a broken pipe is replaced, and new requests wait for that', async () => {
    const client = clientOf(['slow to end', 'normal'], { maxRequestRetries: 0 })
    await ask(client)
    const open = ask(client, { reply: 'silence' })
    await wait(0)
    children[0]?.stdin.destroy(new Error('broken pipe'))
    await wait(20)
    expect(await ask(client)).toMatchObject({ success: true, pid: children[1]?.pid })
    expect(await open).toMatchObject({ success: false, error: 'broken pipe', code: 'BRIDGE_PROCESS_ERROR' })
  })

  test('closing ends it, fails what is open and lets nothing start again', async () => {
    const client = clientOf()
    await ask(client)
    const open = ask(client, { reply: 'silence' })
    await wait(0)
    await client.close()
    expect(alive()).toBe(0)
    expect(await open).toMatchObject({ error: 'VTS live bridge closed', code: 'BRIDGE_CLOSED' })
    expect(await ask(client)).toMatchObject({ error: 'VTS live bridge is closed', code: 'BRIDGE_CLOSED' })
    expect(children).toHaveLength(1)
  })
})

describe('failed requests', () => {
  const timeout = { success: false, error: 'VTS live bridge timeout', reason: 'connection' }
  const silence = (client: VtsLiveBridgeClient) => ask(client, { reply: 'silence' }, 0)

  test('a busy child is kept, one that stays silent for long is replaced', async () => {
    const client = clientOf()
    await ask(client)
    for (const time of [0, 5000, 10_000]) {
      clock.now = time
      expect(await silence(client)).toMatchObject(timeout)
    }
    expect(children).toHaveLength(1)
    expect(pauses).toEqual([])

    clock.now = 31_000
    expect(await silence(client)).toMatchObject({ ...timeout, error: 'VTS live bridge timeout (retried 1 time)' })
    expect(children).toHaveLength(2)
    expect(pauses).toEqual([250])
  })

  test('any answer resets the count of timeouts', async () => {
    const client = clientOf()
    await ask(client)
    await silence(client)
    await silence(client)
    expect(await ask(client)).toMatchObject({ success: true })
    for (const time of [40_000, 71_000]) {
      clock.now = time
      expect(await silence(client)).toMatchObject(timeout)
    }
    expect(children).toHaveLength(1)
  })

  test('what was open when the child died is asked again of a new one, after one pause', async () => {
    const client = clientOf()
    await ask(client)
    const open = [ask(client, { after: 500 }), ask(client, { after: 500 })]
    await wait(0)
    children[0]?.kill()
    for (const answer of await Promise.all(open)) expect(answer.pid).toBe(children[1]?.pid)
    expect(pauses).toEqual([250])
  })

  test('a hotkey that was on its way is never sent again: it would turn its expression off', async () => {
    const client = clientOf()
    await ask(client)
    const open = ask(client, { action: 'trigger_hotkey', reply: 'silence' })
    await wait(0)
    await client.runExclusiveOneShot(() => {})
    expect(await open).toMatchObject({ success: false, reason: 'connection' })
    expect((await ask(client)).heard).toHaveLength(1)
  })

  test('failures in a row space the restarts out', async () => {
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
    expect(pauses).toEqual([250, 500, 1000, 2000, 4000, 8000, 15_000, 15_000, 15_000])
  })
})

test('of the values for one target only the newest waits, and a forced one hands its force on', async () => {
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
  expect(third.heard.map(({ payload }) => payload.x)).toEqual([1, 9, 3])
  expect(third.heard.at(-1)?.payload.forceApply).toBe(true)
  expect(other.heard).toHaveLength(2)
})

describe('exclusive one-shots', () => {
  test('run one after the other without a child; open requests are answered afterwards', async () => {
    const client = clientOf()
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

  test('a finished one does not wait for the next, which keeps the child away', async () => {
    const pause = Promise.withResolvers<void>()
    const client = clientOf(['normal'], { delay: () => pause.promise })
    await client.syncModelStyles({ revision: 1, groups: [] })
    const open = ask(client, { reply: 'silence' }, 0)
    await wait(0)
    const first = client.runExclusiveOneShot(() => 'first')
    await wait(50)
    const end = Promise.withResolvers<string>()
    const second = client.runExclusiveOneShot(() => end.promise)
    pause.resolve()
    expect(await first).toBe('first')
    expect(children).toHaveLength(1)
    end.resolve('second')
    expect(await second).toBe('second')
    await open
    expect(children).toHaveLength(2)
  })

  test('a child that does not come back changes nothing for the operation', async () => {
    const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
    const client = clientOf(['normal', 'crash'])
    await client.syncModelStyles()
    expect(await client.runExclusiveOneShot(() => 'done')).toBe('done')
    expect(warn.mock.calls).toEqual([
      ['[VTS Live test] resume after one-shot failed:', expect.stringContaining('VTS live bridge exited (code=3)')],
    ])
  })

  test('the one that runs when the launcher closes is the last', async () => {
    const client = clientOf()
    const end = Promise.withResolvers<void>()
    const running = client.runExclusiveOneShot(() => end.promise)
    const waiting = client.runExclusiveOneShot(() => 'started')
    await wait(0)
    await client.close()
    end.resolve()
    expect(await Promise.allSettled([running, waiting])).toMatchObject([
      { status: 'fulfilled' },
      { reason: { code: 'BRIDGE_CLOSED' } },
    ])
  })

  test('only a function can be run', async () => {
    const client = clientOf()
    const notCallable = 'stop' as unknown as () => void
    await expect(client.runExclusiveOneShot(notCallable)).rejects.toThrow(
      new TypeError('Exclusive VTS operation must be a function'),
    )
  })
})

describe('model colours', () => {
  const groups = [{ stateKey: 'hair', color: { r: 1 } }]

  test('are the first thing that a new child hears', async () => {
    const client = clientOf()
    expect(await client.syncModelStyles({ revision: 4, groups })).toMatchObject({ success: true, heard: { length: 1 } })
    await client.runExclusiveOneShot(() => {})
    expect(children).toHaveLength(2)
    const { heard } = await ask(client)
    expect(heard.map(request => request.command)).toEqual(['model_style_sync', 'call'])
    expect(heard[0]?.payload).toMatchObject({ snapshot: { revision: 4, groups: [{ stateKey: 'personal:hair' }] } })
    expect(heard[0]?.payload).not.toHaveProperty('forceApply')
  })

  test('without any, a one-shot leaves the child away until it is needed', async () => {
    const client = clientOf()
    await ask(client)
    await client.runExclusiveOneShot(() => {})
    expect(children).toHaveLength(1)
    expect(await ask(client)).toMatchObject({ success: true })
  })

  test('an unknown layer is refused', async () => {
    expect(await clientOf().syncModelStyleLayer(' Overlay ', { groups })).toEqual({
      success: false,
      code: 'MODEL_STYLE_LAYER_INVALID',
      error: 'Unsupported model-style layer: overlay',
    })
  })
})
