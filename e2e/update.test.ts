import { appendFile, chmod, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { makeAuthority } from '../app/scripts/release/fixtures/certificates.ts'
import { makeStandIn } from '../app/scripts/release/fixtures/stand-in.ts'
import { signFile } from '../app/scripts/release/signatures.ts'
import { installDebianPackages } from '../app/scripts/setup.mjs'
import { signerOf } from '../platform/authenticode.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import { type Launcher, startLauncher, userOf } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** A newer launcher is out: from the question to its installer, and back to the launcher before this one. */

const script = new BackendScript()
const file = (...names: readonly string[]) => path.join(script.folder, ...names)
let services: SimulatedServices
let launcher: Launcher
let signer: string
let signed: Buffer

vi.setConfig({ testTimeout: 120_000 })

beforeAll(async () => {
  installDebianPackages(['nsis', 'osslsigncode'])
  services = await startServices()
  await services.releases.ready()
  process.env.LAUNCHER_ADDRESSES = services.environment.LAUNCHER_ADDRESSES
  const authority = await makeAuthority(script.folder)
  await makeStandIn(file('setup.exe'), '99.0.0.0')
  await appendFile(file('setup.exe'), Buffer.alloc(600 * 1024))
  await signFile(file('setup.exe'), 'Launcher', await authority.issue('Maker'))
  signer = (await signerOf(file('setup.exe'))) ?? ''
  signed = await readFile(file('setup.exe'))
  script.answerDialogs({})
  await writeFile(file('programs', 'xdg-open'), `#!/bin/sh\necho "$1" >> '${file('opened')}'\n`)
  await chmod(file('programs', 'xdg-open'), 0o755)
}, 300_000)

afterEach(async () => {
  await launcher?.close()
  services.faults.clear()
  services.releases.bytesPerSecond = 0
  await writeFile(file('opened'), '')
})

afterAll(async () => {
  await services.stop()
  script.remove()
})

const page = (expression: string) => launcher.evaluate(expression)
const dialog = () => page(`document.querySelector('dialog.active .dialog-title')?.textContent`)
const opened = async () => (await readFile(file('opened'), 'utf8').catch(() => '')).split('\n').filter(Boolean)
const press = (key: string) => userOf(launcher).press(key)
const shot = (name: string) => launcher.screenshot(`/tmp/upd-shots/${name}.png`)
const address = (name: string) => `${services.origin}/download/v99.1.0/${name}`

/** Starts a launcher that is about to hear of a release with this installer. */
async function start(installer: Buffer, body = ''): Promise<void> {
  services.releases.files.set('setup.exe', installer)
  services.releases.releases = [{ tag_name: 'v99.1.0', name: 'New', body, assets: ['setup.exe'] }]
  await mkdir(file('temp'), { recursive: true })
  launcher = await startLauncher({
    env: { ...services.environment, ...script.answerDialogs(answers), TMPDIR: file('temp'), QUOREL_UPDATE_SIGNER: signer },
  })
}

const answers = { 'The download is slow': 'Try another source', 'Switch Successful': 'OK' }

async function language(code: string) {
  await page(`i18n.setLanguage('${code}')`)
}
async function theme(name: string) {
  await page(`document.documentElement.dataset.theme = '${name}'`)
  await new Promise(r => setTimeout(r, 300))
}

test('a slow source gives way to another, and the installer takes over', async () => {
  services.v1Hosts.program = signed
  services.releases.bytesPerSecond = 15_000
  await start(signed, `DOWNLOAD_URL_V3=[${services.v1Hosts.addresses.giteeWeb}/setup.exe]`)
  await eventually(dialog).toBe('New version v99.1.0 is available')
  await new Promise(r => setTimeout(r, 500))
  for (const t of ['light', 'dark'])
    for (const l of ['zh-CN', 'ja-JP', 'en-US']) {
      await language(l)
      await theme(t)
      await shot(`choice-${t}-${l}`)
    }
  console.log('focus', await page(`document.activeElement.className`))
  await press('Escape')
  await eventually(dialog).toBe(undefined)
  await page(`document.querySelector('#version-info').click(), document.querySelector('#version-info').click()`)
  await eventually(dialog).toBe('New version v99.1.0 is available')
  await new Promise(r => setTimeout(r, 500))
  console.log('toasts', await page(`[...document.querySelectorAll('.toast')].map(t => t.textContent)`))
  await press('Enter')
  await new Promise(r => setTimeout(r, 3000))
  for (const l of ['zh-CN', 'ja-JP', 'en-US']) {
    await language(l)
    await shot(`download-${l}`)
    console.log(await page(`document.querySelector('.loading-overlay')?.textContent.trim()`))
  }
  await expect.poll(() => script.dialogs.length, { timeout: 60_000 }).toBe(1)
  console.log(script.dialogs)
  await expect.poll(opened, { timeout: 20_000 }).toEqual([file('temp', 'vessarine-update', 'update-setup.exe')])
  expect(await launcher.close()).toBe(0)
  console.log((await launcher.log()).split('\n').filter(l => l.includes('[Update]')).join('\n'))
})

test('an installer that was changed on its way never starts', async () => {
  services.faults.add('packages', { kind: 'damage' })
  await start(signed)
  await eventually(dialog).toBe('New version v99.1.0 is available')
  await press('Enter')
  await eventually(dialog).toBe('Auto update failed')
  await new Promise(r => setTimeout(r, 500))
  for (const t of ['light', 'dark'])
    for (const l of ['zh-CN', 'ja-JP', 'en-US']) {
      await language(l)
      await theme(t)
      await shot(`failed-${t}-${l}`)
    }
  expect(await opened()).toEqual([`${services.origin}/github/launcher/launcher/releases`])
  await press('Enter')
  await eventually(async () => (await opened()).at(-1)).toBe(address('setup.exe'))
  expect(await readdir(file('temp', 'vessarine-update'))).toEqual([])
  await page(`(void updates, 0)`).catch(() => {})
  await page(`showRuntimeDecision`).catch(() => {})
})

test('the previous launcher takes over', async () => {
  services.v1Hosts.program = signed
  await start(signed)
  await eventually(dialog).toBe('New version v99.1.0 is available')
  await press('Escape')
  await language('ja-JP')
  const folder = await page(`configService.getVtsPath()`)
  console.log('vts', folder)
  await page(`void modelsFailures.switchToV1({ vtsPath: configService.getVtsPath() }, true)`)
  await new Promise(r => setTimeout(r, 600))
  await shot('v1-confirm')
  await press('Tab'); await press('Tab')
  console.log('focus', await page(`document.activeElement.textContent`))
  await page(`document.querySelector('dialog.active .btn-primary').click()`)
  await expect.poll(() => script.dialogs.length, { timeout: 60_000 }).toBe(2)
  console.log(script.dialogs.at(-1), await opened())
  expect(await launcher.close()).toBe(0)
  console.log((await launcher.log()).split('\n').filter(l => l.includes('[V1')).join('\n'))
})
