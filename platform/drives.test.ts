import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { driveExists, driveRoot, mountedFolder, mountFolder, unmountFolder } from './drives.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'drives-'))
const files = path.join(home, 'files')
process.env.APPDATA = home
mkdirSync(files)
afterAll(() => rmSync(home, { recursive: true }))

const isWindows = process.platform === 'win32'

test.skipIf(isWindows)('a drive leads to its folder until its process ends', async () => {
  await mountFolder('R', files)
  writeFileSync(path.join(driveRoot('R'), 'note'), '')
  expect(await mountedFolder('R')).toBe(files)
  await expect(mountFolder('R', home)).rejects.toThrow()
  await unmountFolder('R')
  expect(await driveExists('R')).toBe(false)

  const module = JSON.stringify(new URL('./drives.ts', import.meta.url).href)
  const script = `await (await import(${module})).mountFolder('R', process.argv[1]); console.log(); setInterval(() => {}, 9)`
  const server = spawn(process.execPath, ['--input-type=module', '-e', script, files])
  await once(server.stdout, 'data')
  expect(await driveExists('R')).toBe(true)
  server.kill('SIGKILL')
  await once(server, 'close')
  expect(await driveExists('R')).toBe(false)
  await mountFolder('R', files)
  await unmountFolder('R')
})

test.skipIf(isWindows)('a foreign drive is never taken away', async () => {
  mkdirSync(driveRoot('S'), { recursive: true })
  expect(await mountedFolder('S')).toBeNull()
  await unmountFolder('S')
  expect(await driveExists('S')).toBe(true)
})
