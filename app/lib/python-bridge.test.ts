import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import { BackendScript } from '../../e2e/script.ts'

const script = new BackendScript()
let bridge: typeof import('./python-bridge.ts')
let shared: typeof import('./shared.ts')
const events: { event: string; data: unknown }[] = []

beforeAll(async () => {
  vi.stubEnv('LAUNCHER_BACKEND', script.program)
  vi.stubEnv('SCRIPT_FOLDER', script.folder)
  bridge = await import('./python-bridge.ts')
  shared = await import('./shared.ts')
  const post = (text: string) => events.push(JSON.parse(text))
  shared.state.mainWindow = { destroyed: false, post } as unknown as typeof shared.state.mainWindow
})

beforeEach(() => {
  events.length = 0
})

afterAll(() => script.remove())

const progress = (percent: number) => ({ type: 'progress', message: '解密DAT文件...', percent })

test('arguments reach the command line in order and form', async () => {
  const { backendCommandLine } = await import('./backend-process.ts')
  const { items } = backendCommandLine('prepare-encrypted-runtime', {
    vts: 'D:\\VTube Studio',
    use_steam: true,
    disable_plain_textures: false,
    use_slow_mode: null,
    watchdog_poll_seconds: 2.0,
    name: '',
  })
  expect(items.slice(1)).toEqual([
    'prepare-encrypted-runtime',
    '--vts',
    'D:\\VTube Studio',
    '--use_steam',
    '--disable_plain_textures',
    'false',
    '--watchdog_poll_seconds',
    '2',
    '--name',
    '',
  ])
})

test('progress reaches the page in order, and the last other line is the result', async () => {
  const result = { success: true, vts_root: '/直播' }
  script.answer({ detect: { lines: [progress(10), progress(50), result, progress(100)] } })
  expect(await bridge.callPython('detect')).toEqual(result)
  expect(events).toEqual([10, 50, 100].map(percent => ({ event: 'progress', data: progress(percent) })))
})

const envelope = { success: true, code: 'OK', message: 'ok' }
const inner = { success: false, code: 'X', message: 'inner reason', data: null }

test.each([
  ['only progress', { lines: [progress(1)] }, { success: false, error: '未找到结果' }],
  ['nothing at all', { lines: [] }, { success: false, error: '未找到结果' }],
  [
    'a result beside exit code 1',
    { lines: [{ success: false, code: 'C' }], exitCode: 1 },
    { success: false, code: 'C' },
  ],
  ['one value over several lines', { lines: ['{', '"success":', 'true', '}'] }, { success: true }],
  [
    'a failure inside a successful envelope',
    { lines: [{ ...envelope, data: inner }] },
    { ...envelope, success: false, error: 'inner reason', data: null },
  ],
])('the launcher understands a backend that prints %s', async (_, answer, expected) => {
  script.answer({ detect: answer })
  expect(await bridge.callPython('detect')).toEqual(expected)
})

test('a command that ends without a result fails with the text of its error stream', async () => {
  script.answer({ detect: { lines: [], errors: 'no such drive', exitCode: 1 } })
  await expect(bridge.callPython('detect')).rejects.toThrow('no such drive')
  expect(events).toEqual([{ event: 'backend-log', data: 'no such drive' }])
  expect(await bridge.invokePythonSafe('detect')).toEqual({ success: false, error: 'no such drive' })
})

test('a command that hangs is ended when its time is up', async () => {
  script.answer({ 'check-vts': { hangs: true } })
  const call = bridge.callPython('check-vts', {}, { timeoutMs: 1000 })
  await expect(call).rejects.toMatchObject({ code: 'BACKEND_TIMEOUT', message: '后端操作超时: check-vts (1000ms)' })
  const { pid } = script.starts.findLast(start => start.command === 'check-vts') ?? { pid: 0 }
  expect(() => process.kill(pid, 0)).toThrow()
})

test.each(['launch', 'stop'] as const)(
  'a program that is missing fails the call and nothing else: %s',
  async command => {
    const { pythonBackend } = shared.CONFIG
    shared.CONFIG.pythonBackend = '/missing/backend'
    const call = bridge.callPython(command)
    shared.CONFIG.pythonBackend = pythonBackend
    await expect(call).rejects.toThrow('启动后端失败: spawn /missing/backend ENOENT')
  },
)

test('a stop that outlives the launcher still gives its progress and result', async () => {
  script.answer({ stop: { lines: [progress(5), { success: true, cacheCommitted: true }] } })
  const result = await bridge.callPython('stop')
  expect(result).toEqual({ success: true, cacheCommitted: true })
  expect(events).toHaveLength(1)
})

test('the launcher ends after an export that is under way, and waits for no download', async () => {
  script.answer({ 'cp-export-share': { delayMs: 500, lines: [{ success: true }] }, 'shop-download': { hangs: true } })
  const { finishTasks } = await import('./quit-tasks.ts')
  const { endAttachedBackends } = await import('./backend-process.ts')
  let end = ''
  const exporting = bridge.callPython('cp-export-share').then(() => {
    end = 'exported'
  })
  const downloading = bridge.invokePythonSafe('shop-download')
  await finishTasks()
  expect(end).toBe('exported')
  await endAttachedBackends()
  await Promise.all([exporting, downloading])
})

describe('logs', () => {
  test('no secret reaches the debug log', async () => {
    const written: unknown[] = []
    const write = (...entry: unknown[]) => written.push(...entry)
    shared.state.logger = { info: write, warn: write, error: write } as unknown as typeof shared.state.logger
    const answer = { success: true, redirect_url: 'https://site/login?ticket=SECRET', session_token: 'SECRET' }
    script.answer({ 'account-login': { lines: [answer], errors: 'GET /x?ticket=SECRET&page=1' } })
    const opts = bridge.withOptsJson({ mail: 'SECRET', password: 'SECRET', nested: [{ code: 'SECRET' }] })
    expect(await bridge.callPython('account-login', { ...opts, update_token: 'SECRET' })).toEqual(answer)
    shared.state.logger = null
    const log = written.join('\n')
    expect(log).toContain('page=1')
    expect(log).not.toContain('SECRET')
  })
})
