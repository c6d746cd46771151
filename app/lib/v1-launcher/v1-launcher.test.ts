import { mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { delay } from '../../../shared/async/time-limit.ts'
import { finishTasks } from '../quit-tasks.ts'
import { state } from '../shared.ts'
import { replaceV1LauncherAtomically, validatePortableExecutable } from './program-file.ts'
import { assertDomesticV1DownloadUrl } from './release-asset.ts'
import { fetchV1Launcher, switchToV1Launcher } from './switch.ts'

async function newFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-v1-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  return folder
}

function program(change: (bytes: Buffer) => void = () => {}, size = 256): Buffer {
  const bytes = Buffer.alloc(size)
  bytes.write('MZ')
  bytes.writeUInt32LE(64, 60)
  bytes.write('PE\0\0', 64, 'latin1')
  change(bytes)
  return bytes
}

test.each([
  ['too few bytes', program(() => {}, 255), 'not a regular executable'],
  ['another beginning', program(bytes => bytes.write('PK')), 'DOS header'],
  ['an early header', program(bytes => bytes.writeUInt32LE(40, 60)), 'PE offset'],
  ['a header beyond the end', program(bytes => bytes.writeUInt32LE(253, 60)), 'PE offset'],
  ['no header', program(bytes => bytes.write('NE', 64)), 'PE signature'],
])('a V1 launcher with %s is refused', async (_case, bytes, reason) => {
  const file = path.join(await newFolder(), 'launcher.exe')
  await writeFile(file, bytes)
  await expect(validatePortableExecutable(file)).rejects.toThrow(reason)
})

test('a new V1 launcher replaces the old one, and leaves no other file', async () => {
  const folder = await newFolder()
  const [from, to] = [path.join(folder, 'new.tmp'), path.join(folder, 'launcher.exe')]
  await writeFile(to, 'old')
  await writeFile(from, program())
  await replaceV1LauncherAtomically(from, to)
  expect(await readdir(folder)).toEqual(['launcher.exe'])
  expect(await readFile(to)).toEqual(program())
})

test('a link in the place of the V1 launcher is not replaced', async () => {
  const folder = await newFolder()
  const [from, to] = [path.join(folder, 'new.tmp'), path.join(folder, 'launcher.exe')]
  await writeFile(from, program())
  await symlink('/somewhere', to)
  await expect(replaceV1LauncherAtomically(from, to)).rejects.toThrow('unsafe')
  expect((await readdir(folder)).toSorted()).toEqual(['launcher.exe', 'new.tmp'])
})

test.each([
  ['https://gitee.example/owner/v1/releases/download/v1.9 final/Kestrow.exe', 'allowed'],
  ['https://gitee.example/owner/v1/attach_files/12/download/Kestrow.exe?x=1', 'allowed'],
  ['https://files.example/attach_file/12/KESTROW.exe', 'allowed'],
  ['https://gitee.example/other/v1/releases/download/v1/Kestrow.exe', 'official'],
  ['https://gitee.example/owner/v1/releases/download/a/b/Kestrow.exe', 'official'],
  ['https://evil.example/owner/v1/releases/download/v1/Kestrow.exe', 'official'],
  ['http://gitee.example/owner/v1/releases/download/v1/Kestrow.exe', 'Unsafe'],
  ['https://me:secret@gitee.example/owner/v1/releases/download/v1/Kestrow.exe', 'Unsafe'],
  ['Kestrow.exe', 'Invalid'],
])('the address %s of a V1 launcher is judged as %s', (address, verdict) => {
  const v1Releases = {
    giteeWeb: 'https://gitee.example',
    giteeFiles: 'https://files.example',
    cnRepository: 'owner/v1',
  }
  vi.stubEnv('LAUNCHER_ADDRESSES', JSON.stringify({ v1Releases }))
  onTestFinished(() => void vi.unstubAllEnvs())
  if (verdict === 'allowed') expect(assertDomesticV1DownloadUrl(address).href).toBe(new URL(address).href)
  else expect(() => assertDomesticV1DownloadUrl(address)).toThrow(verdict)
})

/** Starts a local release service, and uses its address for the V1 releases. */
async function serveReleases(answer: RequestListener): Promise<string> {
  const server = createServer(answer)
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  vi.stubEnv('LAUNCHER_ADDRESSES', JSON.stringify({ v1Releases: { giteeApi: address, githubApi: address } }))
  onTestFinished(() => {
    server.close()
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
  })
  return address
}

test.each([
  ['hangs up', /请检查网络后重试/],
  ['has trouble', /未能安装：下载服务器目前没有提供可用的版本。请稍后重试/],
])('the user reads what to do when the release service %s', async (trouble, advice) => {
  await serveReleases((_request, response) => {
    if (trouble === 'hangs up') response.destroy()
    else response.writeHead(503).end()
  })
  const folder = await newFolder()
  expect(await switchToV1Launcher(folder, true)).toMatchObject({
    success: false,
    error: expect.stringMatching(advice),
    folderPath: folder,
  })
})

test.each([
  ['without a signature', program(), 'not signed by its maker'],
  ['that was cut off', program(() => {}, 255), 'is incomplete or damaged'],
  ['behind an open connection', 'http://files.example/launcher.exe', 'no version to offer'],
])('a V1 launcher %s never replaces the old one', async (_case, found, reason) => {
  const address = await serveReleases(({ url }, response) => {
    const isProgram = url === '/launcher.exe'
    const assets = [{ name: 'launcher.exe', browser_download_url: `${address}/launcher.exe` }]
    if (!isProgram) response.end(JSON.stringify({ assets }))
    else if (typeof found === 'string') response.writeHead(302, { location: found }).end()
    else response.end(found)
  })
  const folder = await newFolder()
  await writeFile(path.join(folder, 'launcher.exe'), 'old')
  expect(await switchToV1Launcher(folder, false)).toMatchObject({ error: expect.stringContaining(reason) })
  expect(await readdir(folder)).toEqual(['launcher.exe'])
  expect(await readFile(path.join(folder, 'launcher.exe'), 'utf8')).toBe('old')
})

/** Serves a release with a valid program. */
async function serveProgram(): Promise<void> {
  vi.stubEnv('QUOREL_V1_UNSIGNED', 'allowed')
  const address = await serveReleases(({ url }, response) => {
    const assets = [{ name: 'launcher.exe', browser_download_url: `${address}/launcher.exe` }]
    response.end(url === '/launcher.exe' ? program() : JSON.stringify({ assets }))
  })
}

test('the launcher stays open until its last message has been read', async () => {
  await serveProgram()
  const folder = await newFolder()
  vi.stubEnv('APPDATA', folder)
  const answer = Promise.withResolvers<number>()
  const [openPath, showMessage, close] = [vi.fn(), vi.fn(() => answer.promise), vi.fn(async () => {})]
  Object.assign(state, { shell: { openPath, dialogs: { showMessage } }, mainWindow: { destroyed: true, close } })
  const switching = switchToV1Launcher(folder, false)
  await vi.waitUntil(() => showMessage.mock.calls.length > 0, 60_000)
  await delay(300)
  expect([openPath.mock.calls, close.mock.calls]).toEqual([[[path.join(folder, 'launcher.exe')]], []])
  answer.resolve(0)
  expect(await switching).toMatchObject({ success: true })
  await expect.poll(() => close).toHaveBeenCalledOnce()
})

// Keep this test last: it closes the window, which can happen only once per process
test('a downloaded V1 launcher that has not been installed is deleted when the launcher quits', async () => {
  await serveProgram()
  const folder = await newFolder()
  expect(await fetchV1Launcher(folder, false)).toEqual({ success: true })
  expect(await readdir(folder)).toEqual([expect.stringMatching(/^\.launcher\.exe\.v1-download-/)])
  await finishTasks()
  expect(await readdir(folder)).toEqual([])
})
