/*
 * Opens the gallery page in one shell window and drives it with real pointer and key input, to
 * check how tips and double clicks behave. Each step first asks the page where an element lies,
 * sends input to that point, then reads the result back with evaluate. The window is shared, so
 * pointer position, focus, scroll position and removed elements carry over from one test to the
 * next. Tests therefore move the pointer to a neutral button first or reset the counters, and
 * those that remove elements come last.
 */
import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openShell, type Shell, type ShellWindow } from '../platform/shell/index.ts'
import { delay } from '../shared/async/time-limit.ts'
import { placeToClick } from './launcher.ts'

const root = path.join(import.meta.dirname, '..')
let folder: string
let shell: Shell
let gallery: ShellWindow

beforeAll(async () => {
  vi.stubEnv('LAUNCHER_HEADLESS', '1')
  folder = await mkdtemp(path.join(os.tmpdir(), 'gallery-'))
  // A script that exits with an error rejects here, so no window opens on the page folder below.
  await promisify(execFile)(process.execPath, [path.join(root, 'app/scripts/gallery.ts')])
  shell = openShell({ userData: folder, log: () => {} })
  gallery = await shell.openWindow({
    title: '',
    icon: '',
    width: 1200,
    height: 800,
    backgroundColor: '#000000',
    pageFolder: path.join(root, 'build/gallery'),
    page: 'index.html',
    contentPolicy: "default-src 'self' 'unsafe-inline'",
    bridge: { onMessage() {}, onSynchronousRequest: () => '' },
    onExternalLink() {},
  })
  await new Promise<void>(resolve => gallery.on('loaded', resolve))
  // The global counters start without numbers, and clickTwice has to set them to 0 before they
  // count. The empty data attribute makes the live button match the [data-each-click] selector of
  // the click table.
  await gallery.evaluate(`heard = {}
    document.querySelector('.btn-live').dataset.eachClick = ''
    document.querySelector('.btn-danger').title = 'Deletes at once'
    for (const type of ['click', 'dblclick', 'change']) document.addEventListener(type, () => { heard[type] += 1 })`)
})

afterAll(async () => {
  await shell?.close()
  await rm(folder, { recursive: true })
})

const placeOf = (selector: string) => gallery.evaluate(placeToClick(selector)) as Promise<{ x: number; y: number }>

/**
 * With clicks left at 0, this only brings the pointer to the element, which is how the tests
 * hover.
 */
async function point(selector: string, { moveX = 0, clicks = 0 } = {}): Promise<void> {
  const { x, y } = await placeOf(selector)
  await gallery.click(x + moveX, y, clicks)
}

/** Clicks twice, and returns how often the page has heard of each event since. */
async function clickTwice(selector: string, msBetween: number): Promise<unknown> {
  // The place is read once, so both clicks hit the same point even if the first one removes the
  // element. The test of what slides under the pointer depends on this.
  const { x, y } = await placeOf(selector)
  // The page also compares the first click with the last one of the test before
  await delay(350)
  await gallery.evaluate('heard = { click: 0, dblclick: 0, change: 0 }')
  await gallery.click(x, y, 2, msBetween)
  return gallery.evaluate('heard')
}

/** Returns the text of the open tip, and the title that the browser would show as well. */
const tipAndTitle = (selector: string) =>
  gallery.evaluate(
    `[document.querySelector('.tip:popover-open')?.textContent ?? '', document.querySelector('${selector}').title]`,
  )

test.each([
  ['an icon button', '.cp-action-btn', 'Edit Alias'],
  ['a button that hides its text', '.btn-reset', 'Reset'],
])(
  '%s shows its title in a tip while the pointer is anywhere on it, and the browser adds none',
  async (_, button, title) => {
    for (const moveX of [-8, 0, 8]) {
      await point(button, { moveX })
      // While the tip is open the title attribute is empty, so the browser has nothing to show.
      // Once the pointer has left, the attribute must hold its text again.
      expect(await tipAndTitle(button)).toEqual([title, ''])
    }
    await point('.btn-danger')
    expect(await tipAndTitle(button)).toEqual(['', title])
  },
)

test('a button with visible text shows no tip', async () => {
  await point('.btn-danger')
  expect(await tipAndTitle('.btn-danger')).toEqual(['', 'Deletes at once'])
})

test('an icon button shows its title when the keyboard reaches it, until the next key', async () => {
  // The click puts the focus on this button, so that Tab moves on to the icon button from a known
  // place.
  await point('.btn-danger', { clicks: 1 })
  await gallery.press('Tab')
  // Unlike under the pointer, the title stays in place here.
  expect(await tipAndTitle('.btn-icon')).toEqual(['Edit Shortcut', 'Edit Shortcut'])
  await gallery.press('Escape')
  expect(await tipAndTitle('.btn-icon')).toEqual(['', 'Edit Shortcut'])
})

test('a click hides the tip of its button, whether or not the button had the focus', async () => {
  // In the first round the button has no focus yet; in the second it still has it from the click
  // before.
  for (let click = 1; click <= 2; click += 1) {
    await point('.btn-danger')
    await point('.cp-action-btn', { clicks: 1 })
    expect(await tipAndTitle('.cp-action-btn')).toEqual(['', 'Edit Alias'])
  }
})

test.each(['start', 'end'])('a tip covers no part of its button and stays in the window, at its %s', async edge => {
  await point('.btn-danger')
  // At the start edge there is no room above the button, at the end edge none below, so the tip
  // has to change sides.
  await gallery.evaluate(`document.querySelector('.btn-reset').scrollIntoView({ block: '${edge}' })`)
  await point('.btn-reset')
  const isClear = `(() => {
    const [tip, button] = ['.tip', '.btn-reset'].map(name => document.querySelector(name).getBoundingClientRect())
    return tip.height > 0 && tip.top >= 0 && tip.bottom <= innerHeight && (tip.bottom <= button.top || tip.top >= button.bottom)
  })()`
  expect(await gallery.evaluate(isClear)).toBe(true)
})

// Each row compares only the counters it names. The 10 ms rows must count as a double click and
// the 350 ms rows as two separate clicks.
test.each([
  ['a card gets one click of a double click, and the double click itself', '.cp-card', 10, { click: 1, dblclick: 1 }],
  ['a card gets a second click after 350 ms, such as to hide an expression again', '.cp-card', 350, { click: 2 }],
  ['a control that is pressed repeatedly gets each click', '[data-each-click]', 10, { click: 2 }],
  ['a double click on the text of a checkbox changes it once', '.checkbox', 10, { change: 1 }],
  ['a second click on the text of a checkbox after 350 ms changes it back', '.checkbox', 350, { change: 2 }],
])('%s', async (_, selector, msBetween, heard) => {
  expect(await clickTwice(selector, msBetween)).toMatchObject(heard)
})

test.each(['.cp-card', '.btn-sm'])(
  'what slides under the pointer after a click on %s gets no click',
  async selector => {
    // The click still reaches the counter on the document, because the path of an event is fixed
    // before its handlers run. So the count is 1 for the removed element, and a second click on
    // its successor would make it 2.
    await gallery.evaluate(`document.querySelector('${selector}').onclick = event => event.currentTarget.remove()`)
    expect(await clickTwice(selector, 350)).toMatchObject({ click: 1, dblclick: 0 })
  },
)
