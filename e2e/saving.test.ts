import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Launcher, startLauncher, userOf } from './launcher.ts'
import { eventually } from './panel.ts'

/** The user's settings and workflows, on their way from the page to the disk. */

let userData: string
let launcher: Launcher
const file = () => path.join(userData, 'shared-renderer-state.json')

beforeEach(async () => {
  userData = mkdtempSync(path.join(os.tmpdir(), 'launcher-saving-'))
  launcher = await startLauncher({ userData })
})

afterEach(async () => {
  await launcher.close()
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 })
})

test('two quick changes survive the main process, and nothing is left lying about', async () => {
  await launcher.evaluate('configService.setLanguage("ja-JP"), cpStateStore.setUi("sidebarCollapsed", true), null')
  process.kill(userOf(launcher).processId, 'SIGKILL')
  await launcher.close()
  launcher = await startLauncher({ userData })
  expect(await launcher.evaluate('[configService.getLanguage(), cpStateStore.getUi("sidebarCollapsed")]')).toEqual([
    'ja-JP',
    true,
  ])
  await launcher.close()
  expect(readdirSync(userData).filter(name => name.startsWith('shared-'))).toEqual([path.basename(file())])
})

test('a page that closes while megabytes are being saved leaves none of them behind', async () => {
  const count = await launcher.evaluate(`(() => {
    const scripts = Array.from({ length: 40 }, (_, index) => ({ id: 'w' + index, notes: '宵'.repeat(20_000) }))
    cpStateStore.setWorkflowState({ scripts, activeScriptId: null, order: [], folders: [] })
    return scripts.length
  })()`)
  await launcher.close()
  const { workflows } = JSON.parse(readFileSync(file(), 'utf8')).cp_control_panel_state
  expect(workflows.scripts).toHaveLength(Number(count))
})

test('the user hears of changes that cannot be saved, and when they are', async () => {
  const places = [file(), `${file()}.changes`]
  for (const place of places) {
    rmSync(place, { force: true })
    mkdirSync(path.join(place, 'in the way'), { recursive: true })
  }
  expect(await launcher.evaluate('configService.setHideTutorial(true), configService.save()')).toBe(false)
  const toasts = () => launcher.evaluate('[...document.querySelectorAll(".toast")].map(toast => toast.textContent)')
  await eventually(toasts).toContainEqual(expect.stringContaining('not saved yet'))
  for (const place of places) rmSync(place, { recursive: true })
  await eventually(toasts).toContain('Your changes are saved now.')
  expect(JSON.parse(readFileSync(file(), 'utf8'))).toMatchObject({ vessarine_config: { hideTutorial: true } })
})
