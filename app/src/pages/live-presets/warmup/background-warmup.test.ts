/*
 * Tests the background warm-up against a fake bridge whose journal records requests and card
 * updates in order. The cases cover the ten-minute cache, callers that share one run, and presets
 * that need no request at all.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Hoisted so that the fake bridge is loaded before the static imports below, which use it.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { assetOf, presetOf } from '../fake-presets.ts'
import { DependencyInstaller } from '../install/installer.ts'
import { BackgroundWarmup } from './background-warmup.ts'

const night = assetOf('backgrounds', 'backgrounds_night', { payload: { originalName: 'night stage.png' } })
/**
 * Differs from `night stage.png` in case and folder, but both are compared as `night stage`.
 */
const there = { success: true, backgrounds: [{ nameNoExt: 'Night Stage', filePath: 'E:\\VTS\\Night Stage.PNG' }] }
const none = { success: true, backgrounds: [] }

function warmupFor(...presets: readonly LivePresetSummary[]): BackgroundWarmup {
  const panel = () => ({ getTab: () => undefined }) as unknown as Panel
  const installer = new DependencyInstaller(panel)
  const onChange = () => bridge.journal.push('cards')
  return new BackgroundWarmup({ presets: () => presets, panel, installer, onChange })
}

beforeEach(() => {
  // Only the date is faked, so real timers and promises still run.
  vi.useFakeTimers({ toFake: ['Date'] })
  bridge.reset({ cpListBackgrounds: there, cpImportAssets: { success: true, results: [] } })
  // Vitest runs a function returned from `beforeEach` as cleanup after the test.
  return () => vi.useRealTimers()
})

test('backgrounds that VTube Studio has are not installed again, and are checked only every ten minutes', async () => {
  const warmup = warmupFor(presetOf([night]), presetOf([night]))
  // These are steps, not times: the calls happen at minutes 0, 9 and 11. At 9 the check is still
  // fresh, at 11 it is too old.
  for (const minutes of [0, 9, 2]) {
    vi.setSystemTime(Date.now() + minutes * 60_000)
    expect(await warmup.kickoffLocalBackgroundWarmup()).toEqual({ refreshDomains: [] })
  }
  // Two checks, each between two card updates; the call at minute 9 adds nothing.
  expect(bridge.journal).toEqual(['cards', 'cpListBackgrounds', 'cards', 'cards', 'cpListBackgrounds', 'cards'])
})

test('missing backgrounds are installed once for simultaneous callers, and looked for again while they are missing', async () => {
  // The first installation leaves the background missing, so nothing is remembered as verified and
  // the later call starts over.
  bridge.answers.cpListBackgrounds = [none, none, none, there]
  const warmup = warmupFor(presetOf([night]))
  // The second call begins before the first ends, so it joins that run and adds no requests.
  const both = [warmup.kickoffLocalBackgroundWarmup(), warmup.kickoffLocalBackgroundWarmup()]
  expect(warmup.isRunning).toBe(true)
  await Promise.all(both)
  await warmup.kickoffLocalBackgroundWarmup()
  expect(bridge.calls.map(([name]) => name)).toEqual([
    'cpListBackgrounds',
    'cpImportAssets',
    'cpListBackgrounds',
    'cpListBackgrounds',
    'cpImportAssets',
    'cpListBackgrounds',
  ])
})

// Without presets the result is null. Presets with other assets only give an empty plan, which
// also ends before any card update.
test('presets without backgrounds send no request to VTube Studio', async () => {
  expect(await warmupFor().kickoffLocalBackgroundWarmup()).toBeNull()
  await warmupFor(presetOf([assetOf('items', 'hat.png')])).kickoffLocalBackgroundWarmup()
  expect(bridge.journal).toEqual([])
})
