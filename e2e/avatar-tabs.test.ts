/*
 * Drives the control panel in a running launcher against a simulated VTube Studio, and compares
 * what the page shows with what the simulator has on stage or on disk. Tests click and type
 * through `user`, read the page through `page`, and ask `vts` for the real state. They share one
 * launcher and one simulator and build on each other: the loaded model and the chosen colours
 * carry over, so their order matters.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher } from './launcher.ts'
import { eventually, type OpenPanel, usePanel } from './panel.ts'

/** A streamer changes expressions, hair and eyes while live, and VTube Studio sometimes refuses. */

let vts: SimulatedVts
let launcher: Launcher
let user: OpenPanel['user']
// The three variables are empty until this callback runs, so they may be read only inside tests
// and helpers, not while the module loads.
usePanel('expressions', opened => {
  ;({ vts, launcher, user } = opened)
})

test('a click shows the expression, and the cards follow what happens in VTube Studio', async () => {
  await eventually(() => page(`document.querySelectorAll('.cp-expression-card').length`)).toBe(10)
  await user.clickOn(card('Tears'))
  // Read without waiting: the card has to light up with the click itself, while the model may
  // follow later.
  expect(await lit()).toEqual(['Tears'])
  await eventually(shown).toEqual(['tears.exp3.json'])
  await vts.user.pressHotkey('Blush')
  // The list follows the order of the cards on the page, not the order of activation, so Blush
  // comes before Tears.
  await eventually(lit).toEqual(['Blush', 'Tears'])
  await user.clickOn('[data-cp-action=deactivate-all]')
  await eventually(lit).toEqual([])
  expect(await shown()).toEqual([])
})

test('where VTube Studio refuses, is silent or gone, the card goes dark again and the user learns why', async () => {
  const failsWith = async (reason: RegExp) => {
    await user.clickOn(card('Angry'))
    await eventually(toasts).toContainEqual(expect.stringMatching(reason))
    expect(await lit()).toEqual([])
    // Without this, the pattern `/./` of the second call would already match the toast left by the
    // first.
    await page(forgetMessages)
  }
  await vts.addFault('HotkeyTriggerRequest', { answer: 205 })
  // In the hard mood, VTube Studio may refuse only after the timeout
  await failsWith(process.env.VTS_MOOD ? /^Close the open settings|timed out/ : /^Close the open settings/)
  await vts.addFault('HotkeyTriggerRequest', { answer: 'none' })
  await failsWith(/./)
  await vts.quit()
  await clickInVain(card('Angry'))
  await eventually(lit).toEqual([])
  await vts.start()
  // Each attempt may click again, as a click made too early after the start is lost.
  await eventually(async () => {
    // The card goes dark again while VTube Studio doesn't answer yet. A click on a lit card would turn the expression off
    if ((await lit()).length === 0) await user.clickOn(card('Angry'))
    return shown()
  }).toEqual(['angry.exp3.json'])
})

test('Escape can be a key also where the guide after a launch asks for it', async () => {
  // `void` drops the result of the call, so that the test can go on while the guide is open.
  await page(`void globalModelOnboarding.handleAfterLaunch({ sourceType: 'encrypted' })`)
  await eventually(() => page(`document.querySelector('.hotkey .btn-primary') !== null`)).toBe(true)
  await user.clickOn('.hotkey .btn-primary')
  await user.clickOn('#cp-key-1')
  await user.press('Escape')
  // While a key field has the focus, Escape is entered as a key and must not close the dialog or
  // the guide behind it.
  expect(await page(`document.querySelector('#cp-key-1').value`)).toBe('Esc')
  // Both are closed here, since the next test clicks on a card of the page below.
  await user.clickOn('.cp-dialog-btn.cancel')
  await user.clickOn('.dialog-guide .btn-ghost')
})

test('new keys come with a reload of the model, and a folder belongs to its model', async () => {
  await user.clickOn(`${card('Angry')} [data-cp-action=edit-keys]`)
  await eventually(() => page(`document.querySelector('#cp-key-1') !== null`)).toBe(true)
  const keys = `[...document.querySelectorAll('.cp-key-slot input')].map(({ value }) => value)`
  const dialog = () => page(`document.querySelector('.cp-dialog').textContent`)
  await user.press('Control+1')
  expect(await page(keys)).toEqual(['Ctrl', '1', ''])
  // The `s` flag lets `.*` run across line breaks in the dialog's text.
  expect(await dialog()).toMatch(/Ctrl \+ 1.*Already used by: Heart eyes/s)
  // A new key press replaces the whole combination: `Ctrl` and `1` both go, and the warning goes
  // with them.
  await user.press('6')
  expect(await page(keys)).toEqual(['6', '', ''])
  expect(await dialog()).not.toContain('Already used')
  // VTube Studio doesn't know the Enter key. The message about it is closed with the same key
  await page(forgetMessages)
  await user.press('Enter')
  await page(`document.querySelector('dialog .toast').focus()`)
  await user.press('Enter')
  await eventually(toasts).toEqual([])
  // The toast had the focus. The field needs it back, because the event below is sent to the
  // active element.
  await user.clickOn('#cp-key-1')
  // The key is released while another program has the focus
  await page(`document.activeElement.dispatchEvent(
    new KeyboardEvent('keydown', { code: 'ControlLeft', ctrlKey: true, bubbles: true }))`)
  await user.press('Tab')
  // No keyup followed the Control key, yet Tab is neither recorded nor joined to it.
  expect(await page(keys)).toEqual(['Ctrl', '', ''])
  await user.clickOn('#cp-key-1')
  await user.press('Escape')
  // A second Escape must stay in the field too; if it closed the dialog, the primary button
  // clicked next would be gone.
  await user.press('Escape')
  await user.clickOn('.cp-dialog-btn.primary')
  await user.clickOn('[data-cp-action=apply-keys]')
  await eventually(toasts).toContain('Changes applied')
  expect(await page(`document.querySelector('.cp-reload-bar')`)).toBeNull()
  // The file holds VTube Studio's name `Escape`, while the card shows the short `Esc`.
  expect(keyOf('Angry')).toBe('Escape')
  await eventually(() => page(`document.querySelector('${card('Angry')} .cp-card-keys').textContent.trim()`)).toBe(
    'Esc',
  )

  // The folder is stored under the ID of the model on stage, Inky, so it may not appear once
  // Nimbus is loaded.
  await page(
    `controlPanelPage.getTab('expressions')._folderStore.createFolder(controlPanelPage.modelInfo.modelID, 'Look')`,
  )
  await page(`controlPanelPage.getTab('expressions').redraw()`)
  await vts.user.loadModel('Nimbus')
  await user.clickOn('.cp-btn-refresh')
  await eventually(() => page(`document.querySelector('.cp-model-name').textContent`)).toBe('Nimbus')
  expect(await page(`document.querySelectorAll('.cp-folder-card').length`)).toBe(0)
})

test('a model wears its own colours, whatever happens in between', async () => {
  await vts.user.loadModel('Inky')
  await page(`controlPanelPage.refresh().then(() => controlPanelPage._switchTab('modelStyles'))`)
  await eventually(styledModel).toBe('Inky')
  // In decimal, 5f b7 ff is 95 183 255, the form in which `tints` reports it.
  await user.clickOn(`${group('hair.bangs')} [data-color="#5fb7ff"]`)
  await eventually(tints).toEqual({ HairBangs: '95 183 255' })
  // Imitates dragging in the colour picker: 89 input events from #000010 to #000098, then one
  // change event. The last digits are read as hexadecimal, so blue ends at 0x98, which is 152.
  await page(`(() => {
    const input = document.querySelector('${group('eye.left')} [type=color]')
    for (let step = 10; step < 99; step += 1) {
      input.value = '#0000' + step
      input.dispatchEvent(new Event('input', { bubbles: true }))
    }
    input.dispatchEvent(new Event('change', { bubbles: true }))
  })()`)
  await eventually(tints).toEqual({ HairBangs: '95 183 255', IrisL: '0 0 152' })
  // Far fewer requests than input events: the steps in between must not all be sent, but the last
  // one has to arrive.
  expect(vts.requests('ColorTintRequest').length).toBeLessThan(8)

  await vts.user.loadModel('Nimbus')
  await user.clickOn('.cp-btn-refresh')
  await eventually(styledModel).toBe('Nimbus')
  expect(await tints()).toEqual({})
  await vts.quit()
  // The status element can be absent when the panel is covered, and the missing value then counts
  // as `covered`.
  await eventually(async () => (await status()) ?? 'covered').toMatch(/disconnected|covered/)
  await clickInVain('[data-action=refresh-model-style-catalog]')
  await vts.start()
  await vts.user.loadModel('Inky')
  // Nobody clicks after the restart; loading the model is enough to bring its colours back.
  await eventually(tints).toEqual({ HairBangs: '95 183 255', IrisL: '0 0 152' })
})

test('a colour that VTube Studio does not take is not called applied, and comes later', async () => {
  // While no model was loaded, the panel may have switched to the models tab
  await page(`controlPanelPage.refresh().then(() => controlPanelPage._switchTab('modelStyles'))`)
  await eventually(styledModel).toBe('Inky')
  // The live bridge goes on sending the earlier colours too
  await vts.addFault('ColorTintRequest', { answer: 2, times: 'always' })
  await user.clickOn(`${group('hair.bangs')} [data-color="#ff7a9e"]`)
  await eventually(status).toBe('degraded')
  // Checked only once the status is `degraded`, so that the failed request has already been
  // noticed.
  expect(await tints()).not.toMatchObject({ HairBangs: '255 122 158' })
  await vts.clearFaults()
  // The refused colour arrives without another click, as soon as the faults are cleared.
  await eventually(tints).toMatchObject({ HairBangs: '255 122 158' })
  await eventually(status).toBe('active')
  await user.clickOn('[data-action=disable-all-model-style-groups]')
  await eventually(tints).toEqual({})
})

/**
 * The helpers below are constants declared after the tests that use them. This works because test
 * bodies run only after the whole module has loaded.
 */
const page = (expression: string) => launcher.evaluate(expression)

/** Clicks while VTube Studio is closed. The panel may notice that first, and then covers all tabs with a message. */
async function clickInVain(selector: string): Promise<void> {
  // The `?.` is needed because the element may already have been replaced by the message.
  await page(`document.querySelector('${selector}')?.click()`)
  await eventually(() => page('document.body.innerText')).toMatch(/connection lost|VTube Studio is not running/)
}

const card = (name: string) => `.cp-expression-card[title="${name}"]`
/**
 * `%3A` is an encoded colon, so `hair.bangs` finds the group whose key is `standard:hair.bangs`.
 */
const group = (key: string) => `[data-style-group="standard%3A${key}"]`

const lit = () =>
  page(`[...document.querySelectorAll('.cp-expression-card.active')].map(({ title }) => title)`) as Promise<string[]>

const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)
const styledModel = () => page(`document.querySelector('.cp-style-model')?.textContent`)
const status = () => page(`document.querySelector('#cp-model-style-status')?.dataset.state`)

/**
 * Asks the simulator rather than the page. With no model loaded, the result is an empty list.
 */
async function shown() {
  const { expressions = {} } = (await vts.state()).model ?? {}
  return Object.keys(expressions).filter(file => expressions[file])
}

/**
 * Leaves out alpha and mix, so expectations here cover only red, green and blue.
 */
async function tints() {
  const { tints: all = {} } = (await vts.state()).model ?? {}
  return Object.fromEntries(Object.entries(all).map(([mesh, { r, g, b }]) => [mesh, `${r} ${g} ${b}`]))
}

/**
 * Reads the file anew at each call, so it proves that the key was saved and not just shown.
 */
function keyOf(hotkey: string): unknown {
  const file = JSON.parse(readFileSync(path.join(vts.folders.models, 'Inky', 'Inky.vtube.json'), 'utf8'))
  return file.Hotkeys.find(({ Name }: { readonly Name: string }) => Name === hotkey).Triggers.Trigger1
}
