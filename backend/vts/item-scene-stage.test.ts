/*
 * Runs `changeSlot` against a scripted session and a clock that only the script moves. Firing the
 * hotkey queues the item counts that later list requests report. The outcome shows whether slow
 * answers are told apart from a load that has stalled.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { sceneSlot } from '../../shared/scene-slot.ts'
import { changeSlot } from './item-scene-stage.ts'
import type { Session } from './session.ts'

test.each([
  { what: 'answers late', seen: [1, 'late', 1, 3], outcome: { code: null, seen: 3 } },
  { what: 'does not answer for a while', seen: [1, 'lost', 1, 3], outcome: { code: null, seen: 3 } },
  {
    what: 'says for 3 s that items are missing',
    seen: [1],
    outcome: { code: 'ITEM_SCENE_ASSET_LOAD_FAILED', seen: 1 },
  },
])('the end of a loading scene when VTube Studio $what', async ({ seen, outcome }) => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'slot-'))
  // Only `Date` is faked, so file access and promises still run normally.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => {
    vi.useRealTimers()
    rmSync(folder, { recursive: true })
  })
  const pass = (milliseconds: number) => vi.setSystemTime(Date.now() + milliseconds)
  const answers: (number | string)[] = []
  let count = 0
  const list = () => {
    // The last answer stays queued and repeats: `[1]` reports one item until the unload.
    const next = answers.length > 1 ? answers.shift() : answers[0]
    // 4000 ms exceeds the 3000 ms quiet limit in `watch`, so these cases pass only because time
    // spent waiting for an answer is excluded.
    if (typeof next === 'string') pass(4000)
    if (next === 'lost') throw new Error('No answer')
    if (typeof next === 'number') count = next
    return { itemInstancesInScene: Array(count).fill({ sceneName: sceneSlot.name, instanceID: 'item' }) }
  }
  const request = async (type: string) => {
    if (type === 'HotkeyTriggerRequest') answers.push(...seen)
    if (type === 'ItemUnloadRequest') answers.splice(0, answers.length, 0)
    return type === 'ItemListRequest' ? list() : { unloadedItems: [] }
  }
  // Each wait costs 300 ms, so an unchanged count of 1 fails after eleven more rounds, at 3300 ms.
  const session = { request, waitFor: async () => void pass(300) } as unknown as Session
  const change = { file: path.join(folder, 'slot'), scene: {}, expected: 3, hotkeyID: 'key', milliseconds: 24_000 }
  expect(await changeSlot(session, change, () => {})).toEqual(outcome)
})
