/*
 * Works the control panel with clicks and page expressions, then reads the outcome from the
 * simulated VTube Studio or from the page. `usePanel` hands over simulator, launcher and user in a
 * callback, so the helpers look at these variables only when they are called. Effects arrive late,
 * which is why steps wait with `eventually` before the next one relies on them.
 */
import { cpSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import type { Launcher } from './launcher.ts'
import { eventually, type OpenPanel, usePanel } from './panel.ts'

/** A streamer uses cameras, backgrounds and wind, also while VTube Studio restarts. */

let vts: SimulatedVts
let launcher: Launcher
let user: OpenPanel['user']
usePanel('cameras', opened => {
  ;({ vts, launcher, user } = opened)
})

const page = (expression: string) => launcher.evaluate(expression)
const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)
const onStage = async () => (await vts.state()).model
/**
 * Rounding allows an exact comparison after a gradual move. Without a model the result is NaN,
 * which is neither equal to, above nor below any expected size.
 */
const size = async () => Math.round((await onStage())?.position.size ?? Number.NaN)
const background = async () => (await vts.state()).background

/**
 * Waits until VTube Studio reports the size, because a camera that is saved next is expected to
 * hold it.
 */
async function move(to: number): Promise<void> {
  await page(`apiService.cpMoveModel({ size: ${to}, time: 0 })`)
  await eventually(size).toBe(to)
}

async function saveCamera(name: string, seconds: string): Promise<void> {
  await user.clickOn('[data-cp-action=create-camera]')
  // Typing goes to whatever has the focus, so the name field must have it first.
  await eventually(() => page('document.activeElement.id')).toBe('cp-camera-name')
  await user.type(name)
  await page(`document.querySelector('#cp-camera-time').value = ${seconds}`)
  await user.press('Enter')
  await eventually(() => page(`document.querySelector('.cp-cam-card[title="${name}"]') !== null`)).toBe(true)
}

test('a saved camera brings the model back, a stop leaves it half-way, another body type changes it', async () => {
  await move(-40)
  // Let the move take so long that even a busy computer can click during it
  await saveCamera('<b>Far</b>', '12')
  await move(0)
  await saveCamera('Near', '0.1')

  await user.clickOn('.cp-cam-card[title^="<b>"] .cp-card-name')
  // The camera leads from 0 to -40 in 12 seconds. Below -2 the move has begun, and most of its
  // time is left for the click on stop.
  await eventually(size).toBeLessThan(-2)
  await user.clickOn('[data-cp-action=stop-camera]')
  await eventually(toasts).toContain('Camera execution stopped')
  const stoppedAt = await size()
  expect(stoppedAt).toBeGreaterThan(-40)
  await user.clickOn('.cp-cam-card[title=Near] .cp-card-name')
  await eventually(toasts).toContain('Camera restored')
  // Read once, without waiting: the toast may appear only after the move back to 0 has ended.
  expect(await size()).toBe(0)

  await user.clickOn('[data-cp-action=global-body-type]')
  await user.clickOn('.cp-body-presets > :nth-child(4)')
  await user.clickOn('.cp-dialog-btn.primary')
  await user.clickOn('.cp-cam-card[title=Near] .cp-card-name')
  await eventually(size).toBe(-15)
})

test('every background says what it costs, and comes with one click', async () => {
  const card = (name: string) => `.cp-bg-card[data-bg-name="${name}"]`
  const cost = (name: string) => page(`document.querySelector('${card(name)} .cp-card-file')?.textContent ?? ''`)
  await page(`controlPanelPage._switchTab('backgrounds')`)
  await eventually(() => cost('snowy night')).toBe('Reloads the model')
  expect(await cost('beach')).toBe('')

  await user.clickOn(`${card('beach')} .cp-card-name`)
  await eventually(background).toBe('beach')
  await user.clickOn(`${card('snowy night')} .cp-card-name`)
  // Viewers don't see the model while it is being reloaded
  const isCalledLive = () => page(`document.querySelector('.cp-model .badge-live') !== null`)
  // Has to be seen before the wait for `true` below, which could otherwise pass on the badge from
  // before the reload.
  await eventually(isCalledLive).toBe(false)
  await eventually(background).toBe('snowy night')
  await eventually(() => page(`document.querySelector('.cp-bg-card.active')?.dataset.bgName`)).toBe('snowy night')
  await eventually(isCalledLive).toBe(true)

  cpSync(path.join(vts.folders.backgrounds, 'beach.png'), path.join(vts.folders.backgrounds, '50% #1.png'))
  await user.clickOn('[data-cp-action=refresh-backgrounds]')
  await eventually(() => cost('50% #1')).toBe('Restarts VTube Studio')
  await user.clickOn(`${card('50% #1')} .cp-card-name`)
  await eventually(() => page(`document.querySelector('.dialog-title')?.textContent`)).toMatch(/^Restart VTube Studio/)
  expect(vts.runs().starts).toHaveLength(1)
  await user.clickOn('.dialog .btn-primary')
  // The state may be unreadable during the restart; null then counts as "not yet" and the waiting
  // goes on.
  await eventually(() => background().catch(() => null)).toBe('50% #1')
  await eventually(() => cost('50% #1')).toBe('')
  expect(vts.runs().starts).toHaveLength(2)
})

test('the wind blows until it is switched off, and comes back with VTube Studio', async () => {
  const pill = '.cp-physics-wind-pill > .icon'
  // Without a model, or while VTube Studio is down, this counts as calm instead of failing.
  const blows = async () =>
    ((await onStage().catch(() => null))?.physicsOverrides ?? []).some(({ value }) => value === 45)
  await user.clickOn(pill)
  await eventually(blows).toBe(true)
  await vts.quit()
  await vts.start()
  await eventually(blows).toBe(true)
  await user.clickOn(pill)
  await eventually(blows).toBe(false)
  // One calm reading could fall just before the wind is set again, so a second one follows after
  // 1.5 seconds.
  await new Promise(resolve => setTimeout(resolve, 1500))
  expect(await blows()).toBe(false)
})
