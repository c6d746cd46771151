/*
 * Drives the models tab in a launcher page that is connected to a simulated VTube Studio, and
 * reads the results back from the DOM. Expressions run in the page through `page`, input goes
 * through `user`, and `vts` changes or inspects the other side. The tests share one launcher and
 * what the user has made in it, so they need their order: the folder Karaoke, its members and the
 * loaded model carry over from one test to the next. Only faults and messages are cleared in
 * between, so several tests put back favourites, tabs or the list of models themselves.
 */
import { expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import type { Launcher } from './launcher.ts'
import { eventually, type OpenPanel, usePanel } from './panel.ts'

/** Tests the models tab in place of all tabs with cards, which share everything but the effect of a click. */

let vts: SimulatedVts
let launcher: Launcher
let user: OpenPanel['user']
// The values arrive once both programs have started, so nothing may use these variables while the
// file is being loaded. With null no tab is open yet, and the first test opens one.
usePanel(null, opened => {
  ;({ vts, launcher, user } = opened)
})

test('the models tab shows the models of VTube Studio', async () => {
  await page(`(controlPanelPage.currentTab = 'models', controlPanelPage.enterControlPanel())`)
  await eventually(cards).toEqual(['+', 'Ember', '*Inky', 'Morel', 'Nimbus', 'Velvet Noctis'])
})

test('a click brings the model on stage, and only what VTube Studio has confirmed is lit', async () => {
  await vts.addFault('ModelLoadRequest', { answer: 152, times: 'always' })
  await user.clickOn(card('Ember'))
  await eventually(toasts).toContainEqual(expect.stringContaining('Model switch failed'))
  // Inky is still the loaded model, so a star on Ember would come from the click alone.
  expect(await cards()).toContain('*Inky')

  await vts.clearFaults()
  // The slow load leaves time to see the busy card and to ask for a second switch, which is
  // answered with the reason 'switching'.
  await vts.configure({ modelLoadTime: 600, modelLoadAnswer: 'after loading' })
  await user.clickOn(card('Ember'))
  await eventually(() => page(`document.querySelector('${card('Ember')}').ariaBusy`)).toBe('true')
  expect(await page(`controlPanelPage.getTab('models').switchModel('other')`)).toMatchObject({ reason: 'switching' })
  await eventually(cards).toContain('*Ember')
  expect((await vts.state()).model?.name).toBe('Ember')
  await eventually(toasts).toContainEqual('Model switched successfully: Ember')
  expect(await page(`document.querySelector('.cp-model-name').textContent`)).toBe('Ember')
})

test('a list that cannot be read says why, and the button beside it tries again', async () => {
  // The fault is used up after two answers, so the list can recover without a call to clearFaults.
  await vts.addFault('AvailableModelsRequest', { answer: 1, times: 2 })
  await user.clickOn('[data-cp-action=refresh-models]')
  await eventually(() => page(`document.querySelector('.cp-models .empty-state.is-error')?.textContent`)).toBeTruthy()
  await user.clickOn('.empty-state [data-cp-action=refresh-models]')
  await eventually(cards).toHaveLength(6)
})

test('a user makes, fills and opens a folder with the keyboard alone', async () => {
  await focus('[data-cp-action=create-folder]')
  await press('Enter')
  // The name field must have the focus before typing starts, or the text would go elsewhere.
  await eventually(() => page('document.activeElement.value')).toBe('New Group')
  // The text replaces the suggested name, and the spaces around it are dropped, since the card is
  // called exactly 'Karaoke'.
  await user.type(' Karaoke ')
  await press('Enter')
  await eventually(cards).toContain('Karaoke')
  expect(await page('document.activeElement.dataset.cpAction')).toBe('create-folder')

  // The focus stays on the folder card after each paste, so the Enter after the loop opens the
  // folder.
  for (const name of ['Nimbus', 'Morel']) {
    await focus(card(name))
    await press('Control+x')
    await focus('.cp-folder-card')
    await press('Control+v')
  }
  await press('Enter')
  await eventually(cards).toEqual(['Karaoke', '+', 'Nimbus', 'Morel'])
  await focus(card('Nimbus'))
  await press('Alt+ArrowRight')
  // Read without polling: the new order has to be in the page as soon as the key press is done.
  expect(await cards()).toEqual(['Karaoke', '+', 'Morel', 'Nimbus'])
  expect(await page('document.activeElement.title')).toBe('Nimbus')
  await focus(`${card('Morel')} [data-cp-action=remove-from-folder]`)
  await press('Enter')
  expect(await cards()).toEqual(['Karaoke', '+', 'Nimbus'])
  // The focused button vanishes with its card, so the focus has to move to the remaining card, or
  // a keyboard user would lose their place.
  expect(await page('document.activeElement.title')).toBe('Nimbus')
  await focus('[data-cp-action=close-folder]')
  await press('Enter')
  // Members stay in the main list too: one folder, the plus card and five models.
  await eventually(cards).toHaveLength(7)
})

test('cards are dragged to another place and into folders; other things on the page are not', async () => {
  const before = (await cards()) as string[]
  await drag(card('Velvet Noctis'), card('Ember'))
  expect(await cards()).toEqual(['Karaoke', '+', 'Velvet Noctis', '*Ember', 'Inky', 'Morel', 'Nimbus'])
  // Morel is cut but not pasted. If the drop of the settings tab pasted it, the folder would hold
  // three models instead of Nimbus and Inky.
  await focus(card('Morel'))
  await press('Control+x')
  await drag('[data-cp-tab=settings]', '.cp-folder-card')
  await drag(card('Inky'), '.cp-folder-card')
  const count = `document.querySelector('.cp-folder-card .cp-card-file').textContent`
  expect(await page(count)).toBe('2 models')
  expect(before).toHaveLength(7)
  // Pairs each card with the folder that its badge names, in the order of the cards, so Inky comes
  // first although it joined later.
  const badges = `[...document.querySelectorAll('.cp-card-folders')].map(badge =>
    badge.closest('.cp-card').title + ' in ' + badge.lastElementChild.textContent)`
  expect(await page(badges)).toEqual(['Inky in Karaoke', 'Nimbus in Karaoke'])
})

test('favourites: a double click means one click on one card, whatever slides under the pointer, and folders swallow none', async () => {
  const star = (name: string) => `${card(name)} .cp-favorite-btn`
  // The first click moves Morel to the favourites, so another card may lie under the pointer at
  // the second. That click must neither mark the other card nor unmark Morel.
  await user.clickOn(star('Morel'), 2)
  const favorites = `[...document.querySelectorAll('.is-favorite')].map(star => star.closest('.cp-card').title)`
  expect(await page(favorites)).toEqual(['Morel'])

  // A card that is dropped beside a favourite folder keeps its position and isn't added to the folder
  await user.clickOn('.cp-folder-card .cp-favorite-btn')
  expect(await cards()).toEqual(['Karaoke', 'Morel', '+', 'Velvet Noctis', '*Ember', 'Inky', 'Nimbus'])
  await focus(card('Morel'))
  await press('Alt+ArrowLeft')
  expect(await page(`document.querySelector('.cp-folder-card .cp-card-file').textContent`)).toBe('2 models')
  // Takes both marks off again, since the following tests share these cards.
  await user.clickOn('.cp-folder-card .cp-favorite-btn')
  await user.clickOn(star('Morel'))
})

test('a key belongs to the card that got it last, and does what a click on that card does', async () => {
  // Both cards get the same key, so its label has to move from Morel to Nimbus.
  for (const name of ['Morel', 'Nimbus']) {
    await user.clickOn(`${card(name)} .cp-card-shortcut-btn`)
    await eventually(() => page(`document.activeElement.dataset.wfShortcutDialog`)).toBe('1')
    await press('Control+Shift+F')
    await user.clickOn('.cp-dialog-btn.primary')
    await eventually(() => page(`document.querySelector('.cp-dialog-overlay')`)).toBeNull()
  }
  expect(
    await page(`[...document.querySelectorAll('.cp-card-shortcut-label')].map(label => label.textContent)`),
  ).toEqual(['Ctrl+Shift+F'])
  // The key must also work on another tab with the focus in a field. The return to the models tab
  // is needed because `cards` finds nothing elsewhere.
  await page(`controlPanelPage._switchTab('settings')`)
  await focus('#cp-card-width')
  await press('Control+Shift+F')
  await page(`controlPanelPage._switchTab('models')`)
  await eventually(cards).toContain('*Nimbus')
})

test('a hidden model leaves list, folders and order, and comes back with one click', async () => {
  await user.clickOn(`${card('Inky')} [data-cp-action=hide-model]`)
  await user.clickOn('.cp-dialog-btn.primary')
  await eventually(cards).not.toContain('Inky')
  await user.clickOn('[data-cp-action=unhide-models]')
  await eventually(cards).toContain('Inky')
  // Only Nimbus is left in Karaoke: a model that comes back to the list doesn't regain its place
  // in the folder.
  expect(
    await page(`controlPanelPage.getTab('models').getFolders().map(({ id }) =>
    controlPanelPage.getTab('models').getFolderMembers(id).length)`),
  ).toEqual([1])
})

test('after a look at an empty stage every model can be called, also the last one', async () => {
  await vts.user.loadModel(null)
  await page('controlPanelPage.refresh()')
  await eventually(cards).not.toContainEqual(expect.stringMatching(/^\*/))
  // Nimbus was the last model on stage, loaded by its key. The click must not be ignored as a call
  // for the model that is already there.
  await user.clickOn(card('Nimbus'))
  await eventually(cards).toContain('*Nimbus')
})

test('a new folder goes to the model that is on stage by then', async () => {
  await page(`controlPanelPage._switchTab('expressions')`)
  // The name is asked for while Nimbus is on stage and confirmed after the change to Ember. A
  // folder filed under the earlier model wouldn't show up below.
  await user.clickOn('[data-cp-action=create-folder]')
  await eventually(() => page('document.activeElement.value')).toBeTruthy()
  await vts.user.loadModel('Ember')
  await page('controlPanelPage.refreshModelContext()')
  await user.type('Duet')
  await press('Enter')
  await eventually(() => page(`document.querySelector('.cp-folder-card')?.title`)).toBe('Duet')
  await user.clickOn('[data-cp-action=open-folder]')
  await eventually(() =>
    page(`document.querySelector('.cp-grid-section-folder-inside .empty-state')?.innerText`),
  ).toContain('drag cards onto it')
  await page(`controlPanelPage._switchTab('models')`)
})

test('a user finds and uses each of a thousand cards, although only those near the view are rendered completely', async () => {
  await page(thousandMore)
  const isWhole = (name: string) => page(`document.querySelector('${card(name)} .cp-favorite-btn') !== null`)
  const height = () => page(`document.querySelector('#cp-content').scrollHeight`)
  await eventually(cards).toHaveLength(1000 + 7)
  const before = await height()
  // The card is in the page with its title, but without its buttons.
  expect(await isWhole('More 700')).toBe(false)

  // An incomplete card can take the focus too, and has to be completed then, while More 1 far
  // above must not stay complete.
  await focus(card('More 700'))
  await eventually(() => isWhole('More 700')).toBe(true)
  await eventually(() => isWhole('More 1')).toBe(false)
  // Incomplete cards have to take up the room of complete ones, or the page would jump while
  // scrolling. Two percent are tolerated.
  expect(Math.abs(Number(await height()) / Number(before) - 1)).toBeLessThan(0.02)
  // Move past the end of each row and block
  for (let step = 0; step < 30; step += 1) await press('Alt+ArrowRight')
  expect(await page('document.activeElement.title')).toBe('More 700')
  expect(await page('document.activeElement.getBoundingClientRect().bottom < innerHeight')).toBe(true)
  expect(await page('document.activeElement.ariaSetSize')).toBe('1006')
  const names = (await cards()) as string[]
  // The slice begins with the card before More 700, so index 2 is the card after it. Thirty steps
  // to the right pass More 701 to More 730, which leaves More 731 there.
  expect(names.slice(names.indexOf('More 700') - 1)[2]).toBe('More 731')
  expect(new Set(names).size).toBe(1000 + 7)

  // A busy computer has not yet rendered the cards outside the view
  await page(`(async () => {
    document.querySelector('${card('More 700')}').scrollIntoView({ block: 'center' })
    const { requestIdleCallback } = window
    window.requestIdleCallback = () => 0
    controlPanelPage._switchTab('settings')
    controlPanelPage._switchTab('models')
    for (let picture = 0; picture < 3; picture += 1) await new Promise(requestAnimationFrame)
    document.querySelector('${card('More 700')}').focus()
    window.requestIdleCallback = requestIdleCallback
  })()`)
  // Makes sure that the list is still incomplete, without which the next key press would prove
  // nothing.
  expect((await cards()) as string[]).not.toContain('More 300')
  await press('Alt+ArrowRight')
  const others = (all: readonly string[]) => all.filter(name => name !== 'More 700')
  // A move in an incomplete list must not lose or reorder the other cards. More 700 is left out of
  // the comparison because it has moved.
  expect(others((await cards()) as string[])).toEqual(others(names))
  await press('Tab')
  await press('Enter')
  expect(await page(`document.activeElement.closest('.cp-grid-section-favorites .cp-card').title`)).toBe('More 700')

  // Removes what was stored for the made-up model. The forced fetch then replaces the list, which
  // drops the thousand copies.
  await page(`cpUserData.removeItem('models', 'more700')`)
  await page(`controlPanelPage.getTab('models')._fetchModels({ force: true })`)
  await eventually(cards).toHaveLength(7)
})

test('the first frame after a click shows all cards in view completely', async () => {
  const cards = (click: string) => firstPicture(click, '#cp-content .list-block', '.cp-card-actions')
  // Equal only if at least one element was in view and none was incomplete. An empty view gives an
  // empty set and fails.
  const whole = new Set([true])
  await page(`(() => {
    const { _store: store } = controlPanelPage.getTab('cameras')
    for (let index = 0; index < 100; index += 1) store.createCamera({ name: 'Camera ' + index })
  })()`)
  // Slow the computer down, or the test would see only the next frame
  await user.slowDown(4)
  expect(await cards('[data-cp-tab=cameras]')).toEqual(whole)

  // With another card size, other cards are at the scroll position
  await user.clickOn('[data-cp-tab=models]')
  await page(thousandMore)
  await page(`document.querySelector('#cp-content').scrollTop = 15_000`)
  await user.clickOn('[data-cp-tab=settings]')
  await user.clickOn('[data-card-size=small]')
  expect(await cards('[data-cp-tab=models]')).toEqual(whole)

  expect(await firstPicture('[data-cp-action=back]', '.model-card', '.model-name')).toEqual(whole)
  // Ends the slowdown and removes the made-up models for the tests that follow.
  await user.slowDown(1)
  await page('controlPanelPage.enterControlPanel()')
  await page(`controlPanelPage.getTab('models')._fetchModels({ force: true })`)
})

test('the workflow tab shows the cards inside itself, where they draw themselves', async () => {
  // Draws the tab into a host of its own while the panel shows the settings. The host becomes a
  // global because the local variables of one evaluation are gone in the next.
  await page(`(async () => {
    const [tab, host] = [controlPanelPage.getTab('models'), document.createElement('section')]
    controlPanelPage._switchTab('settings')
    document.querySelector('.cp-container').append(host)
    tab.embeddedIn = host
    tab.render(host)
    await new Promise(requestAnimationFrame)
    tab.handleClick({ target: host.querySelector('[data-cp-action=open-folder]') })
    globalThis.host = host
  })()`)
  expect(await page(`host.querySelector('.cp-grid-section-folder-inside .cp-grid-section-title').textContent`)).toBe(
    'Karaoke',
  )
  expect(await page(`document.querySelector('#cp-content .cp-models')`)).toBeNull()
  await page('host.remove()')
  await page(`controlPanelPage._switchTab('models')`)
  // Back in its usual place the tab still shows the open folder, although the test itself never
  // resets `embeddedIn`.
  expect(await page(`document.querySelector('#cp-content .cp-grid-section-folder-inside') !== null`)).toBe(true)
})

test('among the materials of a workflow cards say what viewers see, also when it was done in VTube Studio', async () => {
  await vts.user.loadModel('Inky')
  await page(`controlPanelPage._switchTab('workflow')`)
  const lit = () =>
    page(`[...document.querySelectorAll('.cp-wf-embedded-tab .cp-card.active')].map(({ title }) => title)`)
  // Both changes are made on the side of VTube Studio, so the panel can't know of them from a
  // click of its own.
  for (const [module, change, name] of [
    ['items', () => vts.user.loadItem('fan.png'), 'fan.png'],
    ['expressions', () => vts.user.pressHotkey('Blush'), 'Blush'],
  ] as const) {
    await page(`controlPanelPage.getTab('workflow')._showModule('${module}')`)
    await eventually(() => page(`document.querySelector('.cp-wf-embedded-tab [title="${name}"]') !== null`)).toBe(true)
    // Without this check, a card that was lit from the start would pass.
    expect(await lit()).toEqual([])
    await change()
    await eventually(lit).toEqual([name])
  }
})

test('a click on the box of a folder chooses all that it holds', async () => {
  // The folder and its scripts go straight into the store, so the tab has to be told to draw them.
  await page(`(() => {
    const tab = controlPanelPage.getTab('workflow')
    const { id } = tab.store.createFolder('Tour')
    for (const name of ['Lyon', 'Osaka']) tab.store.moveScriptToFolder(tab.store.createScript(name).id, id)
    tab._renderWithScroll()
  })()`)
  await user.clickOn('.cp-wf-export-select')
  // Gives one value for each box, the folder's first. 'half' is needed because `checked` alone
  // doesn't tell a partly chosen folder from the other states.
  const boxes = () =>
    page(`[...document.querySelectorAll('.share-row:is(.is-folder, .is-child) input')]
      .map(({ checked, indeterminate }) => indeterminate ? 'half' : checked)`)
  await eventually(boxes).toEqual([true, true, true])
  await user.clickOn('.share-row.is-folder')
  await eventually(boxes).toEqual([false, false, false])
  // The selector finds the first child. With one of two chosen, the folder is half chosen.
  await user.clickOn('.share-row.is-child')
  await eventually(boxes).toEqual(['half', true, false])
  await press('Escape')
})

const page = (expression: string) => launcher.evaluate(expression)

/**
 * The name goes unescaped into a selector that callers put in single quotes, so it must contain no
 * quotes of either kind.
 */
const card = (name: string) => `.cp-model-card[title="${name}"]`

/**
 * Adds copies of the first model with the ids 'more0' to 'more999'. It waits for a running fetch
 * first, whose result could otherwise replace the longer list.
 */
const thousandMore = `(async () => {
  const tab = controlPanelPage.getTab('models')
  await tab._fetchPromise
  const [model] = tab._models
  const more = Array.from({ length: 1000 }, (_, index) => ({ ...model, modelID: 'more' + index, modelName: 'More ' + index }))
  tab._models = [...tab._models, ...more]
  tab.redraw()
})()`

/** Returns true if the elements in view contain this part in the first frame after a click. */
const firstPicture = async (click: string, place: string, part: string) => {
  // The message is posted in the frame callback and arrives as a separate task, normally after
  // that frame has been laid out and painted. Elements that end within the top 60 pixels don't
  // count as in view. With this option checkVisibility is also false for content skipped through
  // content-visibility, and a missing part doesn't give true either.
  const areWhole = await page(`(async () => {
    document.querySelector('${click}').click()
    await new Promise(requestAnimationFrame)
    const { port1, port2 } = new MessageChannel()
    await new Promise(shown => {
      port1.onmessage = shown
      port2.postMessage('')
    })
    const inSight = [...document.querySelectorAll('${place}')].filter(place => {
      const { top, bottom } = place.getBoundingClientRect()
      return top < innerHeight && bottom > 60
    })
    return inSight.map(place => place.querySelector('${part}')?.checkVisibility({ contentVisibilityAuto: true }))
  })()`)
  return new Set(areWhole as boolean[])
}

/** Names of the cards in their order. A star marks the loaded model, and a plus the card that adds models. */
const cards = () =>
  page(`[...document.querySelectorAll('.cp-models .cp-card')].map(card =>
    card.matches('.cp-add-card') ? '+' : (card.matches('.active') ? '*' : '') + card.querySelector('.cp-card-name').textContent)`)

const toasts = () => page(`[...document.querySelectorAll('.toast')].map(toast => toast.textContent)`)

const press = (key: string) => user.press(key)
const focus = (selector: string) => page(`document.querySelector(${JSON.stringify(selector)}).focus()`)

/**
 * Dispatches the events of a drag in their order with one shared DataTransfer. Because a script
 * sends them, even an element that a user couldn't drag can be the source.
 */
const drag = (from: string, to: string) =>
  page(`(() => {
    const [from, to] = ${JSON.stringify([from, to])}.map(selector => document.querySelector(selector))
    const dataTransfer = new DataTransfer()
    for (const [type, target] of [['dragstart', from], ['dragover', to], ['drop', to], ['dragend', from]]) {
      target.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }))
    }
  })()`)
