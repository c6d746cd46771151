import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import type { Shell } from '../../platform/shell/types.ts'
import type { FoundVts } from '../../platform/vts-search.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'vts-path-'))
vi.stubEnv('LAUNCHER_USER_DATA', home)
afterAll(() => rmSync(home, { recursive: true }))

const other = vi.hoisted(() => ({ found: null as FoundVts | null }))
vi.mock('../../platform/vts-search.ts', async original => ({
  ...(await original<typeof import('../../platform/vts-search.ts')>()),
  searchVts: async () => other.found,
}))

test('a user who chooses no other folder loses theirs only if VTube Studio is certainly gone from it', async () => {
  const { state } = await import('../lib/shared.ts')
  const { answerRequest } = await import('../bridge/host.ts')
  ;(await import('./vts-path.ts')).register()
  const dialogs = { showMessage: vi.fn(async () => 1), chooseFolder: async () => null }
  state.shell = { dialogs } as unknown as Shell
  const check = async (folder: string) => {
    const request = { id: 1, name: 'validateAndFixVtsPath', args: [path.join(home, folder), true] }
    return JSON.parse(await answerRequest(JSON.stringify(request))).answer
  }
  mkdirSync(path.join(home, 'uninstalled'))
  mkdirSync(path.join(home, 'locked'))
  // A disk that is disconnected, and a program file that can't be read
  symlinkSync(path.join(home, 'no such disk'), path.join(home, 'disk'))
  for (const name of ['VTube Studio.exe', 'VTube Studio_Data']) symlinkSync(name, path.join(home, 'locked', name))
  writeFileSync(path.join(home, 'uninstalled', 'readme.txt'), '')

  const gone = { valid: false, cancelled: true }
  expect(await check('deleted/VTube Studio')).toEqual(gone)
  expect(await check('uninstalled')).toEqual(gone)
  expect(dialogs.showMessage).toHaveBeenCalledTimes(2)
  expect(await check('disk/VTube Studio')).toEqual({ valid: false, mayReturn: true })
  expect(await check('locked')).toEqual({ valid: false, mayReturn: true })
  expect(dialogs.showMessage).toHaveBeenCalledTimes(2)

  other.found = { folder: path.join(home, 'second'), method: 'steam' }
  expect(await check('disk/VTube Studio')).toEqual({ ...gone, mayReturn: true })
  expect(dialogs.showMessage).toHaveBeenCalledTimes(3)
})
