/*
 * Drives the shell with a real headless browser against a simulated web shop on this computer.
 * Most tests share one launcher and one view, so they run in order and each starts from the page
 * that the previous one left. The restart test puts a new shell and view into the shared variables
 * for those after it. What the site did is read from the view's state, from scripts run in the
 * page and from the shop's own records of visits and pictures.
 */
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { startWebShop } from '../../../simulators/web-shop/index.ts'
import { startBrowser } from '../browser.ts'
import { evaluate } from '../evaluation.ts'
import { openShell, type Shell, type ViewOptions, type WebView } from '../index.ts'
import { click } from '../input.ts'
import { showInOwnWindow } from './own-window.ts'

let folder: string
let shell: Shell
let shop: Awaited<ReturnType<typeof startWebShop>>
let options: ViewOptions
let view: WebView

beforeAll(async () => {
  // Has to be set before the first browser starts below.
  vi.stubEnv('LAUNCHER_HEADLESS', '1')
  folder = await mkdtemp(path.join(os.tmpdir(), 'views-test-'))
  shop = await startWebShop()
  shell = await openEmptyLauncher()
  // The scheme is written with its colon, as `URL.protocol` returns it. Without strict sites,
  // plain `http:` addresses such as the shop's stay allowed.
  const rules = { refusedSchemes: ['bytedance:'], strictSites: [] }
  options = { address: shop.address, store: 'shop', popups: true, rules }
  view = await shell.openView(options)
})

afterAll(async () => {
  // The browser keeps its data in the folder, so it has to end before the folder is removed.
  await shell.close()
  await shop.stop()
  await rm(folder, { recursive: true })
})

test('a site that refuses frames is shown, and goes back and forward', async () => {
  await shows('Quorel Atelier')
  // `canGoBack` is false although the browser started with an empty page, because the state clears
  // that page from the history after the first load.
  expect(view.state).toMatchObject({ address: shop.address, isLoading: false, canGoBack: false, trouble: null })
  await clickOn('a[href="/items/velvet"]')
  await shows('Velvet Noctis')
  expect(view.state).toMatchObject({ canGoBack: true, canGoForward: false })
  await view.goBack()
  await shows('Quorel Atelier')
  expect(view.state).toMatchObject({ canGoBack: false, canGoForward: true })
})

test('a site goes back past what only a hidden frame has done', async () => {
  await clickOn('a[href="/items/velvet"]')
  await shows('Velvet Noctis')
  await view.evaluate(`(async () => {
    const frame = document.body.appendChild(document.createElement('iframe'))
    for (const query of ['?1', '?2', '?3']) {
      const loaded = new Promise(resolve => frame.addEventListener('load', resolve, { once: true }))
      frame.contentWindow.location.assign('/items/nimbus' + query)
      await loaded
      // Until its load event has ended, a page that leaves gets no entry of its own
      await new Promise(resolve => setTimeout(resolve))
    }
  })()`)
  // Makes sure that the frame really added entries. One plain step back would then only change the
  // frame and leave Velvet Noctis on show.
  expect(await view.evaluate('history.length')).toBeGreaterThan(3)
  await view.goBack()
  await shows('Quorel Atelier')
})

test('the launcher learns the address of every window that a site wants to open, and none opens', async () => {
  const wanted: string[] = []
  view.on('popup', address => wanted.push(new URL(address).pathname))
  for (const [index, link] of ['#new-window', '#by-script', '#empty-first'].entries()) {
    await clickOn(link)
    // Waiting after each click keeps the addresses in the order of the links, which the comparison
    // below relies on.
    await expect.poll(() => wanted).toHaveLength(index + 1)
  }
  expect(wanted).toEqual(['/items/nimbus', '/items/yuzu', '/items/ember'])
  // The site's script asks for a window here as usual, but the refused scheme keeps it from being
  // reported. The next line tries the same as a navigation of the page itself, which is cancelled
  // before it begins.
  await view.evaluate(`window.open('bytedance://dispatch_message/')`)
  await view.evaluate(`location.href = 'bytedance://dispatch_message/'`)
  expect(view.state).toMatchObject({ title: 'Quorel Atelier', trouble: null })
  expect(wanted).toHaveLength(3)
})

test('frames inside a site can open no windows or programs either', async () => {
  const advertisement = createServer((_, response) => {
    response.setHeader('Content-Type', 'text/html').end(`<script>
      location = 'bytedance://dispatch_message/'
      open('/offer')
    </script>`)
  })
  await once(advertisement.listen(0, '127.0.0.1'), 'listening')
  const { port } = advertisement.address() as AddressInfo
  // Listens before the frame exists, so that its pop-up can't come too early. The promise keeps
  // the first address reported, so a report of the refused program would fail the test.
  const wanted = new Promise(resolve => view.on('popup', resolve))
  // the browser treats `localhost` and `127.0.0.1` as different sites
  await view.evaluate(`document.body.append(Object.assign(document.createElement('iframe'), {
    src: 'http://localhost:${port}/'
  }))`)
  expect(await wanted).toBe(`http://localhost:${port}/offer`)
  advertisement.close()
})

test('a site lies where the launcher has a place for it', async () => {
  const place = { left: 120, top: 90, width: 640, height: 480 }
  await view.place({ ...place, radius: 0, covers: [] })
  const bounds = () => view.evaluate('[screenX, screenY, outerWidth, outerHeight]')
  // `Object.values` returns left, top, width and height in the order in which they were written,
  // matching the four numbers from the page.
  await expect.poll(() => bounds()).toEqual(Object.values(place))
  await view.place(null)
})

test('a site can reach nothing of the launcher', async () => {
  const foreign = await view.evaluate(
    `Object.getOwnPropertyNames(globalThis).filter(name => /launcher|window_/i.test(name))`,
  )
  expect(foreign).toEqual([])
  expect(await view.evaluate(`fetch('https://launcher.invalid/index.html').catch(() => 'refused')`)).toBe('refused')
})

test('the launcher puts files into an input of a site', async () => {
  // The space and the Chinese characters check that a file name reaches the site unchanged.
  const file = path.join(folder, '授权书 1.png')
  await writeFile(file, 'picture')
  await view.evaluate(`document.body.insertAdjacentHTML('beforeend', '<input type="file" class="upload">')`)
  expect(await view.setFiles('input.upload', [file])).toBe(true)
  expect(await view.evaluate(`document.querySelector('.upload').files[0].name`)).toBe('授权书 1.png')
  expect(await view.setFiles('input.missing', [file])).toBe(false)
})

test('a site that could not be loaded is reported, and can be loaded again', async () => {
  view.load(`${shop.address}gone`)
  // The state shows the address that was asked for, not that of the browser's error page.
  await expect.poll(() => view.state).toMatchObject({ address: `${shop.address}gone`, trouble: 'failed' })
  view.load(shop.address)
  await shows('Quorel Atelier')
  expect(view.state.trouble).toBeNull()
})

test('a site remembers its visitor after a restart of the launcher, until its cookies are deleted', async () => {
  await view.evaluate(`localStorage.setItem('draft', 'a letter')`)
  expect(shop.visits.at(-1)?.visitsBefore).toBeGreaterThan(0)
  // The shop counts a visitor's visits with a cookie. If the cookie survives the restart, the next
  // visit reports as many earlier ones as the shop has recorded up to here.
  const before = shop.visits.length
  await shell.close()
  shell = await openEmptyLauncher()
  view = await shell.openView(options)
  await shows('Quorel Atelier')
  expect(shop.visits.at(-1)?.visitsBefore).toBe(before)
  expect((await view.cookies()).map(({ name }) => name)).toEqual(['visits'])
  await view.clearCookies()
  expect(await view.cookies()).toEqual([])

  // The same goes for a closed site, and both keep the user's drafts
  view.reload()
  await expect.poll(() => view.cookies()).toHaveLength(1)
  await shell.close()
  shell = await openEmptyLauncher()
  // Works on the store while no view of it is open, unlike `clearCookies` above.
  await shell.deleteCookies(options.store)
  view = await shell.openView(options)
  await shows('Quorel Atelier')
  expect(shop.visits.at(-1)?.visitsBefore).toBe(0)
  // Only cookies were deleted, so the site's local storage still holds the draft.
  expect(await view.evaluate(`localStorage.getItem('draft')`)).toBe('a letter')
})

test('a double click opens only one window for a site', async () => {
  for (const item of ['yuzu', 'ember']) {
    // A store of its own starts without the cookies of `shop`, so its visits count from 0.
    const site = { ...options, store: 'guides', address: `${shop.address}items/${item}` }
    // Pictures loaded by earlier tests don't count, only those that come after this position.
    const before = shop.pictures.length
    await Promise.all([shell.openSiteWindow(site), shell.openSiteWindow(site)])
    await expect.poll(() => shop.pictures.slice(before)).toContain(`${item}.svg`)
  }
  // The visit to `ember` finds just the one to `yuzu` before it, in the same store.
  expect(shop.visits.at(-1)?.visitsBefore).toBe(1)
})

test('a link in the window of a site can run no script in the page around it', async () => {
  const log = () => {}
  const launcher = await startBrowser({ folder: path.join(folder, 'around'), launcher: null, log })
  onTestFinished(() => launcher.end())
  const guide = await showInOwnWindow(options, { folder: path.join(folder, 'guide'), launcher, log })
  onTestFinished(() => guide.end())
  const arrives = (picture: string) => expect.poll(() => shop.pictures).toContain(picture)
  shop.pictures.length = 0
  await arrives('velvet.svg')
  // The second link is the control. Its picture arrives only if clicks on the link work, and it is
  // clicked last, so by then the script of the first would have had its chance to run.
  const links = [`javascript:void (new Image().src = '/pictures/stolen')`, '/pictures/followed']
  for (const link of links) {
    await evaluate(guide.page, `document.body.innerHTML = '<a target="_blank" style="position: fixed; inset: 0"></a>'`)
    await evaluate(guide.page, `document.querySelector('a').href = ${JSON.stringify(link)}`)
    // The link covers the whole window, so any point inside hits it.
    await click(guide.page, 100, 100)
  }
  await arrives('followed')
  expect(shop.pictures).not.toContain('stolen')
})

/**
 * Uses the same data folder on every call, which is what lets cookies and drafts outlive a restart
 * in the tests.
 */
async function openEmptyLauncher(): Promise<Shell> {
  await writeFile(path.join(folder, 'index.html'), '<!doctype html><body>Launcher')
  const opened = openShell({ userData: path.join(folder, 'data'), log: () => {} })
  await opened.openWindow({
    title: 'Test',
    icon: '',
    width: 1000,
    height: 700,
    backgroundColor: '#000000',
    pageFolder: folder,
    page: 'index.html',
    contentPolicy: "default-src 'self'",
    onExternalLink: () => {},
    bridge: { onMessage: () => {}, onSynchronousRequest: () => '' },
  })
  return opened
}

/** Waits until the page with this title has finished loading. */
async function shows(title: string): Promise<void> {
  // Both values are needed: loading ends before the new title has been read from the history, so
  // `isLoading` alone could still go with the old title.
  await expect.poll(() => view.state).toMatchObject({ title, isLoading: false })
}

/**
 * Clicks the middle of the element: one that starts at 10 and is 80 wide is hit at 50. The
 * selector must match something, or the script in the page throws. `JSON.stringify` escapes the
 * quotes inside selectors such as `a[href="/items/velvet"]`.
 */
async function clickOn(selector: string): Promise<void> {
  const place = await view.evaluate(`(() => {
    const { x, y, width, height } = document.querySelector(${JSON.stringify(selector)}).getBoundingClientRect()
    return [x + width / 2, y + height / 2]
  })()`)
  const [x, y] = place as [number, number]
  await view.click(x, y)
}
