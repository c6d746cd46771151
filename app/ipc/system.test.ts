/*
 * Tests the system requests from the outside: each goes in as JSON through the bridge, as if the
 * page had sent it. A scripted backend program gives the answers and records how it was started,
 * so a test can check both the reply and the commands behind it. Settings, registry values and
 * shortcuts live in the script's folder, and the shared `state` object is changed directly where a
 * test needs it.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { BackendScript } from '../../e2e/script.ts'

const script = new BackendScript()
let shared: typeof import('../lib/shared.ts')
let host: typeof import('../bridge/host.ts')

beforeAll(async () => {
  // The variables are set before the imports below, so that modules which read them while loading
  // get the test's folders and backend.
  vi.stubEnv('LAUNCHER_BACKEND', script.program)
  vi.stubEnv('SCRIPT_FOLDER', script.folder)
  vi.stubEnv('LAUNCHER_USER_DATA', `${script.folder}/user`)
  vi.stubEnv('APPDATA', `${script.folder}/data`)
  shared = await import('../lib/shared.ts')
  host = await import('../bridge/host.ts')
  ;(await import('./system.ts')).register()
})

// Stored settings and recorded starts would otherwise leak into the next test. The letter in
// memory needs its own reset, since `state` outlives the deleted files.
beforeEach(() => {
  rmSync(`${script.folder}/user`, { recursive: true, force: true })
  rmSync(`${script.folder}/starts.jsonl`, { force: true })
  shared.state.launcherSettings.virtualDrive = 'O'
})

afterAll(() => script.remove())

/**
 * JSON has no `undefined`, so a missing argument inside the list arrives as `null`.
 */
async function ask(name: string, ...args: unknown[]): Promise<unknown> {
  return JSON.parse(await host.answerRequest(JSON.stringify({ id: 1, name, args }))).answer
}

/**
 * Reads the saved settings through the synchronous bridge, and so shows what was stored rather
 * than what `state` holds.
 */
function stored(): unknown {
  const text = JSON.stringify({ id: 0, name: 'readSharedStateSync', args: ['vessarine_config'] })
  return JSON.parse(host.answerSynchronously(text)).answer
}

test.each([
  ['two letters', 'OO', {}, 'INVALID_VIRTUAL_DRIVE'],
  ['nothing', undefined, {}, 'INVALID_VIRTUAL_DRIVE'],
  ['an active runtime', 'x', { success: true, active: true }, 'VIRTUAL_DRIVE_RUNTIME_ACTIVE'],
  ['no status', 'x', { success: false, error: 'busy' }, 'VIRTUAL_DRIVE_STATUS_UNAVAILABLE'],
])('a new drive letter is refused because of %s', async (_, letter, status, code) => {
  script.answer({ 'runtime-mount-status': { lines: [status] } })
  expect(await ask('setVirtualDrive', letter)).toMatchObject({ success: false, code })
  // A refusal must change neither the letter in memory nor the stored settings.
  expect(shared.state.launcherSettings.virtualDrive).toBe('O')
  expect(stored()).toBeNull()
})

test('a new drive letter reaches settings, registry and main process, and keeps the other settings', async () => {
  script.answer({ 'runtime-mount-status': { lines: [{ success: true, active: false }] } })
  const write = { id: 0, name: 'writeSharedStateSync', args: ['vessarine_config', { language: 'ja-JP' }] }
  host.answerSynchronously(JSON.stringify(write))
  expect(await ask('setVirtualDrive', 'x:')).toEqual({ success: true, mount: 'X' })
  // `language` was written before the change and must survive it, because the new letter is merged
  // into the stored settings.
  expect(stored()).toEqual({ language: 'ja-JP', virtualDrive: 'X' })
  expect(await ask('getVirtualDrive')).toEqual({ success: true, mount: 'X', registrySynced: true })
  expect(await ask('setVirtualDrive', 'X')).toMatchObject({ unchanged: true })
  // One status query is enough for both changes: the second asks for the letter already in use and
  // returns before any query.
  expect(script.commands).toEqual(['runtime-mount-status'])
})

test('a runtime that Windows has brought up gives way to a new drive letter while VTube Studio is closed', async () => {
  const waiting = { success: true, active: true, waits_for_vts: true }
  // The stop fails here, so the runtime still counts as active although it only waits.
  script.answer({ 'runtime-mount-status': { lines: [waiting] }, stop: { lines: [{ success: false }] } })
  expect(await ask('setVirtualDrive', 'X')).toMatchObject({ code: 'VIRTUAL_DRIVE_RUNTIME_ACTIVE' })
  // This answer passes as a verified stop: the cache is committed and the file system unmounted.
  const stopped = { success: true, runtimeWasActive: true, cacheCommitted: true, vfsUnmounted: true }
  script.answer({ 'runtime-mount-status': { lines: [waiting] }, stop: { lines: [stopped] } })
  expect(await ask('setVirtualDrive', 'X')).toEqual({ success: true, mount: 'X' })
})

test('the drive letter stays while a launch is under way that has read it already', async () => {
  script.answer({ 'runtime-mount-status': { lines: [{ success: true, active: false }] } })
  const { runtimeWatchdog } = await import('../lib/runtime-watchdog.ts')
  const launch = Promise.withResolvers<{ success: boolean }>()
  // The change must begin first. It is still waiting for the runtime status when the launch
  // starts, and that overlap is what the test needs.
  const change = ask('setVirtualDrive', 'X')
  const launched = runtimeWatchdog.withRuntimeWatchdog('/VTS', false, {}, () => launch.promise)
  // The status said inactive, so this refusal comes from the launch alone. `mount` names the old
  // letter, which the launch has read.
  expect(await change).toMatchObject({ code: 'VIRTUAL_DRIVE_RUNTIME_ACTIVE', mount: 'O' })
  launch.resolve({ success: false })
  await launched
  expect(await ask('setVirtualDrive', 'X')).toEqual({ success: true, mount: 'X' })
})

test('the model starts with Windows as the settings say, but not without a VTube Studio folder', async () => {
  Object.assign(shared.state, { currentVtsRoot: null })
  expect(await ask('setRuntimeAutostart', { enabled: true })).toMatchObject({
    success: false,
    error: 'Please select the VTube Studio folder first.',
  })
  // The missing folder is noticed before the backend is started at all.
  expect(script.commands).toEqual([])
  const payload = {
    enabled: true,
    vtsPath: ' /VTS ',
    global_edition: true,
    plainTextureFiles: false,
    edition: 'global',
    updateToken: ' TOKEN ',
  }
  expect(await ask('setRuntimeAutostart', payload)).toMatchObject({ success: true, enabled: true, error: '' })
  const [start] = script.starts
  // The token comes last and without its blanks, and the shared arguments come first. `O` is the
  // letter that `beforeEach` has set.
  expect(start?.items.slice(-2)).toEqual(['--update_token', 'TOKEN'])
  expect(start?.items.slice(0, 6)).toEqual([
    '--vts',
    '/VTS',
    '--global_edition',
    '--disable_plain_textures',
    '--mount',
    'O',
  ])
  // The backend fails without an answer line, so its error output has to reach the user as the
  // reason.
  script.answer({ 'runtime-unregister-autostart': { lines: [], errors: 'denied', exitCode: 1 } })
  expect(await ask('setRuntimeAutostart', { enabled: false })).toMatchObject({ success: false, error: 'denied' })
})

test('Light Mode stays off that the user has switched off in Windows, until they turn it on in the launcher', async () => {
  const { writeRegistryText } = await import('../../platform/registry.ts')
  const key = String.raw`SOFTWARE\Microsoft\Windows\CurrentVersion\Explorer\StartupApproved\StartupFolder`
  const entry = `${script.folder}/data/Microsoft/Windows/Start Menu/Programs/Startup/QuorelModelRuntime.lnk`
  mkdirSync(path.dirname(entry), { recursive: true })
  // The shortcut only has to exist; its content stays empty.
  writeFileSync(entry, '')
  const renewal = { enabled: true, isRenewal: true, vtsPath: '/VTS' }
  // With this value under `StartupApproved`, the entry counts as switched on, so a renewal goes
  // through.
  writeRegistryText(key, 'QuorelModelRuntime.lnk', '020000000000000000000000')
  expect(await ask('setRuntimeAutostart', renewal)).toMatchObject({ success: true, enabled: true })
  expect(await ask('getRuntimeAutostart')).toMatchObject({ enabled: true })
  // Forgetting the earlier starts lets the check for no commands below speak about the second
  // renewal only.
  rmSync(`${script.folder}/starts.jsonl`)

  // With this value the entry counts as switched off, though the shortcut is still there.
  writeRegistryText(key, 'QuorelModelRuntime.lnk', '0300000060c2a4b1d2e6da01')
  expect(await ask('getRuntimeAutostart')).toMatchObject({ enabled: false })
  // A refused renewal is no error: it succeeds and reports that autostart is off.
  expect(await ask('setRuntimeAutostart', renewal)).toMatchObject({ success: true, enabled: false })
  expect(script.commands).toEqual([])
  // Without `isRenewal` the request is the user's own wish, and it lifts the block in Windows.
  expect(await ask('setRuntimeAutostart', { ...renewal, isRenewal: false })).toMatchObject({ enabled: true })
  expect(await ask('getRuntimeAutostart')).toMatchObject({ enabled: true })
})

test.each([
  ['ftp://host/file', 'Unsupported external URL: ftp:'],
  ['file:///etc/passwd', 'Unsupported external URL: file:'],
  ['no address', 'Invalid URL'],
])('the address %s is not opened', async (address, error) => {
  expect(await ask('openExternal', address)).toEqual({ success: false, error })
})

test('an allowed address reaches the system in its normal form', async () => {
  const opened: string[] = []
  shared.state.shell = { openExternal: async (address: string) => opened.push(address) } as never
  expect(await ask('openExternal', ' HTTPS://Example.com/a b ')).toEqual({ success: true })
  // Parsing the address drops the outer blanks, lowers the case of scheme and host, and encodes
  // the inner blank as `%20`.
  expect(opened).toEqual(['https://example.com/a%20b'])
})

test('the error for a link that no program can open leaves out the address, which may be a payment link', async () => {
  const openExternal = async (address: string) => Promise.reject(new Error(`No program could open ${address}`))
  shared.state.shell = { openExternal } as never
  const answer = await ask('openExternal', 'https://pay.example/SECRET')
  expect(answer).toMatchObject({ success: false, error: '没有可以打开此链接的程序' })
  // The whole answer is searched, since the address could also slip out through a field other than
  // `error`.
  expect(JSON.stringify(answer)).not.toContain('pay.example')
})
