/*
 * Starts the launcher with a scripted backend that delays its answer to
 * `prepare-encrypted-runtime` by a minute, then ends this command with the button in the toast.
 * The result reaches the test through the page's global `outcome`.
 */
import { afterAll, beforeAll, test } from 'vitest'
import { type Launcher, startLauncher, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

const script = new BackendScript()
let launcher: Launcher

beforeAll(async () => {
  script.answer({ 'prepare-encrypted-runtime': { delayMs: 60_000 } })
  launcher = await startLauncher({ backend: script.program, env: script.env, vtsRoot: script.makeVts('VTS') })
})
afterAll(async () => {
  await launcher.close()
  script.remove()
})

test('a command that holds up everything else can be ended, also while what waits for it covers the page', async () => {
  // The page shows the button only after a while
  await launcher.evaluate(`void (Date.now = (now => () => now() + 60_000)(Date.now))`)
  // `void` keeps evaluate() from waiting for the delayed answer, so the test can go on to click
  // the button while the command is still running.
  await launcher.evaluate(`(showLoading('Please wait'),
    void apiService.prepareEncryptedRuntime(modelsPage.vtsPath, true, false, false).then(answer => { outcome = answer }))`)
  await eventually(() => launcher.evaluate(`document.querySelector('.toast button') !== null`)).toBe(true)
  await userOf(launcher).clickOn('.toast button')
  await eventually(() => launcher.evaluate('globalThis.outcome')).toMatchObject({ success: false, cancelled: true })
  await eventually(() => launcher.evaluate(`document.querySelector('.toast button')`)).toBeNull()
})
