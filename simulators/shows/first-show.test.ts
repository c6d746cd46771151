/*
 * Checks that the first show refers to assets that exist in a sample folder, and that a second
 * call leaves stored data alone. One temporary folder serves as user data and as the VTube Studio
 * folder.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, expect, test } from 'vitest'
import { normalizedScript } from '../../app/src/pages/control-panel/workflow/normalize.ts'
import { type ControlPanelState, CP_STATE_KEY } from '../../app/src/services/cp-state.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import { makeSampleFolder } from '../vts/sample-folder.ts'
import { defaultSettings } from '../vts/settings.ts'
import { assetFolders } from '../vts/vts-folder.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'first-show-'))
// Static imports run before this line. The modules that work with the stored state are therefore
// imported inside the test, when the variable is set.
process.env.LAUNCHER_USER_DATA = folder
afterAll(() => rmSync(folder, { recursive: true }))

test('a new user gets a show without missing assets; an existing list stays', async () => {
  const { readSharedRendererStateKey, writeSharedRendererStateKey } = await import('../../app/lib/renderer-state.ts')
  const { welcomeWithShow } = await import('./first-show.ts')
  makeSampleFolder(folder, 8001, defaultSettings)
  welcomeWithShow(folder, folder)

  const { workflows, cameras } = readSharedRendererStateKey(CP_STATE_KEY) as ControlPanelState
  const show = normalizedScript(workflows.scripts[0] as UnknownRecord)
  const { items, backgrounds } = assetFolders(folder)
  const known: Readonly<Record<string, (id: string) => boolean>> = {
    item: id => existsSync(path.join(items, id)),
    background: id => existsSync(path.join(backgrounds, `${id}.png`)),
    camera: id => cameras.cameras.some(camera => (camera as UnknownRecord).id === id),
    // A hotkey that wasn't found has an empty id, so its length gives it away.
    expression: id => id.length === 32,
  }
  // Types without an entry, such as `physicsWind`, give undefined here and pass. Just an explicit
  // false counts as missing.
  const missing = show.steps.filter(({ type, targetId }) => known[type]?.(targetId ?? '') === false)
  expect(missing).toEqual([])
  expect(existsSync(fileURLToPath(show.audios[0]?.url ?? ''))).toBe(true)

  // The value needn't look like a real state, since anything but null keeps the show from being
  // added.
  writeSharedRendererStateKey(CP_STATE_KEY, { mine: true })
  welcomeWithShow(folder, folder)
  expect(readSharedRendererStateKey(CP_STATE_KEY)).toEqual({ mine: true })
})
