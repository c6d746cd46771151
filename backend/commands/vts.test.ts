/*
 * Tests the commands that check, find and start VTube Studio, against a simulated one that can be
 * started, closed, killed and configured. One simulator serves all tests and is closed after each,
 * so every test begins with it not running. What configure sets outlasts a test, which is why
 * several tests put their settings back at the end.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { writeRegistryText } from '../../platform/registry.ts'
import { librariesIn } from '../../platform/vts-search.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import type { Command, Progress } from '../command.ts'
import { argumentsIn } from '../command-line.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { checkVts, detect, ensureVtsReady } from './vts.ts'

let vts: SimulatedVts
let removeData: () => void

beforeAll(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts({ running: false })
})
afterEach(() => vts.quit())
afterAll(async () => {
  await vts.stop()
  removeData()
})

/**
 * Never emptied, so it holds the steps of earlier tests too.
 */
const progress: Progress[] = []
const run = (command: Command, ...items: string[]) =>
  command({ args: argumentsIn(items), progress: step => progress.push(step), log: () => {} })

test('VTube Studio is found where it was chosen and counts as running only in its own folder', async () => {
  mkdirSync(path.join(process.env.APPDATA ?? '', 'TavrinVessarine'), { recursive: true })
  writeRegistryText('SOFTWARE\\Tavrin\\VTubeStudio', 'Path', vts.folder)
  expect(await run(checkVts, '--vts', vts.folder)).toEqual({ success: true, vts_running: false })
  await vts.start()
  const running = { success: true, vts_running: true, vts_started_at: expect.any(Number) }
  expect(await run(checkVts, '--vts', vts.folder)).toEqual(running)
  // The parent folder contains the running program, yet that must not count: only the program's
  // own folder does.
  expect(await run(checkVts, '--vts', path.dirname(vts.folder))).toEqual({
    success: true,
    vts_running: false,
    vts_found: false,
  })
  // Without --vts the running copy is still noticed, but the answer has no start time; toEqual
  // would fail on an extra member.
  expect(await run(checkVts)).toEqual({ success: true, vts_running: true })
  expect(await run(detect)).toMatchObject({ success: true, method: 'running_process' })
})

test('a disk that is not connected is not taken for a missing VTube Studio', async () => {
  const disk = path.join(path.dirname(vts.folder), 'disconnected disk')
  // A link whose target doesn't exist stands for the disconnected disk: the path has an entry, but
  // nothing behind it can be reached.
  symlinkSync(path.join(path.dirname(vts.folder), 'nowhere'), disk)
  const folder = path.join(disk, 'VTube Studio')
  expect(await run(checkVts, '--vts', folder)).toEqual({ success: true, vts_running: false, vts_disk_away: true })
  expect(await run(ensureVtsReady, '--vts', folder)).toMatchObject({ success: false, code: 'VTS_FOLDER_MISSING' })
})

test('two commands that need VTube Studio start it once and wait for it, and leave a running one alone', async () => {
  // The slow start keeps VTube Studio unready long enough for the second command to arrive while
  // the first is still waiting.
  await vts.configure({ startTime: 600, silentAfterStart: 300 })
  const before = vts.runs().starts.length
  const both = [run(ensureVtsReady, '--vts', vts.folder), run(ensureVtsReady, '--vts', vts.folder)]
  expect(await Promise.all(both)).toEqual([{ success: true }, { success: true }])
  // toMatchObject also compares the length of an array, so a second start would fail here.
  expect(vts.runs().starts.slice(before)).toMatchObject([{ arguments: ['-nosteam'] }])
  expect(progress.map(({ message }) => message)).toContain('正在启动 VTube Studio...')
  const starts = vts.runs().starts.length
  expect(await run(ensureVtsReady, '--vts', vts.folder)).toEqual({ success: true })
  expect(vts.runs().starts).toHaveLength(starts)
  await vts.configure({ startTime: 0, silentAfterStart: 0 })
})

test('only a copy in a Steam library is started through Steam', async () => {
  const library = mkdtempSync(path.join(os.tmpdir(), 'steam-library-'))
  const folder = path.join(library, 'steamapps', 'common', 'VTube Studio')
  const steamCopy = await startSimulatedVts({ folder, running: false })
  // Both copies get --use_steam, so only the folder can make the difference: the one under
  // steamapps/common starts without -nosteam.
  for (const copy of [steamCopy, vts]) {
    expect(await run(ensureVtsReady, '--vts', copy.folder, '--use_steam')).toEqual({ success: true })
    expect(copy.runs().starts.at(-1)?.arguments).toEqual(copy === steamCopy ? [] : ['-nosteam'])
  }
  await steamCopy.stop()
  rmSync(library, { recursive: true })
})

test('the plugin API is switched on before the start', async () => {
  // The API can only be switched off in a running VTube Studio, so it is started, changed and
  // closed again before the command finds it closed with the API off.
  await vts.start()
  await vts.user.switchApi(false)
  await vts.quit()
  expect(await run(ensureVtsReady, '--vts', vts.folder)).toEqual({ success: true })
})

test('a running VTube Studio with the API off is closed, set right and started again', async () => {
  await vts.start()
  await vts.user.switchApi(false)
  expect(await run(ensureVtsReady, '--vts', vts.folder)).toEqual({ success: true })
  expect(progress.at(-1)?.message).toBe('正在启动 VTube Studio...')
})

test.each([
  ['is held by another program', (file: string) => mkdirSync(file, { recursive: true })],
  ['lies on a disk that is away', (file: string) => symlinkSync('/no such disk', path.dirname(file))],
])('a running VTube Studio whose configuration %s is heard of and not restarted', async (_, hide) => {
  // The port depends on the process, so that test processes side by side seldom share one. It lies
  // between 20000 and 31999: process 31234 gets 20000 + 7234 = 27234.
  const broadcastPort = 20_000 + (process.pid % 12_000)
  process.env.VTS_BROADCAST_PORT = String(broadcastPort)
  await vts.configure({ broadcastPort })
  await vts.start()
  const { starts } = vts.runs()
  const { config } = vts.folders
  // The real folder must be moved before hide puts a directory or a dead link in its place, and
  // the replacement must be removed before the folder can move back.
  renameSync(config, `${config} away`)
  hide(path.join(config, 'vts_config.json'))
  // Pretend that VTube Studio started a minute ago
  const now = Date.now.bind(Date)
  // now was bound to the real clock before the spy; calling Date.now in here would call the mock
  // itself without end.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + 60_000)
  expect(await run(ensureVtsReady, '--vts', vts.folder)).toEqual({ success: true })
  clock.mockRestore()
  expect(vts.runs().starts).toEqual(starts)
  rmSync(config, { recursive: true })
  renameSync(`${config} away`, config)
})

test('a VTube Studio that closes again is not waited for', async () => {
  await vts.configure({ startTime: 60_000 })
  const waiting = run(ensureVtsReady, '--vts', vts.folder)
  await vts.untilRunning()
  await vts.kill()
  const start = Date.now()
  const before = performance.now()
  // Date.now runs ten times as fast from here, so 2 real seconds look like 20. performance.now
  // isn't mocked and gives the real time.
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => start + 10 * Math.round(performance.now() - before))
  expect(await waiting).toMatchObject({ success: false, code: 'VTS_API_NOT_READY' })
  // Read while the fast clock still runs: less than 60,000 here means less than 6 real seconds.
  expect(Date.now() - start).toBeLessThan(60_000)
  clock.mockRestore()
  await vts.configure({ startTime: 0 })
})

test('a VTube Studio that is closed as soon as it asks for a permission ends the wait', async () => {
  // Fresh application data holds no permission from earlier tests, so VTube Studio has to ask.
  const removeOwn = useOwnApplicationData()
  await vts.configure({ permission: 'leave open' })
  const waiting = run(ensureVtsReady, '--vts', vts.folder, '--use_steam')
  // Polls every 5 ms until the question is open, so that the kill hits the wait for the user's
  // answer and not the start.
  await vi.waitFor(async () => expect((await vts.state()).openQuestion).toBeTruthy(), { timeout: 15_000, interval: 5 })
  await vts.kill()
  const killed = Date.now()
  expect(await waiting).toMatchObject({ success: false, code: 'VTS_API_NOT_READY' })
  expect(Date.now() - killed).toBeLessThan(5000)
  await vts.configure({ permission: 'allow' })
  removeOwn()
})

test('a refusal by the user ends the wait, and the next start asks again', async () => {
  const removeOwn = useOwnApplicationData()
  await vts.configure({ permission: 'refuse' })
  expect(await run(ensureVtsReady, '--vts', vts.folder)).toMatchObject({
    success: false,
    code: 'VTS_PERMISSION_REFUSED',
  })
  await vts.configure({ permission: 'allow' })
  // VTube Studio still runs after the refusal. Success here shows that the refusal wasn't kept as
  // a lasting answer.
  expect(await run(ensureVtsReady, '--vts', vts.folder)).toEqual({ success: true })
  removeOwn()
  expect(await run(ensureVtsReady, '--vts', path.dirname(vts.folder))).toMatchObject({ success: false })
})

test("Steam's list of libraries is read with its doubled backslashes", () => {
  // After JavaScript has read the literal, the text holds two backslashes at each place, as Steam
  // writes them, and librariesIn must return one. The label entry must not be taken for a library.
  const list = '"libraryfolders"\n{\n\t"0"\n\t{\n\t\t"path"\t\t"D:\\\\Games\\\\Steam"\n\t\t"label"\t\t""\n\t}\n}'
  expect(librariesIn(list)).toEqual(['D:\\Games\\Steam'])
})
