import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import type { AnyAnswer } from '../../shared/results.ts'
import { makeSampleModels } from '../../simulators/models/index.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { argumentsIn } from '../command-line.ts'
import { takeWarnings } from '../notices.ts'
import { type CommandName, commands } from './index.ts'

/** Tests that a file or folder which the system refuses to read costs only itself. */

const { refused, refusing } = vi.hoisted(() => {
  const refused = new Set<string>()
  /** Makes functions of a module refuse what is in `refused`: a path, or the name of a function and a path. */
  const refusing = <Module extends object>(module: Module, names: readonly (keyof Module)[]) => {
    const changed = names.map(name => {
      const call = module[name] as (...items: unknown[]) => unknown
      return [
        name,
        (...items: unknown[]) => {
          const file = String(items[0])
          if (!refused.has(file) && !refused.has(`${String(name)} ${file}`)) return call(...items)
          const error = Object.assign(new Error(`EACCES: ${file}`), { code: 'EACCES', syscall: 'open', path: file })
          if ('readFileSync' in module) throw error
          return Promise.reject(error)
        },
      ]
    })
    return { ...module, ...Object.fromEntries(changed) }
  }
  return { refused, refusing }
})
vi.mock('node:fs', async importOriginal => {
  const names = ['readFileSync', 'openSync', 'lstatSync', 'readlinkSync', 'readdirSync', 'renameSync'] as const
  return refusing(await importOriginal<typeof import('node:fs')>(), names)
})
vi.mock('node:fs/promises', async importOriginal => {
  const names = ['readFile', 'open', 'copyFile'] as const
  return refusing(await importOriginal<typeof import('node:fs/promises')>(), names)
})

const home = mkdtempSync(path.join(os.tmpdir(), 'runtime-refusals-'))
const state = path.join(home, 'TavrinLauncher')
process.env.APPDATA = home
process.env.NODE_COMPILE_CACHE = path.join(home, 'compiled')
let vts: SimulatedVts

beforeAll(async () => {
  vts = await startSimulatedVts({ running: false })
  await makeSampleModels(vts.folder)
  rmSync(path.join(vts.folder, 'aurora_v2.dat'))
})
afterEach(async () => {
  refused.clear()
  expect(await run('stop')).toMatchObject({ success: true })
  rmSync(state, { recursive: true, force: true })
  takeWarnings()
})
afterAll(async () => {
  await vts.stop()
  rmSync(home, { recursive: true, force: true })
})

test('saved changes that cannot be opened keep only their model from starting, and both are named', async () => {
  await changeNote('Yuzu', 'mine')
  await run('stop')
  refused.add(path.join(state, 'encrypted_cache', 'Yuzu.cache'))
  const { models } = await run('prepare-encrypted-runtime')
  expect(models).toEqual(['Bitto_2', 'Kohaku_v3', 'Lumen_Starlight', 'Mochi'])
  expect(takeWarnings().warning_en).toMatch(/^Yuzu cannot start now.*Yuzu\.cache/)
  expect(await run('launch', '--dat', path.join(vts.folder, 'Yuzu.dat'))).toMatchObject({
    code: 'PROJECTION_FILE_IN_USE',
    error_en: expect.stringContaining('Yuzu.cache'),
  })
  refused.clear()
  await run('prepare-encrypted-runtime')
  expect(noteOf('Yuzu')).toBe('mine')
})

test('a model whose changes cannot be saved now stays as it is although it has a new version', async () => {
  await changeNote('Yuzu', 'mine')
  await run('stop')
  await changeNote('Yuzu', 'newer')
  refused.add(path.join(state, 'encrypted_cache', 'Yuzu.cache'))
  utimesSync(path.join(vts.folder, 'Yuzu.dat'), new Date(), new Date())
  expect((await run('prepare-encrypted-runtime')).models).toContain('Yuzu')
  expect(takeWarnings().warning_en).toMatch(/^Yuzu cannot be updated now.*$/)
  expect(noteOf('Yuzu')).toBe('newer')
  refused.clear()
  await run('prepare-encrypted-runtime')
  expect(noteOf('Yuzu')).toBe('newer')
})

test.each([
  ['the record of a runtime on an unused drive letter', () => path.join(state, 'runtime', 'P', 'runtime.json'), 'P:'],
  ["an entry of VTube Studio's model folder", () => path.join(vts.folders.models, 'Inky'), 'Inky'],
])('%s that cannot be read keeps no model from starting or stopping', async (_what, fileOf, named) => {
  const file = fileOf()
  if (!existsSync(file)) {
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, '{}')
  }
  refused.add(file)
  await changeNote('Yuzu', 'mine')
  expect(takeWarnings().warning_en).toContain(named)
  expect(await run('reset-model', '--model', 'Mochi')).toMatchObject({ success: true })
  await run('prepare-encrypted-runtime')
  expect(noteOf('Yuzu')).toBe('mine')
})

test('a picture that cannot be read costs only itself, and its earlier state stays', async () => {
  await run('prepare-encrypted-runtime')
  const picture = path.join(vts.folders.models, 'Yuzu', 'icon.png')
  writeFileSync(picture, 'painted on monday')
  await run('stop')
  await changeNote('Yuzu', 'mine')
  writeFileSync(picture, 'painted on tuesday')
  refused.add(realpathSync(picture))
  expect(await run('stop')).toMatchObject({ success: true, cacheCommit: { saved: ['Yuzu'] } })
  expect(takeWarnings().warning_en).toMatch(/^Yuzu: icon\.png cannot be read/)
  refused.clear()
  await run('prepare-encrypted-runtime')
  expect([noteOf('Yuzu'), readFileSync(picture, 'utf8')]).toEqual(['mine', 'painted on monday'])
})

test('a folder inside a model that cannot be read costs only itself, and its earlier state stays', async () => {
  await run('prepare-encrypted-runtime')
  const folder = path.join(vts.folders.models, 'Yuzu', 'expressions')
  const expression = path.join(folder, 'blush_soft.exp3.json')
  writeFileSync(expression, 'changed on monday')
  await run('stop')
  await changeNote('Yuzu', 'mine')
  refused.add(realpathSync(folder))
  expect(await run('reset-model', '--model', 'Mochi')).toMatchObject({ success: true })
  expect(takeWarnings().warning_en).toMatch(/^Yuzu: expressions cannot be read/)
  refused.clear()
  await run('prepare-encrypted-runtime')
  expect([noteOf('Yuzu'), readFileSync(expression, 'utf8')]).toEqual(['mine', 'changed on monday'])
})

test.each([
  ['on the drive', []],
  ['in slow mode', ['--use_slow_mode']],
])('an update that Windows refuses leaves the model %s whole', async (_where, mode) => {
  await run('prepare-encrypted-runtime', ...mode)
  const folder = path.join(vts.folders.models, 'Yuzu')
  const files = readdirSync(folder, { recursive: true })
  utimesSync(path.join(vts.folder, 'Yuzu.dat'), new Date(), new Date())
  refused.add(`renameSync ${realpathSync(folder)}`)
  await run('prepare-encrypted-runtime', ...mode)
  expect(takeWarnings().warning_en).toMatch(/^Yuzu cannot be updated now and stays as it was/)
  expect(readdirSync(folder, { recursive: true })).toEqual(files)
  refused.clear()
  expect(await run('stop')).toMatchObject({ cacheCommit: { saved: [] } })
})

test('changes are saved although a virus scanner has taken the snapshot of the model away', async () => {
  await changeNote('Yuzu', 'monday')
  await run('stop')
  await changeNote('Yuzu', 'tuesday')
  rmSync(path.join(state, 'runtime', 'O', 'snapshots', 'Yuzu.json'))
  expect(await run('stop')).toMatchObject({ cacheCommit: { saved: ['Yuzu'] } })
  await run('prepare-encrypted-runtime')
  expect(noteOf('Yuzu')).toBe('tuesday')
})

test('a model whose saved changes cannot be backed up stays as it is when all others are reset', async () => {
  await changeNote('Yuzu', 'mine')
  await changeNote('Mochi', 'mine')
  await run('stop')
  refused.add(path.join(state, 'encrypted_cache', 'Yuzu.cache'))
  expect(await run('reset')).toMatchObject({ success: true, recovery_backup: expect.any(String) })
  expect(takeWarnings().warning_en).toMatch(/^Yuzu stays as it is/)
  refused.clear()
  await run('prepare-encrypted-runtime')
  expect(['Mochi', 'Yuzu'].map(noteOf)).toEqual([null, 'mine'])
})

async function run(command: CommandName, ...items: string[]): Promise<AnyAnswer> {
  const args = argumentsIn(['--vts', vts.folder, '--mount', 'O', ...items])
  const result = await (await commands[command]())({ args, progress: () => {}, log: () => {} })
  if (!result) throw new Error(`${command} gave no result`)
  return result
}

async function changeNote(model: string, note: string): Promise<void> {
  await run('prepare-encrypted-runtime')
  writeFileSync(path.join(vts.folders.models, model, 'note.txt'), note)
}

function noteOf(model: string): string | null {
  const file = path.join(vts.folders.models, model, 'note.txt')
  return existsSync(file) ? readFileSync(file, 'utf8') : null
}
