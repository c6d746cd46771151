/*
 * Clicks through effect presets, the effect editor and the lights of the control panel, and
 * compares what the page shows with the state the simulated VTube Studio holds. `usePanel` hands
 * over the simulator, the launcher and the user, which the tests and the small readers at the end
 * share. Those readers evaluate expressions in the page or look into `vts.state()`, and
 * `eventually` polls them. Faults are added just before the click they should hit, and old
 * messages are closed first, so that a match proves a new one. The tests run in order on the same
 * presets.
 */
import { expect, test } from 'vitest'
import { findEffectConfig } from '../simulators/vts/effect-definitions.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher } from './launcher.ts'
import { eventually, type OpenPanel, usePanel } from './panel.ts'

/** A streamer changes the screen effects and the light on the model. */

let vts: SimulatedVts
/**
 * Filled by the callback of `usePanel`, so it may be read only inside tests and helpers that run
 * after it.
 */
let launcher: Launcher
let user: OpenPanel['user']
usePanel('postfx', opened => {
  ;({ vts, launcher, user } = opened)
})

test('a click switches an effect preset on, another one ends all effects, and refused effects aren’t shown as on', async () => {
  // The preset cards are drawn some time after the panel opens, so a click before this could find
  // nothing.
  await eventually(() => page(`document.querySelectorAll('.cp-pp-preset-card').length`)).toBe(2)
  await user.clickOn(preset('Warm evening'))
  await eventually(shown).toBe('🟢 ON | Warm evening')
  expect((await vts.state()).effects).toMatchObject({ on: true, preset: 'Warm evening' })

  await closeToasts()
  await vts.addFault('PostProcessingUpdateRequest', { answer: 1200 })
  // The request is refused, so the status must stay on the preset that really is on. It is read
  // only after the message has appeared, when the outcome is known.
  await user.clickOn(preset('Dreamy glow'))
  await eventually(toasts).toContainEqual(expect.stringMatching(/^Close the open settings/))
  expect(await shown()).toBe('🟢 ON | Warm evening')

  await closeToasts()
  // With `always` no such request gets an answer until `clearFaults`, so repeated attempts fail
  // too.
  await vts.addFault('PostProcessingUpdateRequest', { answer: 'none', times: 'always' })
  await user.clickOn('[data-cp-action=deactivate-all-postfx]')
  await eventually(toasts).toContainEqual(expect.stringMatching(/connection lost/))
  await vts.clearFaults()
  expect(await shown()).toBe('🟢 ON | Warm evening')

  // Warm evening is still on, so a click on its card switches it off instead of on.
  await user.clickOn(preset('Warm evening'))
  await eventually(shown).toBe('⚫ OFF')
  expect((await vts.state()).effects.values).toMatchObject({ 'color_grading-strength': '0' })
})

test('the editor shows each change on air, saves it under a name, and leaves viewers what was saved', async () => {
  await user.clickOn(`${card('Dreamy glow')} [data-cp-action=edit-postfx-preset]`)
  await eventually(() => page(`document.querySelector('#pp-Bloom_Strength')?.value`)).toBe('0.8')
  // Empties the recorded requests, so that the count below covers the slider alone.
  vts.clearLists()
  // Setting `value` from a script fires no event, so each step sends its own `input`, as a drag
  // would. The 61 steps are at least 5 ms apart, and the elapsed time is returned because timers
  // may run late.
  const milliseconds = await page(`(async () => {
    const began = performance.now()
    const slider = document.querySelector('#pp-Bloom_Strength')
    for (let step = 0; step <= 60; step += 1) {
      slider.value = step / 100
      slider.dispatchEvent(new Event('input', { bubbles: true }))
      await new Promise(resolve => setTimeout(resolve, 5))
    }
    return performance.now() - began
  })()`)
  // Steps in between may be skipped, but the last one, 60 / 100 = 0.6, has to arrive.
  await eventually(strength).toBe('0.6')
  // Allows about one request per 80 ms and a few extra. If the drag took 400 ms, the limit is 400
  // / 80 + 3 = 8, so at most 7 requests for 61 steps.
  expect(vts.requests('PostProcessingUpdateRequest').length).toBeLessThan(Number(milliseconds) / 80 + 3)

  await page(`document.querySelector('[name=cp-pp-effect][value=SimpleOverlay]').click()`)
  await user.clickOn('[data-effect-id=SimpleOverlay] .cp-pp-file > .btn')
  await eventually(() => page(`document.querySelectorAll('.cp-pp-choice').length`)).toBeGreaterThan(2)
  await user.clickOn('.cp-pp-choice[data-file-name="beach.png"]')
  await eventually(async () => (await vts.state()).effects.values['simple_overlay-texture_file']).toBe('beach.png')

  await user.clickOn('[data-cp-action=save-postfx-preset]')
  await eventually(() => page('document.activeElement.placeholder')).toBe('Enter preset name')
  await user.type('On air')
  await user.press('Enter')
  await eventually(() => page(`document.querySelector('${card('On air')}') !== null`)).toBe(true)
  await eventually(shown).toBe('🟢 ON | On air')
  // Cleared after the save, so that any request found below was caused by closing the editor.
  vts.clearLists()
  await user.clickOn('[data-cp-action=close-postfx-editor]')
  await eventually(() => page(`document.querySelector('.cp-pp-editor')`)).toBeNull()
  // What is on air is already what was saved, so closing has nothing to put back and sends
  // nothing.
  expect([await strength(), await shown(), vts.requests('PostProcessingUpdateRequest')]).toEqual([
    '0.6',
    '🟢 ON | On air',
    [],
  ])

  // A click on the icon counts as a click on the card
  await user.clickOn(`${card('On air')} .cp-pp-icon`)
  // On air was the active preset, so the click switches it off and the strength falls to 0.
  await eventually(strength).toBe('0')
})

test('each control of an effect shows the value in VTube Studio and changes it', async () => {
  await user.clickOn(`${card('Dreamy glow')} [data-cp-action=edit-postfx-preset]`)
  await eventually(() => page(`document.querySelector('#pp-Bloom_Strength') !== null`)).toBe(true)
  expect(await page(`document.querySelector('.cp-pp-editor h2').textContent`)).toBe('Effect Editor — Dreamy glow')
  // One control of each kind: two numbers, a checkbox and a colour. The second entry is code that
  // is pasted into the page, where `control` is the element.
  for (const [id, change] of [
    ['Bloom_MainIntensity', 'control.value = 0.25'],
    ['Bloom_Quality', 'control.value = 3'],
    ['Bloom_StreakVertical', 'control.checked = !control.checked'],
    ['Bloom_MainColorTint', `control.value = '#12ab56'`],
  ] as const) {
    // The page names a control by its effect config, VTube Studio by the `internalID` of that
    // config. Both sides are compared as strings, so a colour held as `12AB56FF` becomes
    // `#12ab56`.
    const inVts = async () => asInput((await vts.state()).effects.values[findEffectConfig(id)?.internalID ?? ''])
    const control = `document.querySelector('#pp-${id}')`
    // A checkbox has its state in `checked`, not in `value`, so it is turned into `true` or
    // `false` as text.
    const shownHere = () => page(`${control}.type === 'checkbox' ? String(${control}.checked) : ${control}.value`)
    const before = await inVts()
    expect(await shownHere(), id).toBe(before)
    await page(`(control => (${change}, control.dispatchEvent(new Event('change', { bubbles: true }))))(${control})`)
    // Read back from the page, because the browser may adjust a value that is set on a field.
    const wanted = await shownHere()
    // Without this, a change that altered nothing would pass the comparison below.
    expect(wanted, id).not.toBe(before)
    await eventually(inVts).toBe(wanted)
  }
  // The changes were not saved this time, so a dialog has to be confirmed before the editor goes
  // away.
  await user.clickOn('[data-cp-action=close-postfx-editor]')
  await user.clickOn('.cp-dialog-btn.primary')
  await eventually(() => page(`document.querySelector('.cp-pp-editor')`)).toBeNull()
})

/** The page's colour fields have no opacity. */
const asInput = (value = '') => (/^[0-9a-f]{8}$/i.test(value) ? `#${value.slice(0, 6).toLowerCase()}` : value)

test('a light of the user gets to VTube Studio with a reload of the model, and is only called on when it is', async () => {
  await user.clickOn('.cp-co-new-custom')
  await eventually(() => page('document.activeElement.id')).toBe('cp-co-name')
  await user.type('Lantern')
  // The click comes before the launcher knows whether the model has to be reloaded
  await vts.addFault('HotkeysInCurrentModelRequest', { delay: 1500 })
  await user.press('Enter')
  await eventually(toasts).toContain('Saved')
  await user.clickOn('.cp-co-toggle-panel')
  await user.clickOn(light('Lantern'))
  await eventually(lit).toEqual(['Lantern'])
  expect((await vts.state()).overlay).toMatchObject({ active: true, colorAvgG: 159 })

  await closeToasts()
  await vts.configure({ overlaySilence: 1500 })
  // The button is disabled while a light is being applied, so the next click waits for it.
  await eventually(() => page(`document.querySelector('.cp-co-toggle-panel').disabled`)).toBe(false)
  await user.clickOn(light('Overlay off'))
  // Checked straight after the click: the old light stays marked until the new one has really
  // arrived, 1.5 s of silence later.
  expect(await lit()).toEqual(['Lantern'])
  await eventually(lit).toEqual(['Overlay off'])
  expect((await vts.state()).overlay).toMatchObject({ colorAvgG: 255 })

  await eventually(() => page(`document.querySelector('.cp-co-toggle-panel').disabled`)).toBe(false)
  await closeToasts()
  await vts.addFault('HotkeyTriggerRequest', { answer: 205 })
  await user.clickOn(light('Lantern'))
  await eventually(toasts).toContainEqual(expect.stringMatching(/^Close the open settings/))
  expect(await lit()).toEqual(['Overlay off'])
})

const page = (expression: string) => launcher.evaluate(expression)

/**
 * The name stands in double quotes, so the selector fits into the single-quoted strings of the
 * page expressions.
 */
const card = (name: string) => `.cp-pp-preset-card[data-preset-name="${name}"]`
const preset = (name: string) => `${card(name)} .cp-card-name`
const light = (name: string) => `.cp-co-name[title="${name}"]`

const shown = () => page(`document.querySelector('.cp-pp-status').innerText.trim()`)
/**
 * The elements are mapped to their titles in the page, since only plain data can come back from
 * `evaluate`.
 */
const lit = () =>
  page(`[...document.querySelectorAll('.cp-co-preset-card.active .cp-co-name')].map(({ title }) => title)`)
const strength = async () => (await vts.state()).effects.values['bloom-strength']

const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)
const closeToasts = () => page(forgetMessages)
