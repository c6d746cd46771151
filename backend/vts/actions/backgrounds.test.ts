/*
 * Checks `list_backgrounds` against a simulated VTube Studio that has five backgrounds. The setup
 * adds one of them as a link into a `protected_assets` folder. The first test covers a loaded
 * model; the second takes away first the model, then the connection, so its steps can't be
 * swapped.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { isConnectionLost } from '../../../shared/results.ts'
import { type SimulatedVts, startSimulatedVts } from '../../../simulators/vts/index.ts'
import { bridge, useBridge } from '../fixtures/shared-bridge.ts'

let vts: SimulatedVts

useBridge(async () => {
  vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 20 } })
  // The link is created while the simulator is stopped, so the file is already there when
  // `vts.start()` runs.
  const hidden = path.join(vts.folder, 'protected_assets')
  mkdirSync(hidden)
  writeFileSync(path.join(hidden, '1.png'), 'stage')
  symlinkSync(path.join(hidden, '1.png'), path.join(vts.folders.backgrounds, 'stage.png'))
  await vts.start()
  return vts
})

test('a hotkey of the user serves as well as one of ours; the others wait for a reload', async () => {
  const { backgrounds, unboundCount, reloadStatus } = await bridge.call('list_backgrounds')
  expect(backgrounds).toMatchObject([
    { nameNoExt: 'beach', hasBound: true, hotkeyID: 'bbbbbb01000000000000000000000009', needsApply: false },
    { nameNoExt: 'evening room', hasBound: false, hotkeyID: '', needsReload: true, needsRestart: false },
    { nameNoExt: 'night city', isProtectedRuntimeSource: false, linkTarget: '' },
    {
      nameNoExt: 'snowy night',
      isVideo: true,
      thumbnailFileUrl: expect.stringMatching(/^file:.*snowy%20night\.webm$/),
    },
    { nameNoExt: 'stage', isProtectedRuntimeSource: true, linkTarget: expect.stringContaining('protected_assets') },
  ])
  // Five files less `beach`, which already has a hotkey: 5 - 1 = 4.
  expect(unboundCount).toBe(4)
  expect(reloadStatus).toMatchObject({ success: true, domains: { backgrounds: { pendingCount: 4 } } })
})

test('without a model the files are listed, without a connection nothing is', async () => {
  await vts.user.loadModel(null)
  // `hasBound` and `needsApply` are both false here: without a reload status, `needsReload` and
  // `needsRestart` are missing and count as false.
  expect(await bridge.call('list_backgrounds')).toMatchObject({
    success: true,
    backgrounds: Array(5).fill({ hasBound: false, needsApply: false }),
    reloadStatus: { success: false },
  })
  // A lost connection is thrown on instead of becoming `reloadStatus`, so the whole answer fails.
  await vts.quit()
  expect(isConnectionLost(await bridge.call('list_backgrounds'))).toBe(true)
})
