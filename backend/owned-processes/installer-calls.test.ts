import { type ChildProcess, execFile, spawn } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { readFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'

const backend = path.join(import.meta.dirname, '..', 'main.ts')
let home = ''
let installation = ''
const running: ChildProcess[] = []

beforeEach(() => {
  home = mkdtempSync(path.join(os.tmpdir(), 'installer-calls-'))
  installation = path.join(home, 'Quorel Launcher')
  mkdirSync(installation)
})
afterEach(() => {
  for (const child of running.splice(0)) child.kill('SIGKILL')
  rmSync(home, { recursive: true })
})

/** Calls the program like the installer, which sees only the exit code and the output. */
function call(action: string, parameters: Readonly<Record<string, string>>) {
  const items = Object.entries({ Action: action, ...parameters }).flatMap(([name, value]) => [`-${name}`, value])
  const env = { ...process.env, APPDATA: home, LAUNCHER_USER_DATA: path.join(home, 'TavrinVessarine') }
  return new Promise<{ code: number; output: string; note: string }>(resolve => {
    execFile(process.execPath, [backend, 'owned-process-cleanup', ...items], { env }, (error, output, note) =>
      resolve({ code: Number(error?.code ?? 0), output: output.trim(), note: note.trim() }),
    )
  })
}

/** Starts a program that waits for input, with these words in its command line. */
async function start(place: string, ...words: readonly string[]): Promise<ChildProcess> {
  const program = path.join(home, place)
  mkdirSync(path.dirname(program), { recursive: true })
  if (!existsSync(program)) copyFileSync('/bin/dash', program)
  const child = spawn(program, ['-c', 'echo up; read line', ...words], { stdio: ['pipe', 'pipe', 'ignore'] })
  running.push(child)
  await new Promise(resolve => child.stdout.once('data', resolve))
  return child
}

const vfs = 'Quorel Launcher/resources/vfs/DokanVFS/bin/publish_new/DokanVFS.exe'

test('finds and ends the programs of one exact installation, and none that only have their names', async () => {
  const launcher = await start('Quorel Launcher/Quorel Launcher.exe')
  const bridge = await start('Quorel Launcher/resources/backend/backend.exe', 'vts-live-bridge')
  const watchdog = await start('Quorel Launcher/resources/backend/backend.exe', 'runtime-watchdog')
  const drive = await start(vfs, '--mount', 'q:', '--session', 'x')
  const studio = await start('VTube Studio/VTube Studio.exe')
  const strangers = [await start('Audio/backend.exe', 'stop'), await start('Quorel Launcher/tools/backend.exe', 'stop')]

  const InstallDir = `${path.join(home, 'quorel launcher')}/`
  const check = await call('check', {
    InstallDir: `${installation}/`,
    LauncherName: 'C:\\elsewhere\\Quorel Launcher.exe',
  })
  expect([check.code, JSON.parse(check.output)]).toMatchObject([10, { success: true, count: 4 }])
  const runtime = await call('CHECK-runtime', { InstallDir: installation, Kinds: 'Backend, vfs' })
  const owners = JSON.parse(runtime.output).processes.map((found: { processId: number }) => found.processId)
  expect([runtime.code, owners.sort()]).toEqual([10, [watchdog.pid, drive.pid].sort()])
  expect(await call('resolve-mount', { InstallDir: installation })).toEqual({ code: 0, output: 'Q', note: '' })
  expect((await call('check', {})).code).toBe(0)

  const stop = await call('stop', { InstallDir, Kinds: 'vts,backend,vfs', VtsRoot: path.join(home, 'VTube Studio') })
  const { stopped, ...rest } = JSON.parse(stop.output)
  expect([stop.code, rest]).toEqual([0, { success: true, remaining: [], errors: [] }])
  expect(stopped.sort()).toEqual([studio.pid, bridge.pid, watchdog.pid, drive.pid].sort())
  expect([launcher, ...strangers].map(child => child.signalCode)).toEqual([null, null, null])
  expect((await call('check-runtime', { InstallDir: installation })).code).toBe(0)
})

test.each([
  ['the saved settings', { vessarine_config: { virtualDrive: ' p:' } }, 'P'],
  ['the registry after settings without a letter', { vessarine_config: { virtualDrive: 'PQ' } }, 'R'],
])('the drive letter comes from %s', async (_, settings, letter) => {
  const folder = path.join(home, 'TavrinVessarine')
  mkdirSync(folder)
  writeFileSync(path.join(folder, 'shared-renderer-state.json'), JSON.stringify(settings))
  const key = String.raw`HKCU\SOFTWARE\Tavrin\VTubeStudio`
  writeFileSync(path.join(folder, 'registry.json'), JSON.stringify({ [key]: { VirtualDrive: 'R' } }))
  expect((await call('resolve-mount', { InstallDir: installation })).output).toBe(letter)
  rmSync(folder, { recursive: true })
  expect((await call('resolve-mount', {})).output).toBe('X')
})

test('lets the installed backend save the runtime, however much it prints', async () => {
  const program = path.join(installation, 'resources', 'backend', 'backend.exe')
  const parameters = { InstallDir: installation, VtsRoot: home, MountLetter: 'q:' }
  const missing = await call('checkpoint', parameters)
  expect([missing.code, missing.output]).toEqual([50, ''])
  expect(missing.note).toBe(`Unable to checkpoint encrypted runtime: Installed backend does not exist: ${program}`)

  mkdirSync(path.dirname(program), { recursive: true })
  const lines = [
    'echo "$@" >&2',
    'yes "a long note" | head -c 300000 >&2',
    `echo '{"success": true, "cacheCommitted": true, "vfsUnmounted": true}'`,
    `echo '{"type": "progress"}'`,
  ]
  writeFileSync(program, ['#!/bin/sh', `echo "$@" > "${home}/arguments"`, ...lines].join('\n'))
  chmodSync(program, 0o755)
  const saved = await call('checkpoint', parameters)
  expect([saved.code, JSON.parse(saved.output)]).toMatchObject([0, { cacheCommitted: true, runtimeRecovered: false }])
  expect(await readFile(path.join(home, 'arguments'), 'utf8')).toBe(`stop --vts ${home} --mount Q --global_edition\n`)

  writeFileSync(program, '#!/bin/sh\nexit 3')
  expect((await call('checkpoint', parameters)).note).toMatch(/exited with code 3\.$/)
})

test('tells an empty model cache from one that it cannot judge', async () => {
  const folder = path.join(home, 'encrypted_cache')
  const CacheRoot = folder
  expect((await call('cache-state', { CacheRoot })).output).toBe('{"success":true,"state":"absent","count":0}')
  mkdirSync(path.join(folder, 'folder.cache'), { recursive: true })
  writeFileSync(path.join(folder, '琥珀.cache.tmp_1_0123abcd'), '')
  expect((await call('cache-state', { CacheRoot })).code).toBe(0)
  writeFileSync(path.join(folder, '琥珀.CACHE.BAK'), '')
  expect(await call('cache-state', { CacheRoot })).toMatchObject({
    code: 10,
    output: expect.stringContaining('"count":1'),
  })
  expect(await call('cache-state', { CacheRoot: home })).toMatchObject({ code: 30, output: '' })
})

test('puts the new uninstaller in the place of an earlier one, and nowhere else', async () => {
  const SafeUninstaller = path.join(home, 'tvr-safe-uninstaller.exe')
  const UninstallerPath = path.join(installation, 'Uninstall Quorel Launcher.exe')
  const parameters = { InstallDir: installation, SafeUninstaller, UninstallerPath }
  writeFileSync(SafeUninstaller, 'new')
  writeFileSync(UninstallerPath, 'old')
  const replaced = await call('replace-uninstaller', parameters)
  const { unchanged, backup } = JSON.parse(replaced.output)
  expect([replaced.code, unchanged, await readFile(UninstallerPath, 'utf8')]).toEqual([0, false, 'new'])
  expect(await readFile(backup, 'utf8')).toBe('old')
  expect(JSON.parse((await call('replace-uninstaller', parameters)).output).unchanged).toBe(true)
  expect(readdirSync(installation)).toHaveLength(2)

  const InstallDir = path.join(home, 'link')
  symlinkSync(installation, InstallDir)
  const throughLink = path.join(InstallDir, path.basename(UninstallerPath))
  writeFileSync(UninstallerPath, 'old')
  expect((await call('replace-uninstaller', { ...parameters, InstallDir, UninstallerPath: throughLink })).code).toBe(0)
  expect(await readFile(UninstallerPath, 'utf8')).toBe('new')

  const refused = [
    path.join(installation, 'Uninstaller.exe'),
    path.join(installation, 'deeper', 'Uninstall.exe'),
    path.join(home, 'Uninstall.exe'),
  ]
  for (const target of refused) {
    expect((await call('replace-uninstaller', { ...parameters, UninstallerPath: target })).code).toBe(40)
    expect(existsSync(target)).toBe(false)
  }
})

test.each([
  ['erase', {}],
  ['stop', { InstalDir: '/' }],
])('refuses what it does not know: %s %j', async (action, parameters) => {
  const answer = await call(action, parameters)
  expect([0, 10, 51]).not.toContain(answer.code)
  expect(answer.note).toMatch(/^Unknown/)
})
