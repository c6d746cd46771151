/*
 * Checks which background counts as being on stage after reported changes, a lost connection and
 * two reconnects. The spy has to be in place before BackgroundOnStage is constructed, because the
 * constructor registers the listener that `show` calls.
 */
import { expect, test, vi } from 'vitest'
import type { BackgroundEntry } from '../../../../bridge/control-panel.ts'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

import { apiService } from '../../../services/api-service.ts'
import { BackgroundOnStage } from './background-on-stage.ts'

test('the background that VTube Studio names last is on stage, until another VTube Studio starts', async () => {
  const changes = vi.spyOn(apiService, 'onBackgroundChange')
  const onStage = new BackgroundOnStage(() => {})
  const show = (name: string) => changes.mock.calls.forEach(([listener]) => void listener(name))
  const lit = () => ['beach', 'city'].filter(nameNoExt => onStage.is({ nameNoExt } as BackgroundEntry)).join()

  expect(lit()).toBe('')
  show('beach')
  show('city')
  expect(lit()).toBe('city')
  onStage.disconnect()
  expect(lit()).toBe('')
  // A start one minute before the report means the same VTube Studio is still running, so 'city'
  // is kept.
  bridge.answers.checkVtsRunning = { success: true, vts_running: true, vts_started_at: Date.now() - 60_000 }
  await onStage.reconnect()
  expect(lit()).toBe('city')
  // A start later than the last report stands for a restart, which makes the remembered name
  // outdated.
  bridge.answers.checkVtsRunning = { success: true, vts_running: true, vts_started_at: Date.now() + 60_000 }
  await onStage.reconnect()
  expect(lit()).toBe('')
})
