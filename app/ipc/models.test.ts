/*
 * Tests the model handlers against a scripted backend that replies as told and records its
 * commands. The environment points to the script before the modules are imported, and the script
 * and launcher state are shared by the tests.
 */
import { symlinkSync } from 'node:fs'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { BackendScript } from '../../e2e/script.ts'

const script = new BackendScript()
let shared: typeof import('../lib/shared.ts')
let host: typeof import('../bridge/host.ts')

beforeAll(async () => {
  vi.stubEnv('LAUNCHER_BACKEND', script.program)
  vi.stubEnv('SCRIPT_FOLDER', script.folder)
  vi.stubEnv('LAUNCHER_USER_DATA', `${script.folder}/user`)
  shared = await import('../lib/shared.ts')
  host = await import('../bridge/host.ts')
  ;(await import('./models.ts')).register()
})

afterAll(() => script.remove())

async function ask(name: string): Promise<unknown> {
  return JSON.parse(await host.answerRequest(JSON.stringify({ id: 1, name, args: ['', '', true] }))).answer
}

test('a launch that goes on in the background brings nothing up again that an update takes down', async () => {
  // The 300 ms keep the first command busy long enough for the second request to queue behind it.
  script.answer({ 'load-model': { delayMs: 300 } })
  const running = ask('loadModelViaApi')
  const waiting = ask('launchAllModels')
  // The update may begin only once load-model has started, or that command would be refused, too.
  await vi.waitUntil(() => script.commands.includes('load-model'), 15_000)
  shared.state.isUpdating = true
  expect(await running).toMatchObject({ success: true })
  expect(await waiting).toMatchObject({ success: false, code: 'LAUNCHER_UPDATING' })
  // launch-all is missing here because the update check runs when its turn comes, not when it was
  // requested.
  expect(script.commands).toEqual(['load-model'])
})

test('VTube Studio is found elsewhere when the saved folder cannot be read', async () => {
  const { Registry } = await import('../lib/registry.ts')
  // A link to itself can't be followed
  const unreadable = `${script.folder}/VTS`
  // The saved folder exists as a link but can't be opened, so detection must move on to the
  // backend's detect command.
  symlinkSync(unreadable, unreadable)
  Registry.saveVtsPath(unreadable)
  script.answer({ detect: { lines: [{ success: true, vts_root: 'D:\\VTube Studio', method: 'steam' }] } })
  expect(await ask('detectVts')).toMatchObject({ success: true, vts_root: 'D:\\VTube Studio' })
})
