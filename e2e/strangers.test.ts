import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { chmodSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher, startLauncher, startSimulatedVts } from './launcher.ts'
import { eventually } from './panel.ts'
import { BackendScript } from './script.ts'

/** Streamers import what people give them whom they don't know. None of it gets further than it should. */

const script = new BackendScript()
const userData = path.join(script.folder, 'user')
const visits: string[] = []
const trap = createServer((request, response) => {
  visits.push(String(request.url))
  response.end()
})
let vts: SimulatedVts
let launcher: Launcher
let address: string
let registered: string

beforeAll(async () => {
  await once(trap.listen(0, '127.0.0.1'), 'listening')
  address = `http://127.0.0.1:${(trap.address() as AddressInfo).port}/`
  vts = await startSimulatedVts({ settings: { modelLoadTime: 50, modelLoadPause: 0 } })
  const env = script.answerDialogs({})
  const opener = path.join(script.folder, 'programs', 'xdg-open')
  writeFileSync(opener, `#!/bin/sh\necho "$1" >> '${script.folder}/opened'\n`)
  chmodSync(opener, 0o755)
  launcher = await startLauncher({ edition: 'global', userData, vtsRoot: vts.folder, env })
  await page(`(controlPanelPage.currentTab = 'workflow', controlPanelPage.enterControlPanel())`)
  registered = registry()
}, 60_000)
beforeEach(() => page(forgetMessages))
afterAll(async () => {
  await launcher.close()
  await vts.stop()
  trap.close()
  script.remove()
}, 60_000)

const page = (expression: string) => launcher.evaluate(expression)
const toasts = () => page(`[...document.querySelectorAll('.toast')].map(({ textContent }) => textContent)`)
const registry = () => readFileSync(path.join(userData, 'registry.json'), 'utf8')
const filesIn = (folder: string) => readdirSync(folder, { recursive: true }).map(String).sort()

interface Gift {
  readonly script?: object
  /** Of one item, below the folder that has it. */
  readonly files?: readonly string[]
}

function wrap({ script: workflow = { steps: [] }, files = [] }: Gift): string {
  const content = Buffer.from('x')
  const sha256 = createHash('sha256').update(content).digest('hex')
  const places = files.map(file => ({ path: `assets/0/Owl/${file}`, sha256 }))
  const assets = files.length > 0 ? [{ domain: 'items', fileName: 'Owl', isFolder: true, files: places }] : []
  const texts = {
    'assets.json': { schema: 'cp_bundle_assets', assets },
    'manifest.json': { schema: 'cp_bundle', type: 'cp_workflow_share', script: workflow },
  }
  const described = Object.entries(texts).map(([name, record]) => [name, Buffer.from(JSON.stringify(record))])
  const bundle = path.join(script.folder, 'gift.zip')
  writeFileSync(
    bundle,
    zipSync({ ...Object.fromEntries([...places.map(place => [place.path, content]), ...described]) }),
  )
  return bundle
}

const imported = 'Workflow imported as'
const tooMuch = 'The share package holds more than anybody could use; nothing was imported'

test.each<[string, () => Gift, string]>([
  [
    'music on a computer of theirs',
    () => ({ script: { audios: [{ url: 'file://attacker.example/share/s.mp3' }, { url: `${address}s.mp3` }] } }),
    imported,
  ],
  ['a program beside an item', () => ({ files: ['owl.model3.json', 'a.exe', 'desktop.ini'] }), imported],
  ['nothing but a program', () => ({ files: ['a.exe'] }), 'The share package is damaged; nothing was imported'],
  ['a step for each second of a day', () => ({ script: { steps: Array(86_400).fill({ type: 'wait' }) } }), tooMuch],
  ['a thousand songs at once', () => ({ script: { audios: Array(1000).fill({ url: `${address}s.mp3` }) } }), tooMuch],
  [
    'a picture from elsewhere in each text',
    () => ({ script: { name: `<img src="${address}name.png">`, notes: `<script src="${address}notes.js"></script>` } }),
    imported,
  ],
])('%s', async (_gift, give, told) => {
  const bundlePath = JSON.stringify(wrap(give()))
  await page(`controlPanelPage.getTab('workflow')._importWorkflow({ bundlePath: ${bundlePath} })`)
  await eventually(toasts).toEqual([expect.stringContaining(told)])
})

test('nothing of it is where it should not be, and nobody was asked', async () => {
  expect(filesIn(path.join(vts.folders.items, 'Owl'))).toEqual(['owl.model3.json'])
  const everything = [...filesIn(vts.folder), ...filesIn(userData)]
  expect(everything.filter(file => /\.(exe|ini)$/.test(file) && !/VTube Studio\.exe$/.test(file))).toEqual([])
  expect(registry()).toBe(registered)
  expect(visits).toEqual([])
  expect(filesIn(script.folder)).not.toContain('opened')
  const clips = `controlPanelPage.getTab('workflow').store.listScripts().flatMap(({ audios }) => audios)`
  expect(await page(`${clips}.map(({ path, url, missing }) => [path, url, missing])`)).toEqual([
    ['', '', true],
    ['', '', true],
  ])
  expect(await page(`apiService.cpPlayableFile('file://attacker.example/share/s.mp3')`)).toMatchObject({
    success: false,
  })
})
