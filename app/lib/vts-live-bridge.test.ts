import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'

const backend = path.join(import.meta.dirname, 'live-bridge', 'fixtures', 'scripted-backend.ts')

let bridge: typeof import('./vts-live-bridge.ts').vtsLiveBridge
let state: typeof import('./shared.ts').state

beforeAll(async () => {
  process.env.LAUNCHER_BACKEND = backend
  ;({ state } = await import('./shared.ts'))
  ;({ vtsLiveBridge: bridge } = await import('./vts-live-bridge.ts'))
  Object.assign(state, { currentVtsRoot: '/games/VTube Studio' })
  state.launcherSettings.virtualDrive = 'q:'
})

afterAll(() => bridge.closeAll())

test('the live bridge starts its backend once, and each request brings the current folder and drive', async () => {
  const first = await bridge.call('get_items', { action: 'other', mount: '' })
  Object.assign(state, { currentVtsRoot: '/games/other' })
  const second = await bridge.call('get_items', { vts: '/mine' })
  expect(first).toMatchObject({
    arguments: ['vts-live-bridge', '--vts', '/games/VTube Studio', '--mount', 'Q'],
    heard: [{ id: 1, command: 'call', payload: { action: 'get_items', vts: '/games/VTube Studio', mount: 'Q' } }],
  })
  expect(second).toMatchObject({ heard: { 1: { payload: { vts: '/mine', mount: 'Q' } } } })
})

test('a new move of an item replaces the one that waits, but not that of another item', async () => {
  const overtaken = { skipped: true }
  const moves = await Promise.all([
    bridge.moveItem({ instanceId: 'hat' }),
    bridge.moveItem({ item_instance_id: 'hat' }),
    bridge.moveItem({ instanceId: 'hat' }),
    bridge.moveItem({ instanceId: 'cat' }),
    bridge.moveModel({ instanceId: 'hat' }),
  ])
  expect(moves).toMatchObject([{ success: true }, overtaken, { success: true }, { success: true }, { success: true }])
  expect(moves.filter(move => (move as typeof overtaken).skipped)).toHaveLength(1)
})

test('the live bridge refuses requests once the launcher has ended it', async () => {
  expect(await bridge.closeAll()).toEqual([{ status: 'fulfilled', value: undefined }])
  expect(await bridge.call('get_items')).toEqual({
    success: false,
    error: 'VTS live bridge is closed',
    code: 'BRIDGE_CLOSED',
    reason: 'connection',
  })
})
