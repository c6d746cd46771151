/*
 * Clicks on expression cards in the launcher, in turns with a plugin that sends the same hotkey
 * request directly. Either way the sender returns the time at which it began, and the simulated
 * VTube Studio supplies the time of arrival. The cards have to be opened first, since this also
 * yields the ids of the hotkeys to trigger.
 */
import { startLauncher, startSimulatedVts } from '../../../e2e/launcher.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { signedInPlugin } from '../../../simulators/vts/test-plugin.ts'
import { type Comparison, measureInTurns } from './comparison.ts'

const request = 'HotkeyTriggerRequest'

/**
 * Measures the time from the click on one of 1,000 expression cards until VTube Studio gets the request, compared with
 * a direct request.
 */
export async function measureClick(): Promise<readonly Comparison[]> {
  const vts = await startSimulatedVts()
  const launcher = await startLauncher({ vtsRoot: vts.folder })
  const plugin = await signedInPlugin(vts.port)
  const hotkeyIDs = (await launcher.evaluate(openExpressions)) as string[]
  let turn = 0
  // Clears the list before sending, so that the first request in it belongs to this turn. Goes
  // round the ids: with three of them, turns 1, 2 and 3 take the second, third and first.
  const arrivalAfter = async (send: (hotkeyID: string) => Promise<unknown>) => {
    vts.clearLists()
    turn += 1
    const began = Number(await send(hotkeyIDs[turn % hotkeyIDs.length] ?? ''))
    // Waiting in steps of 5 ms doesn't blur the result, which uses the recorded time of the
    // request.
    while (vts.requests(request).length === 0) await delay(5)
    // VTube Studio refuses to trigger a hotkey again for a moment
    await delay(100)
    return (vts.requests(request)[0]?.time ?? 0) - began
  }
  const times = await measureInTurns(
    50,
    () => arrivalAfter(hotkeyID => launcher.evaluate(clickOn(hotkeyID))),
    () =>
      arrivalAfter(async hotkeyID => {
        const began = Date.now()
        await plugin.ask(request, { hotkeyID })
        return began
      }),
  )
  await plugin.close()
  await launcher.close()
  await vts.stop()
  return [{ what: 'click on a card, until VTube Studio has it', unit: 'ms', ...times, aim: { more: 5 } }]
}

/**
 * The 1,000 added cards copy the first expression under invented ids and only fill the page. Just
 * the model's own ids are returned, so that the clicks trigger hotkeys it really has.
 */
const openExpressions = `(async () => {
  controlPanelPage.currentTab = 'expressions'
  await controlPanelPage.enterControlPanel()
  const own = controlPanelPage.hotkeys.filter(({ type }) => type === 'ToggleExpression')
  const others = Array.from({ length: 1000 }, (_, index) => ({ ...own[0], hotkeyID: 'other' + index }))
  controlPanelPage.hotkeys.push(...others)
  controlPanelPage.getTab('expressions').redraw()
  return own.map(({ hotkeyID }) => hotkeyID)
})()`

/**
 * Reads the clock inside the page, right before the click, so that the way from this process to
 * the page isn't counted.
 */
const clickOn = (hotkeyID: string) => `(() => {
  const began = Date.now()
  document.querySelector('[data-hotkey-id="${hotkeyID}"]').click()
  return began
})()`
