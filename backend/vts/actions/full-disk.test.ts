import { beforeEach, expect, test, vi } from 'vitest'
import { startSimulatedVts } from '../../../simulators/vts/index.ts'
import { bridge, useBridge } from '../fixtures/shared-bridge.ts'

let fault = ''
vi.mock('../../../platform/files.ts', async importOriginal => {
  const files = await importOriginal<typeof import('../../../platform/files.ts')>()
  const replaceFileIf: typeof files.replaceFileIf = async (...items) => {
    if (fault !== '') throw Object.assign(new Error('refused'), { code: fault })
    return files.replaceFileIf(...items)
  }
  return { ...files, replaceFileIf }
})

useBridge(() => startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } }))
beforeEach(() => {
  fault = ''
})

test.each([
  ['ENOSPC', '磁盘空间不足'],
  ['EACCES', '无法写入该位置'],
])('a new key that the disk refuses with %s says why', async (code, reason) => {
  const { hotkeys } = await bridge.call('get_hotkeys')
  const [{ hotkeyID }] = hotkeys as [{ hotkeyID: string }]
  fault = code
  const keys = { hotkey_id: hotkeyID, triggers_json: '{"Trigger1":"F7"}' }
  expect(await bridge.call('update_hotkey_triggers', keys)).toMatchObject({
    success: false,
    error: expect.stringContaining(reason),
  })
})
