/*
 * Tests the whole path of an update: download from a list of sources, check of the installer, stop
 * of the runtime and start of the installer. A local server hands out real signed and unsigned
 * files, made once in `beforeAll` because signing is slow. The Python bridge and the disk space
 * are mocked, and tests set their answers through the hoisted objects `stop`, `status` and `disk`.
 * What would start or open lands in the list `opened` instead.
 */
import { execFile } from 'node:child_process'
import { appendFile, copyFile, mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { signerOf } from '../../platform/authenticode.ts'
import type { MessageBox, Shell } from '../../platform/shell/types.ts'
import type { UpdateDownloadResult } from '../bridge/update.ts'
import { makeAuthority } from '../scripts/release/fixtures/certificates.ts'
import { makeStandIn } from '../scripts/release/fixtures/stand-in.ts'
import { signFile } from '../scripts/release/signatures.ts'
import { installDebianPackages } from '../scripts/setup.mjs'

/**
 * `vi.mock` is moved above ordinary constants, so the objects its factories use have to be hoisted
 * too.
 */
const stop = vi.hoisted(() => ({ answer: {} as unknown, args: {} as { skip_vts?: true } }))
const status = vi.hoisted(() => ({ answer: {} as unknown }))
vi.mock('../lib/python-bridge.ts', () => ({
  async callPython(_command: string, args: object) {
    // Keeps the arguments of the latest call, which lets a test see whether VTube Studio was to be
    // left open.
    stop.args = args
    return stop.answer
  },
  invokePythonSafe: async () => status.answer,
}))
const disk = vi.hoisted(() => ({ free: [] as number[] }))
// Each look at the disk takes the next number from the list. Once the list is empty there is
// plenty of room, 2 ** 40 bytes.
vi.mock('../../platform/disk-space.ts', () => ({ availableBytes: async () => disk.free.shift() ?? 2 ** 40 }))
const { answerRequest } = await import('../bridge/host.ts')
const { state } = await import('../lib/shared.ts')
const { register } = await import('./update.ts')

const home = await mkdtemp(path.join(os.tmpdir(), 'launcher-update-'))
const served = (name: string) => path.join(home, name)
/**
 * The one place where a downloaded installer may lie. It depends on `TMPDIR`, which `beforeAll`
 * points to this folder.
 */
const installer = path.join(home, 'temp', 'vessarine-update', 'update-setup.exe')
const opened: string[] = []
const server = createServer(async ({ url = '' }, response) => {
  // Sends 65 MiB without a length and never ends the response, so this download can't finish by
  // itself.
  if (url === '/endless.exe') return void response.write(Buffer.alloc(65 * 1024 ** 2))
  const content = await readFile(served(url.slice(1))).catch(() => null)
  response.writeHead(content ? 200 : 404).end(content)
})

beforeAll(async () => {
  installDebianPackages(['nsis', 'osslsigncode'])
  const authority = await makeAuthority(home)
  await Promise.all([
    makeStandIn(served('unsigned.exe'), '2.6.0.0'),
    makeStandIn(served('earlier.exe'), '2.5.0.0'),
    makeStandIn(served('other-edition.exe'), '2.6.0.0', '启动器'),
  ])
  for (const name of ['unsigned', 'earlier', 'other-edition']) {
    // The padding comes before copying and signing. Added later, it would change files that are
    // already signed.
    await appendFile(served(`${name}.exe`), Buffer.alloc(256 * 1024))
  }
  // Each name gets a certificate of its own from the same authority, so `theirs.exe` differs from
  // `ours.exe` by its signer.
  for (const name of ['ours', 'theirs', 'posing']) {
    await copyFile(served('unsigned.exe'), served(`${name}.exe`))
    const signing = await authority.issue(name)
    if (name === 'posing') await poseAsOurs(signing)
    await signFile(served(`${name}.exe`), 'Launcher', signing)
    if (name !== 'ours') continue
    // Our own signature on these two means that only their version or edition can be the reason to
    // refuse them.
    for (const sibling of ['earlier.exe', 'other-edition.exe']) await signFile(served(sibling), 'Launcher', signing)
  }
  process.execPath = served('unsigned.exe')
  const changed = await readFile(served('ours.exe'))
  // Flips one bit after signing, so the signature is still there but no longer fits the content.
  changed[5000] = (changed[5000] ?? 0) ^ 1
  await writeFile(served('changed.exe'), changed)
  // A web page under the name of a program, as a server might send in place of the file.
  await writeFile(served('page.exe'), '<html>'.padEnd(300_000, ' '))
  // The expected signer is read from `ours.exe`, so this has to come after the signing.
  vi.stubEnv('QUOREL_UPDATE_SIGNER', (await signerOf(served('ours.exe'))) ?? '')
  vi.stubEnv('APPDATA', served('data'))
  vi.stubEnv('TMPDIR', served('temp'))
  await mkdir(served('temp'))
  // Port 0 lets the system pick a free port, which `address` reads back later.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  state.logger = { info() {}, warn() {}, error() {} } as never
  Object.assign(state, { currentVtsRoot: '/VTube Studio' })
  state.shell = {
    openPath: async (file: string) => opened.push(file),
    openExternal: async (address: string) => opened.push(address),
  } as never
  register()
}, 300_000)

/** Adds a forged certificate beside the trusted one: it has our name, and the same number and key. */
async function poseAsOurs({ certificate, key }: { readonly certificate: string; readonly key: string }): Promise<void> {
  const openssl = async (...items: readonly string[]) => (await promisify(execFile)('openssl', items)).stdout
  // `openssl` prints `serial=1A`, while `-set_serial` needs `0x1A` for a hexadecimal number.
  const number = (await openssl('x509', '-in', certificate, '-noout', '-serial')).trim().replace('serial=', '0x')
  const forged = ['req', '-x509', '-key', key, '-subj', '/O=ours/CN=ours', '-set_serial', number]
  await appendFile(certificate, await openssl(...forged))
}

/**
 * Runs while the module loads, before `beforeAll` replaces the path.
 */
const { execPath } = process
afterAll(async () => {
  process.execPath = execPath
  server.close()
  vi.unstubAllEnvs()
  await rm(home, { recursive: true })
})

// `status.answer` is not reset here and keeps what an earlier test has set.
beforeEach(() => {
  opened.length = 0
  state.isUpdating = false
  stop.answer = { success: true, runtimeWasActive: false }
})

const address = (name: string) => `http://127.0.0.1:${(server.address() as AddressInfo).port}/${name}`
const isThere = () =>
  stat(installer).then(
    () => true,
    () => false,
  )

async function ask(name: string, ...args: readonly unknown[]): Promise<UpdateDownloadResult> {
  return JSON.parse(await answerRequest(JSON.stringify({ id: 1, name, args }))).answer
}

test('an update comes from the second source when the first fails, and its installer starts', async () => {
  // The first address answers 404, so success proves that the second source was used.
  const result = await ask('downloadUpdate', [address('missing.exe'), address('ours.exe')], 'https://releases.example/')
  expect(result).toMatchObject({ success: true })
  expect(opened).toEqual([installer])
  expect(state.isUpdating).toBe(true)
})

test.each(['earlier.exe', 'other-edition.exe'])(
  '%s, our own installer of another version or edition, gives way to the next source',
  async name => {
    const page = 'https://releases.example/'
    const sources = [address(name), address('ours.exe')]
    expect(await ask('downloadUpdate', sources, page, true, '2.6')).toMatchObject({ success: true })
    expect(opened).toEqual([installer])
    const alone = await ask('downloadUpdate', sources.slice(0, 1), page, true, '2.6')
    expect(alone).toMatchObject({
      openedReleasePage: true,
      error: expect.stringMatching(/^下载到的是 .*不是所需的版本/),
    })
    // The installer is still in the list from the first request; only the page is new.
    expect(opened).toEqual([installer, page])
  },
)

// Each file fails in its own way: no signature, another signer, a forged certificate, changed
// content, no program at all, or no file.
test.each(['unsigned.exe', 'theirs.exe', 'posing.exe', 'changed.exe', 'page.exe', 'missing.exe'])(
  '%s never starts as an update, and the page for a download by hand opens',
  async name => {
    const result = await ask('downloadUpdate', address(name), 'https://releases.example/')
    expect(result).toMatchObject({ success: false, openedReleasePage: true })
    expect(opened).toEqual(['https://releases.example/'])
    // Besides the file, the flag has to be cleared too, or the launcher would go on as if an
    // update were running.
    expect([await isThere(), state.isUpdating]).toEqual([false, false])
  },
)

test('an installer that Windows cannot start is deleted, and the user reads that it did not start', async () => {
  const refuse = async () => Promise.reject(new Error('Windows cannot open it (code 5)'))
  vi.spyOn(state.shell as Shell, 'openPath').mockImplementation(refuse)
  onTestFinished(() => void vi.restoreAllMocks())
  const result = await ask('downloadUpdate', address('ours.exe'), 'https://releases.example/')
  expect(result).toMatchObject({
    openedReleasePage: true,
    error: expect.stringMatching(/^安装程序未能启动.*已打开发布页面/),
  })
  // The installer had passed its checks, yet it must not stay behind after a failed start.
  expect([await isThere(), state.isUpdating]).toEqual([false, false])
})

test.each([
  ['closed for a runtime, which may hold changes', { success: true, launcher_runtime_evidence: true }, undefined],
  ['closed when nobody knows', { success: false, error: 'timeout' }, undefined],
  ['left open without a runtime', { success: true, launcher_runtime_evidence: false }, true],
])('before an update, VTube Studio is %s', async (_case, answer, skip_vts) => {
  status.answer = answer
  expect(await ask('downloadUpdate', address('ours.exe'), '')).toMatchObject({ success: true })
  // `undefined` means that the switch is absent, and then VTube Studio is closed as well. It is
  // left open only when the status surely rules out a runtime.
  expect(stop.args.skip_vts).toBe(skip_vts)
})

test('no installer starts while the runtime may hold unsaved changes', async () => {
  // The runtime was active and its cache was not committed, so going on could lose changes. The
  // reason from the stop reaches the page.
  stop.answer = { success: true, runtimeWasActive: true, cacheCommitted: false, vfsUnmounted: true, error: 'not saved' }
  expect(await ask('downloadUpdate', address('ours.exe'), '')).toEqual({ success: false, error: 'not saved' })
  expect([opened, await isThere(), state.isUpdating]).toEqual([[], false, false])
})

test('an update that would bring back older model settings waits for the user', async () => {
  const fallbackCache = { state: 'verified', newestSavedAt: '2025-05-14T20:42:00Z' }
  // The runtime was recovered from a fallback cache, so the user decides whether its state is good
  // enough.
  stop.answer = { success: true, runtimeRecovered: true, vfsUnmounted: true, fallbackCache }
  const result = await ask('downloadUpdate', address('ours.exe'), '')
  expect(result).toMatchObject({ requiresRuntimeDecision: true, installerPath: installer, fallbackCache })
  expect(opened).toEqual([])
  // This file has a good signature, but the path is not the one the download uses. The page can't
  // choose which program starts.
  const elsewhere = await ask('continueUpdateAfterRuntimeBackup', { installerPath: served('ours.exe') })
  expect(elsewhere).toMatchObject({ success: false, error: 'Invalid update installer path' })
  // The first answer goes back as the payload, since it carries the `installerPath` to continue
  // with.
  expect(await ask('continueUpdateAfterRuntimeBackup', result)).toMatchObject({ success: true })
  expect(opened).toEqual([installer])
})

test('a slow download moves on to the next source when the user says so', async () => {
  const titles: string[] = []
  // `push` returns the new length, so the first message is answered with 1, the button that moves
  // on to the next source.
  const showMessage = async ({ title }: MessageBox) => titles.push(title)
  Object.assign(state.shell ?? {}, { dialogs: { showMessage } })
  // The real function is kept before the spy replaces it; calling `Date.now` inside the spy would
  // never end.
  const now = Date.now
  let looks = 0
  // Each look at the clock adds another 31 seconds: 0, then 31, then 62. The download seems slow
  // without any waiting.
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 31_000 * looks++)
  onTestFinished(() => void vi.restoreAllMocks())
  // Both addresses lead to the same file, but as texts they differ and so make two sources.
  const sources = [address('ours.exe'), address('./ours.exe')]
  expect(await ask('downloadUpdate', sources, '', true)).toMatchObject({ success: true })
  expect(titles).toEqual(['The download is slow'])
  expect(opened).toEqual([installer])
})

test.each([
  ['before the download', [0]],
  ['while an installer of unknown length arrives', [2 ** 40, 2 ** 40, 0]],
])('an update ends when the disk has no room %s, and no other source is tried', async (_when, free) => {
  disk.free = free
  const result = await ask('downloadUpdate', [address('endless.exe'), address('ours.exe')], 'https://releases.example/')
  // Another source would need the same room, so `ours.exe` is not tried, and no page opens either.
  expect(result).toMatchObject({ success: false, insufficientDiskSpace: true })
  expect([opened, await isThere(), state.isUpdating]).toEqual([[], false, false])
})

test('an update that the user stops leaves no file behind, and opens no page', async () => {
  const result = ask('downloadUpdate', [address('endless.exe'), address('ours.exe')], 'https://releases.example/')
  // Waits for the file to appear, so that the stop hits a download in progress and there is
  // something to delete.
  await vi.waitUntil(isThere, 15_000)
  await ask('stopUpdateDownload')
  expect(await result).toEqual({ success: false, cancelled: true })
  expect([opened, await isThere(), state.isUpdating]).toEqual([[], false, false])
})

test('two requests for an update at once lead to one download', async () => {
  const results = await Promise.all([1, 2].map(() => ask('downloadUpdate', address('ours.exe'), '')))
  expect(results.map(result => result.success)).toEqual([true, true])
  // Both requests succeed, but the installer starts once.
  expect(opened).toEqual([installer])
})
