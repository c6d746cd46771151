/*
 * Tests the workflow tab of the control panel from building a show to playing it, with a simulated
 * VTS at the other end. All tests share one launcher, one VTS and one data folder, and they build
 * on each other: many work on the workflow that an earlier one left open. They act through real
 * input by `user`, through simulated events from `hands`, or through the tab's own methods, and
 * read the outcome from the page or from what the VTS has received. open() has to run before
 * page() or `user` is used, and the last test calls it again for its restart.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, keepSounds, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'
import { eventually } from './panel.ts'

const userData = mkdtempSync(path.join(os.tmpdir(), 'workflow-'))

let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  process.env.LAUNCHER_USER_DATA = userData
  // Imported only here, because a static import would be evaluated before the variable above is
  // set.
  const { welcomeWithShow } = await import('../simulators/shows/first-show.ts')
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  // Comes before open(), so that the launcher finds the show when it starts.
  welcomeWithShow(userData, vts.folder)
  await open()
})

beforeEach(async () => {
  await page(forgetMessages)
})

afterAll(async () => {
  await launcher?.close()
  // Counts the crashes during all tests and while the launcher closes, so it has to come after
  // close() and before the VTS stops.
  expect(vts.crashes()).toEqual([])
  await vts.stop()
  rmSync(userData, { recursive: true, force: true })
})

test('a new user finds a show without missing assets, and one click plays it', async () => {
  // Waits for the clips first, since a timeline that is still empty would have no missing ones
  // either.
  await eventually(() => page(`document.querySelectorAll('.cp-wf-timeline-clip').length`)).toBeGreaterThan(5)
  await eventually(() => page(`document.querySelectorAll('.cp-wf-timeline-clip.missing').length`)).toBe(0)
  await user.clickOn('.cp-wf-run')
  await eventually(() => page(`document.querySelector('.cp-wf-timeline-clip.is-running')?.dataset.clipKind`)).toBe(
    'step',
  )
  // Asks the VTS itself, so the show has to have an effect there and not only in the page.
  await eventually(async () => (await vts.state()).items.map(({ fileName }) => fileName)).toContain('guitar.png')
  expect(await page(`document.querySelector('.cp-wf-run').textContent`)).toContain('Stop')
  // The computed `translate` is a text such as "412.5px", from which parseFloat takes the
  // horizontal offset.
  expect(
    await page(`parseFloat(getComputedStyle(document.querySelector('.cp-wf-playhead')).translate)`),
  ).toBeGreaterThan(400)
  // A show displays messages only for failures
  expect(await page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)).toEqual([])
  await press(' ')
  await eventually(() => page(`document.querySelector('.cp-wf-run').textContent`)).toContain('Run')
  // The second click of a double click must not stop the show again
  await user.clickOn('.cp-wf-run', 2)
  await eventually(() => page(`controlPanelPage.getTab('workflow')._workflowRunning`)).toBe(true)
  // The next test starts a run of its own, so none may be left playing.
  await page(`controlPanelPage.getTab('workflow')._stopRun()`)
})

test('the list, the navigation and the Stop button say which workflow plays while another one is open', async () => {
  // Takes names only from direct children of a running element, in the order of the page: the
  // navigation comes before the list.
  const marked = () =>
    page(
      `[...document.querySelectorAll('.is-running > :is(.cp-wf-script-name, .nav-label)')].map(name => name.innerText)`,
    )
  const stopTitle = () => page(`document.querySelector('.cp-wf-run').title`)
  // The run isn't awaited, because it has to go on while another workflow is created and opened.
  // `played` keeps the id of the first one for the way back.
  await page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    globalThis.played = tab._currentScript().id
    void tab._runScript()
    tab._openScript(tab.store.createScript('Later').id)
  })()`)
  await eventually(marked).toEqual(['Workflows', 'Summer evening'])
  expect(await stopTitle()).toBe('Stop · Summer evening')
  // The workflow "Later" is the open one at this point, so it is the one deleted. The following
  // tests continue with the first show.
  await page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    tab._stopRun()
    tab.store.deleteScript(tab._currentScript().id)
    tab._openScript(played)
  })()`)
  await eventually(marked).toEqual([])
})

test('after a change of tabs, the view shows where a stopped show goes on', async () => {
  // Sets the playhead while the tab is still open, then leaves it, so the view has to find the
  // place again when it is drawn anew. The 12,000 ms return as "12.00s" in the button's title.
  await page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    tab.store.updateScript(tab._currentScript().id, { playheadMs: 12_000 })
    controlPanelPage._switchTab('items')
  })()`)
  await page(`controlPanelPage._switchTab('workflow')`)
  const isInSight = `(() => {
    const place = selector => document.querySelector(selector).getBoundingClientRect()
    const [head, list] = [place('.cp-wf-playhead'), place('#cp-wf-step-list')]
    return list.left < head.left && head.left < list.right
  })()`
  expect([await page(isInSight), await page(`document.querySelector('.cp-wf-run').title`)]).toEqual([
    true,
    'Plays from 12.00s. The Home key goes back to the beginning',
  ])
  // The focus is in the list after the user has chosen a workflow there
  await user.clickOn('.cp-wf-script-item.active')
  await press('Home')
  await eventually(() => page(`document.querySelector('.cp-wf-run').title`)).toBe('Plays from the beginning')
})

test('music that begins late is back in its place within seconds', async () => {
  await page(keepSounds)
  // The replacement puts the original back as soon as it is called, so only the first sound starts
  // 250 ms late.
  await page(`(() => {
    const { play } = HTMLMediaElement.prototype
    HTMLMediaElement.prototype.play = function () {
      HTMLMediaElement.prototype.play = play
      return new Promise(resolve => setTimeout(() => resolve(play.call(this)), 250))
    }
  })()`)
  await user.clickOn('.cp-wf-run')
  // Milliseconds by which the sound is behind the playhead: at 2000 ms with the sound at 1.75 s,
  // the lag is 250. NaN, before there is a sound, fails both comparisons below, so the polling
  // goes on.
  const lag = () =>
    page<number>(`heard[0] ? controlPanelPage.getTab('workflow')._run.playheadMs - 1000 * heard[0].currentTime : NaN`)
  // Makes sure that the sound really is late. Otherwise the next line would pass without any
  // correction.
  await eventually(lag).toBeGreaterThan(150)
  await eventually(lag).toBeLessThan(100)
  await page(`controlPanelPage.getTab('workflow')._stopRun()`)
})

test('a workflow is built from nothing with the mouse', async () => {
  await user.clickOn('.cp-wf-new-script')
  await user.clickOn('[data-module-id=expressions]')
  await page(`twice(cardOf('Blush'))`)
  // Reads as: selected, named Blush, starts at 0 ms, lasts 300 ms, in lane 1.
  expect(await clips()).toEqual(['*Blush 0+300 1'])
  // In this view, 120 px are one second. The card is dropped at 240 px (2000 ms) and dragged on by
  // 120 px to 3000 ms. Pulling its right edge by 60 px adds 500 ms to the 300.
  await page(`carry(cardOf('Angry'), '.cp-wf-lane-track', 240)`)
  await page(`drag(clipOf('Angry'), 120, 0)`)
  await page(`drag(clipOf('Angry') + ' .cp-wf-clip-resize-right', 60, 0)`)
  // With Ctrl, dragging makes a copy: the original stays at 0, and the copy lands 240 px further,
  // at 2000 ms, as the only selected clip.
  await page(`drag(clipOf('Blush'), 240, 0, { ctrlKey: true })`)
  expect(await clips()).toEqual(['Blush 0+300 1', 'Angry 3000+800 1', '*Blush 2000+300 1'])

  // A plain click moves no clip, and a click with Ctrl adds a clip to the selection
  await user.clickOn(await page<string>(`clipOf('Angry') + ' .cp-wf-clip-name'`))
  await page(`drag(clipOf('Blush'), 0, 0, { ctrlKey: true })`)
  expect(await clips()).toEqual(['*Blush 0+300 1', '*Angry 3000+800 1', 'Blush 2000+300 1'])
  // Drags from 360 px to 480 px on the ruler, which puts the playhead at 4000 ms. Pasting places
  // the first copied clip there and keeps the distances, so Blush goes from 0 to 4000 and Angry
  // from 3000 to 7000.
  await page(`drag('.cp-wf-time-ruler', 120, 0, {}, 360)`)
  await press('Control+c')
  await press('Control+v')
  expect((await clips()).slice(-2)).toEqual(['*Blush 4000+300 1', '*Angry 7000+800 1'])
  // The pasted clips are the selected ones, so the original three remain.
  await press('Delete')
  expect(await clips()).toHaveLength(3)

  await user.clickOn('.cp-wf-track-add-bottom')
  await eventually(() => page(`document.querySelectorAll('.cp-wf-lane').length`)).toBe(2)
  // Moves the clip straight down into the new lane. Its start must not change.
  await page(`drag(clipOf('Angry'), 0, 90)`)
  expect((await clips())[1]).toBe('*Angry 3000+800 2')
  // Deletes the second lane, and with it Angry, the only clip in there. This needs a confirmation,
  // which the next line gives.
  await page(`document.querySelectorAll('.cp-wf-track-delete')[1].click()`)
  await user.clickOn('.cp-dialog-btn.btn-danger')
  await eventually(clips).toEqual(['Blush 0+300 1', 'Blush 2000+300 1'])
})

test('a workflow is built from nothing with the keyboard, and played', async () => {
  await focus('.cp-wf-new-script')
  await press('Enter')
  await page(`document.querySelector(cardOf('Tears')).focus()`)
  await press('Control+Enter')
  await press('Control+Enter')
  await focus('#cp-wf-step-list')
  await press('Alt+ArrowRight')
  await press('Alt+ArrowDown')
  expect(await clips()).toEqual(['Tears 0+300 1', '*Tears 400+300 1'])
  // Goes from the selected second clip to the first and opens its form.
  await press('ArrowLeft')
  await press('Enter')
  await eventually(() => page(`document.activeElement.id`)).toBe('cp-wf-edit-name')
  // The form counts in seconds, so 2 becomes 2000 ms, just as 400 ms is shown as 0.40 further
  // down.
  await page(`document.querySelector('#cp-wf-edit-start').value = '2'`)
  await press('Enter')
  // The steps keep their order in the list although the first now starts later than the second.
  expect(await clips()).toEqual(['Tears 2000+300 1', 'Tears 400+300 1'])
  // Each step says what it does to its expression, in both views
  const changes = (step: string) =>
    page(`[...document.querySelectorAll('${step} .cp-wf-clip-module')].map(each => each.textContent)`)
  // The clip at 400 ms plays first and switches the expression on, and the one at 2000 ms switches
  // it off. The list has them the other way round.
  await eventually(() => changes('.cp-wf-timeline-clip')).toEqual(['off', 'on'])
  // Forgets earlier requests, so that the count below is one for each of the two clips.
  vts.clearLists()
  await press(' ')
  await eventually(() => vts.requests('HotkeyTriggerRequest').length).toBe(2)
  // Nobody stops this run: it has to end by itself after its last clip.
  await eventually(() => page(`controlPanelPage.getTab('workflow')._run === null`)).toBe(true)

  await focus('[data-view-mode=vertical]')
  await press('Enter')
  await eventually(() => changes('.cp-wf-row-title')).toEqual(['off', 'on'])
  await focus('#cp-wf-step-list')
  await press('ArrowDown')
  await press('ArrowDown')
  await press('Enter')
  // The second row is the clip at 400 ms, as the rows follow the order of the steps and not the
  // time.
  await eventually(() => page(`document.querySelector('#cp-wf-edit-start')?.value`)).toBe('0.40')
  await press('Escape')
})

test('a long workflow shows its steps wherever the user scrolls', async () => {
  // The 300 steps of 4 s follow each other without gaps, 20 minutes in all.
  await page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    const { id } = tab.store.createScript('Long')
    tab.store.updateScript(id, { steps: Array.from({ length: 300 }, (_, index) => ({ type: 'wait', startMs: index * 4000, durationMs: 4000 })) })
    tab._openScript(id)
  })()`)
  await user.clickOn('[data-view-mode=vertical]')
  // Gives the numbers of the rows that exist in the page at the moment, which are fewer than the
  // steps.
  const numbers = () =>
    page<string[]>(`[...document.querySelectorAll('.cp-wf-row-number')].map(row => row.textContent)`)
  await eventually(async () => (await numbers())[0]).toBe('1')
  await focus('#cp-wf-step-list')
  await press('End')
  await eventually(async () => (await numbers()).at(-1)).toBe('300')
  // The last row is there, but fewer than 50 of the 300 are, so rows far from the view aren't
  // rendered.
  expect((await numbers()).length).toBeLessThan(50)
  await user.clickOn('[data-view-mode=timeline]')
  // The name of a clip stays visible while its left edge is scrolled out
  await page(`document.querySelector('#cp-wf-step-list').scrollTo(20, 0)`)
  const left = (selector: string) => page<number>(`document.querySelector('${selector}').getBoundingClientRect().left`)
  // Measures from the clip's own left edge, so the result doesn't depend on where the list is in
  // the window.
  await eventually(async () => (await left('.cp-wf-clip-name')) - (await left('.cp-wf-timeline-clip'))).toBe(30)
})

test('a streamer follows a long show, sees that its music is lost, and tidies up', async () => {
  const targetId = await page(`controlPanelPage.hotkeys.find(({ name }) => name === 'Wave').hotkeyID`)
  const wave = { moduleId: 'expressions', type: 'expression', targetId, durationMs: 300 }
  // Steps 1 to 37 are in the first lane and the last three in the twelfth. With 300 ms each, the
  // change of lane comes at 37 × 300 = 11,100 ms, about two seconds after the playhead's start at
  // 9000 ms.
  const laneOf = (index: number) => `track_${index < 37 ? 1 : 12}`
  const steps = Array.from({ length: 40 }, (_, index) => ({ ...wave, startMs: index * 300, laneId: laneOf(index) }))
  const tracks = Array.from({ length: 12 }, (_, index) => ({ id: `track_${index + 1}` }))
  const audios = [{ id: 'lost', name: 'song', url: 'file:///nowhere/song.mp3', path: '/nowhere/song.mp3' }]
  // The data goes into the expression as JSON, which is valid there as an object literal.
  await page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    const { id } = tab.store.createScript('Waving')
    tab.store.updateScript(id, { ...${JSON.stringify({ tracks, steps, audios })}, playheadMs: 9000 })
    for (const name of ['Monday', 'Friday']) tab.store.createFolder(name)
    tab._uiState.timelineScale = 0.5
    tab._openScript(id)
  })()`)
  await eventually(() => page(`document.querySelector('.cp-wf-audio-clip .cp-wf-clip-time').textContent`)).toBe(
    'The file cannot be read',
  )

  // The last steps are in the twelfth lane, and the view scrolls along with the playhead by then
  const scrolled = () => page(`document.querySelector('#cp-wf-step-list').scrollTop`)
  await user.clickOn('.cp-wf-run')
  await eventually(scrolled).toBeGreaterThan(500)
  // Waits for the end of the show, since the next click on the same button would otherwise stop it
  // instead of starting a new run.
  await eventually(() => page(`controlPanelPage.getTab('workflow')._workflowRunning`)).toBe(false)

  // Puts the playhead back for the second run: 9000 ms at 300 ms a step leaves out the first 30
  // steps.
  await page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    tab._uiState.timelineScale = 0.12
    tab._currentScript().playheadMs = 9000
  })()`)
  await user.clickOn('[data-view-mode=vertical]')
  await user.clickOn('.cp-wf-run')
  // The show begins at the thirty-first of forty rows
  await eventually(scrolled).toBeGreaterThan(1000)
  await page(`controlPanelPage.getTab('workflow')._stopRun()`)

  const folders = () =>
    page<string[]>(
      `[...document.querySelectorAll('.cp-wf-folder-head .cp-wf-script-name')].map(name => name.textContent)`,
    )
  expect(await folders()).toEqual(['Monday', 'Friday'])
  // The first such button in the page belongs to Monday, which then changes places with Friday.
  await page(`document.querySelector('.cp-wf-folder-move[data-direction=down]').click()`)
  expect(await folders()).toEqual(['Friday', 'Monday'])

  // The user of the VTS loads this item, not a show, and the cleanup has to remove it as well.
  await vts.user.loadItem('mug.png')
  await user.clickOn('#cp-content [data-action=playback-cleanup-settings]')
  await user.clickOn('.cp-dialog-clear')
  await eventually(() => page(`document.querySelector('dialog')`)).toBeNull()
  // Items on their way out are still part of the state, so they don't count.
  await eventually(async () => (await vts.state()).items.filter(({ leaving }) => !leaving)).toEqual([])
})

test('a new workflow is in sight at the end of a long list, also after a visit to another tab', async () => {
  // Scroll beyond the rendered part of the list
  await page(`(() => {
    const { store } = controlPanelPage.getTab('workflow')
    while (store.listRootEntries().length < 48) store.createScript('Old')
  })()`)
  await user.clickOn('.cp-wf-new-script')
  // The item has to be the topmost element at a point within it, so being rendered isn't enough:
  // it fails when it is clipped, covered or outside the window. It may also be missing from the
  // page altogether, as the list renders only a part.
  const isInSight = `(() => {
    const active = document.querySelector('.cp-wf-script-item.active')
    if (!active) return false
    const { left, top, height } = active.getBoundingClientRect()
    return active.contains(document.elementFromPoint(left + 20, top + height / 2))
  })()`
  await eventually(() => page(isInSight)).toBe(true)
  await user.clickOn('[data-cp-tab=models]')
  await user.clickOn('[data-cp-tab=workflow]')
  await eventually(() => page(isInSight)).toBe(true)
})

test('cards among the materials of a workflow work as in their own tab', async () => {
  const isOpen = `document.querySelector('#cp-wf-embedded .cp-grid-section-folder-inside') !== null`
  // The comma makes one expression of both calls. The redraw comes second, so that it includes the
  // new folder.
  await page(`controlPanelPage.getTab('expressions')._folderStore.createFolder(
    controlPanelPage.modelInfo.modelID, 'Moods'), controlPanelPage.getTab('expressions').redraw()`)
  vts.clearLists()
  await user.clickOn(await page<string>(`cardOf('Blush')`))
  // Exactly one request shows that a click on an embedded card isn't handled twice.
  await eventually(() => vts.requests('HotkeyTriggerRequest').length).toBe(1)
  await user.clickOn('#cp-wf-embedded [data-cp-action=open-folder]')
  await eventually(() => page(isOpen)).toBe(true)
  await page(`controlPanelPage._switchTab('expressions')`)
  // The toolbar has to be in the tab's own place now, directly in the content or one level below,
  // and not among the materials.
  expect(
    await page(`document.querySelector('#cp-content > .cp-toolbar, #cp-content > div > .cp-toolbar') !== null`),
  ).toBe(true)
  await page(`controlPanelPage._switchTab('workflow')`)
  await eventually(() => page(isOpen)).toBe(true)
})

test('after a restart the tab looks as its user has left it', async () => {
  await user.clickOn('[data-view-mode=timeline]')
  await user.clickOn('[data-module-id=items]')
  // Ctrl with the wheel changes the scale of the timeline. The event is simulated, as are the
  // others sent by `fire`.
  await page(`fire(WheelEvent, 'wheel', document.querySelector('#cp-wf-step-list'), { deltaY: -300, ctrlKey: true })`)
  await focus('.cp-sidebar-resize')
  await press('ArrowRight')
  await focus('.cp-wf-split')
  await press('ArrowUp')
  // Holds the classes, positions and sizes of the tab's elements, so a difference in the view, the
  // zoom or the two resized areas shows up in the comparison.
  const before = await page(`look()`)
  await launcher.close()
  await open()
  await eventually(() => page(`look()`)).toEqual(before)
})

async function open(): Promise<void> {
  launcher = await startLauncher({ vtsRoot: vts.folder, userData })
  // The old `user` belongs to the closed launcher after a restart. The tab is chosen before the
  // panel is entered, and `hands` comes last, because it asks for the workflow tab at once and its
  // globals are lost with each page.
  user = userOf(launcher)
  await page(`(controlPanelPage.currentTab = 'workflow', controlPanelPage.enterControlPanel())`)
  await page(hands)
}

/**
 * Reads `launcher` anew at each call, so it also works after a restart. The type is only claimed
 * by the caller and not checked.
 */
const page = <Value>(expression: string) => launcher.evaluate(expression) as Promise<Value>
const press = (key: string) => user.press(key)
/**
 * The selector is put between single quotes, so it can't contain any itself.
 */
const focus = (selector: string) => page(`document.querySelector('${selector}').focus()`)

/** Name, start, length and lane of each clip. Selected clips have a star. */
const clips = () => page<string[]>('clips()')

/** Simulates mouse actions in the page. The browser rejects the pointer id of simulated events. */
const hands = `(() => {
  Element.prototype.setPointerCapture = () => {}
  const tab = controlPanelPage.getTab('workflow')
  const middleOf = (selector, x) => {
    const { left, top, width, height } = document.querySelector(selector).getBoundingClientRect()
    return { clientX: left + (x ?? width / 2), clientY: top + height / 2 }
  }
  const fire = (Kind, type, target, more) =>
    target.dispatchEvent(new Kind(type, { bubbles: true, cancelable: true, pointerId: 1, ...more }))
  Object.assign(globalThis, {
    fire,
    cardOf: name => '#cp-wf-embedded .cp-card[title="' + name + '"]',
    clipOf: name => '[data-clip-kind][data-step-id="' + tab._currentScript().steps.find(step => step.targetName === name).id + '"]',
    clips: () => tab._currentScript().steps.map(({ id, targetName, startMs, durationMs, laneId }) =>
      (tab._selectedStepIds.has('step:' + id) ? '*' : '') + targetName + ' ' + startMs + '+' + durationMs + ' ' + laneId.slice(6)),
    drag(selector, x, y, more = {}, from) {
      const element = document.querySelector(selector)
      const at = middleOf(selector, from)
      const to = { clientX: at.clientX + x, clientY: at.clientY + y, ...more }
      fire(PointerEvent, 'pointerdown', element, { ...at, ...more })
      fire(PointerEvent, 'pointermove', document.body, to)
      fire(PointerEvent, 'pointerup', document.body, to)
      if (x === 0 && y === 0) fire(MouseEvent, 'click', element, to)
      // Without this pause, the next click would count as part of the same one
      return new Promise(resolve => setTimeout(resolve))
    },
    carry(from, to, x) {
      const dataTransfer = new DataTransfer()
      for (const [type, selector] of [['dragstart', from], ['dragover', to], ['drop', to], ['dragend', from]]) {
        fire(DragEvent, type, document.querySelector(selector), { dataTransfer, ...middleOf(selector, x) })
      }
    },
    // Only materials near the view are rendered
    look: () => [...document.querySelectorAll('.cp-wf-shell :not(#cp-wf-embedded *)')].map(element => {
      const { x, y, width, height } = element.getBoundingClientRect()
      return [...element.classList, x, y, width, height].join(' ')
    }),
    twice: selector => fire(MouseEvent, 'dblclick', document.querySelector(selector), {}),
  })
})()`
