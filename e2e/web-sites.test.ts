import { once } from 'node:events'
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import type { ViewState } from '../app/bridge/web-views.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import { type Launcher, startLauncher, userOf } from './launcher.ts'

/** Web sites inside the launcher and in the user's browser, in both editions. */

const mail = 'xiaoman@stream.example'
let folder: string
let services: SimulatedServices
let launcher: Launcher
let user: ReturnType<typeof userOf>

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-sites-'))
  services = await startServices()
  // The page is built with the addresses of its services
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
  const browser = path.join(folder, 'xdg-open')
  // Appending keeps the order and the duplicates, so a test can count how often an address was
  // opened.
  await writeFile(browser, `#!/bin/sh\necho "$1" >> '${folder}/opened'\n`)
  // A file from writeFile isn't executable, and a search through PATH would pass over it.
  await chmod(browser, 0o755)
})
afterEach(async () => {
  // `launcher` is still undefined here if the very first start() fails.
  await launcher?.close()
  await rm(path.join(folder, 'opened'), { force: true })
})
afterAll(async () => {
  await services.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

test('the shop on Booth opens in the launcher, the one on Etsy and the guide in the browser', async () => {
  await start('global')
  const { address, addresses, visits } = services.webShop
  await user.clickOn('[data-page="global-shop"]')
  await shows({ address, title: 'Quorel Atelier', isLoading: false })
  await clickInSite(offerOfTheWeek)
  // The offer asks for a new window, yet its page appears in the same view, with a way back to the
  // shop.
  await shows({ address: `${address}items/yuzu`, title: 'Yuzu the Gardener', canGoBack: true })
  expect(visits.at(-1)).toEqual({ path: '/items/yuzu', visitsBefore: 1 })

  await page(`document.querySelector('lazy-webview').loadURL('${address}gone')`)
  await eventually(() => page(`document.querySelector('.browser-content strong')?.textContent`)).toBe(
    'The page could not be opened',
  )
  await user.clickOn('#btn-global-shop-back')
  await shows({ address: `${address}items/yuzu`, trouble: null })

  await user.clickOn('.global-shop-tab[data-tab="etsy"]')
  // The exact list also shows that nothing before this click, such as the shop's new window, went
  // to the browser.
  await eventually(opened).toEqual([addresses.etsyShop])
  await user.clickOn('[data-page="tutorial"]')
  await eventually(opened).toContain(addresses.englishGuide)
  await page(`i18n.setLanguage('ja-JP')`)
  // A change of language while the guide's page is open opens the guide again. The record still
  // holds the earlier addresses, hence toContain.
  await eventually(opened).toContain(addresses.japaneseGuide)
  expect(await page(`document.querySelector('.page.active strong').textContent`)).toBe(
    'チュートリアルをブラウザーで開きました',
  )
})

test('a site opens one other program for each click, and none by itself', async () => {
  const openMails = (name: string) => `for (let i = 0; i < 30; i++) open('mailto:${name}' + i + '@stream.example')`
  // The number in each mail address tells which attempt got through. `onclick` in a page's script
  // sets the handler of the window, so a click anywhere in the page sets off the loop.
  const site = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end(`<title>Greedy</title><script>
      ${openMails('load')}
      open('alipays://pay')
      onclick = () => { ${openMails('click')} }
    </script>`)
  })
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  await start('global')
  await user.clickOn('[data-page="global-shop"]')
  await shows({ title: 'Quorel Atelier', isLoading: false })
  // From here on, the record holds only what the greedy site opens.
  await rm(path.join(folder, 'opened'), { force: true })
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  await page(`document.querySelector('lazy-webview').loadURL('${address}')`)
  await shows({ title: 'Greedy', isLoading: false })
  await clickInSite([100, 100])
  // One entry with the number 0 means that the 31 attempts during loading and the other 29 of this
  // click opened nothing.
  await eventually(opened).toEqual(['mailto:click0@stream.example'])
  await clickInSite([100, 100])
  // The loop starts again at 0, so the second click adds the same address. A late extra entry from
  // the first click would show up here too.
  await eventually(opened).toEqual(['mailto:click0@stream.example', 'mailto:click0@stream.example'])
  site.close()
})

test('a signed-in user has the same account on the artwork page, and gets a free model', async () => {
  await start('cn')
  await signIn()
  await user.clickOn('[data-page="artwork"]')
  await shows({ address: `${services.origin}/ai/`, title: mail })

  await user.clickOn('[data-page="free-models"]')
  await eventually(() => page(`document.querySelectorAll('.campaign-card').length`)).toBe(3)
  await user.clickOn('.campaign-card .btn-launch')
  await eventually(() => page(`document.querySelector('.dialog-art + .dialog-title')?.textContent`)).toBe('下载完成')
  await user.clickOn('.dialog-buttons .btn-primary')
  await eventually(() => page(`document.querySelector('#page-models').innerText`)).toContain('Nimbus')
})

test('the drawing site follows the user: nobody gets there as the one before, not even after a restart', async () => {
  const userData = path.join(folder, 'data')
  const others = ['velvet@stream.example', 'yuzu@stream.example'] as const
  // The accounts are added on the server directly, since this test is about signing in and not
  // about registering.
  for (const other of others) services.accounts.add({ mail: other, password: 'long-enough-1' })
  const signInAs = (other: string) =>
    page(`(async () => {
    await accountPage.open()
    accountPage.signIn.edit('mail', '${other}')
    accountPage.signIn.edit('password', 'long-enough-1')
    await accountPage.signIn.run('login')
    accountPage.close()
  })()`)
  const address = `${services.origin}/ai/`
  const guest = { address, title: '画室' }
  await start('cn', userData)
  await user.clickOn('[data-page="artwork"]')
  await shows(guest)
  await signInAs(others[0])
  await shows({ address, title: others[0] })
  await page('accountPage.logout()')
  await shows(guest)
  await signInAs(others[1])
  await shows({ address, title: others[1] })
  // The session expires, here and on the site. Signing in again is enough to go on there
  await page(`(async () => {
    await apiService.accountLogout()
    accountPage.setProfile(null)
    await apiService.webViewDeleteCookies('persist:artwork')
    await artworkPage.goHome()
  })()`)
  await shows(guest)
  await signInAs(others[1])
  await shows({ address, title: others[1] })

  // The old launcher has to be closed first: both use the same data folder, and start() overwrites
  // the only reference to it.
  await launcher.close()
  await start('cn', userData)
  // Nobody signs in after the restart, so the account must come from the data folder.
  await eventually(() => page('accountPage.profile?.user.mail')).toBe(others[1])
  await page('accountPage.logout()')
  await eventually(() => page(`localStorage.getItem('sites_user')`)).toBe('')
  // The site is opened for the first time in this run after the logout, so a session left from the
  // run before would show up in the title.
  await user.clickOn('[data-page="artwork"]')
  await shows(guest)
})

async function start(edition: 'global' | 'cn', userData?: string): Promise<void> {
  // The folder comes first, so that its `xdg-open` is found before one of the system.
  const env = { ...services.environment, PATH: `${folder}:${process.env.PATH}` }
  launcher = await startLauncher({ edition, env, ...(userData ? { userData } : {}) })
  user = userOf(launcher)
}

/**
 * Registers through the API in two evaluations, because the code between them is read from the
 * simulated services in the test's own process. The token waits in a global variable of the page,
 * where the second expression finds it by its bare name.
 */
async function signIn(): Promise<void> {
  await page(`(async () => {
    const { verify_token } = await apiService.accountFastLoginInit({ mail: '${mail}' })
    globalThis.verify_token = verify_token
  })()`)
  const code = services.codes.codeFor(mail)
  await page(`(async () => {
    const { verified_token } = await apiService.accountFastLoginVerify({ verify_token, code: '${code}' })
    await apiService.accountRegisterComplete({ verified_token, password: 'long-enough-1' })
  })()`)
}

/**
 * Compares only the given fields. Until the view exists the state is undefined, which doesn't
 * match, so the polling goes on.
 */
async function shows(expected: Partial<ViewState>): Promise<void> {
  await eventually(() => page(`document.querySelector('lazy-webview')?.state`)).toMatchObject(expected)
}

/** Clicks in the site. Without a screen, the page shows a screenshot of the site and passes clicks on. */
async function clickInSite([x, y]: readonly [x: number, y: number]): Promise<void> {
  // The position counts from the view's top left corner: with the view at (200, 80), the point
  // [170, 66] is clicked at (370, 146). toJSON() makes a plain object, since the fields of a
  // DOMRect are getters that serializing can lose.
  const place = `document.querySelector('lazy-webview').getBoundingClientRect().toJSON()`
  const { left, top } = (await page(place)) as { left: number; top: number }
  await user.click(left + x, top + y)
}

/** Position of a button in the shop that opens a new window. */
const offerOfTheWeek = [170, 66] as const

async function opened(): Promise<string[]> {
  // Without a file nothing has been opened, which gives an empty list. The filter drops the empty
  // piece after the last line break.
  const text = await readFile(path.join(folder, 'opened'), 'utf8').catch(() => '')
  return text.split('\n').filter(Boolean)
}

function page(expression: string): Promise<unknown> {
  return launcher.evaluate(expression)
}

/** Waits up to 30 s, since each site starts a browser of its own. */
function eventually<Value>(read: () => Promise<Value>) {
  return expect.poll(read, { timeout: 60_000, interval: 100 })
}
