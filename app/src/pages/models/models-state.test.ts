import { beforeEach, expect, test, vi } from 'vitest'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { configService } from '../../services/config-service.ts'
import { modelsLoadCachedEntries, modelsSaveCachedEntries } from './catalog-cache.ts'
import { modelEntry } from './fake-models.ts'
import { type CataloguePage, modelsLoadVtsPath, modelsRefreshModels, modelsSelectVtsDirectory } from './models-state.ts'

const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

const drawn: string[] = []
let roomForLast = 0
vi.mock('./shrink-image.ts', () => ({
  async shrinkImage(icon: string, characters: number) {
    if (icon.startsWith('never')) await new Promise(() => {})
    drawn.push(icon.slice(0, 1))
    roomForLast = characters
    return `small ${icon.slice(0, 1)}`
  },
}))
vi.mock('../../utils/toast.ts')

let isLaunching = false

/** Returns a page that records each list that the user has seen. */
function fakePage(vtsPath: string | null = null): CataloguePage & { readonly seen: string[] } {
  const seen: string[] = []
  const page: CataloguePage = {
    vtsPath,
    models: [],
    modelsFolder: null,
    hasScanned: false,
    scanFailure: '',
    _refreshedOnLoad: false,
    _modelsRequestToken: 0,
    updateVtsPathDisplay() {},
    renderModelList: () => void seen.push(page.hasScanned ? namesOf(page.models) : 'scanning'),
    refreshModels: () => modelsRefreshModels(page),
    namesRunningWork: () => isLaunching,
  }
  return Object.assign(page, { seen })
}

const namesOf = (entries: readonly ModelCatalogEntry[]) => entries.map(({ name }) => name).join(' ')
const [a, b, c] = ['A', 'B', 'C'].map(name => modelEntry(name)) as [
  ModelCatalogEntry,
  ModelCatalogEntry,
  ModelCatalogEntry,
]

beforeEach(() => {
  bridge.reset({ validateAndFixVtsPath: { valid: true, path: 'D:\\VTS' } })
  configService.setVtsPath('')
  isLaunching = false
})

test('the models page shows the cards of the last time before any request, and keeps their order', async () => {
  configService.setVtsPath('D:\\VTS')
  await modelsSaveCachedEntries('D:\\VTS', [b, a])
  bridge.answers.scanModelCatalog = [[a, b, c]]
  const page = fakePage()
  const loading = modelsLoadVtsPath(page)
  expect(page.seen).toEqual(['B A'])
  await loading
  expect(page.seen).toEqual(['B A', 'B A C'])
  expect(namesOf(modelsLoadCachedEntries('D:\\VTS'))).toBe('B A C')
})

test('the models of one folder never become those of another', async () => {
  bridge.answers.scanModelCatalog = [[a], []]
  const page = fakePage('D:\\VTS')
  await page.refreshModels()
  page.vtsPath = 'E:\\Other'
  await page.refreshModels()
  expect(namesOf(page.models)).toBe('')
  expect(modelsLoadCachedEntries('E:\\Other')).toEqual([])
  expect(namesOf(modelsLoadCachedEntries('D:\\VTS'))).toBe('A')
})

test('when the user chooses another folder, the old cards go before anything else is asked', async () => {
  const checked = Promise.withResolvers<object>()
  bridge.answers = { scanModelCatalog: [[a], [b]], selectVtsDir: 'E:\\Other', validateAndFixVtsPath: checked.promise }
  const page = fakePage('D:\\VTS')
  await page.refreshModels()
  const chosen = modelsSelectVtsDirectory(page)
  await vi.waitFor(() => expect(page.seen.at(-1)).toBe('scanning'))
  checked.resolve({ valid: true, path: 'E:\\Other' })
  await chosen
  expect(page.seen.at(-1)).toBe('B')
  expect(configService.getVtsPath()).toBe('E:\\Other')
})

test('two clicks ask for one folder, and a long scan of it does not keep the user from another', async () => {
  const valid = (path: string) => ({ valid: true, path })
  bridge.answers = {
    selectVtsDir: ['E:\\Slow', 'F:\\Other'],
    validateAndFixVtsPath: [valid('E:\\Slow'), valid('F:\\Other')],
    scanModelCatalog: [new Promise(() => {}), [b]],
  }
  const page = fakePage('D:\\VTS')
  for (const _click of [1, 2]) void modelsSelectVtsDirectory(page)
  await vi.waitFor(() => expect(bridge.journal).toContain('scanModelCatalog'))
  await modelsSelectVtsDirectory(page)
  expect(page.seen.at(-1)).toBe('B')
  expect(configService.getVtsPath()).toBe('F:\\Other')
})

test('choosing a folder without VTube Studio and cancelling keeps the previous folder', async () => {
  const verdict = { valid: false, cancelled: true }
  bridge.answers = { selectVtsDir: 'E:\\Pictures', validateAndFixVtsPath: verdict, scanModelCatalog: [[a]] }
  configService.setVtsPath('D:\\VTS')
  const page = fakePage('D:\\VTS')
  await modelsSelectVtsDirectory(page)
  expect([page.vtsPath, configService.getVtsPath(), page.seen.at(-1)]).toEqual(['D:\\VTS', 'D:\\VTS', 'A'])
})

test('a launch keeps its folder, also when it begins while the user chooses another', async () => {
  const chosen = Promise.withResolvers<string>()
  bridge.answers.selectVtsDir = chosen.promise
  configService.setVtsPath('D:\\VTS')
  const page = fakePage('D:\\VTS')
  const choosing = modelsSelectVtsDirectory(page)
  await vi.waitFor(() => expect(bridge.journal).toEqual(['selectVtsDir']))
  isLaunching = true
  chosen.resolve('E:\\Other')
  await choosing
  await modelsSelectVtsDirectory(page)
  expect(bridge.journal).toEqual(['selectVtsDir'])
  expect([page.vtsPath, configService.getVtsPath()]).toEqual(['D:\\VTS', 'D:\\VTS'])
})

test('a scan that is still under way when the folder changes says nothing about the new one', async () => {
  bridge.answers.scanModelCatalog = [[a]]
  const page = fakePage('D:\\VTS')
  const scan = page.refreshModels()
  page.vtsPath = 'E:\\Other'
  expect(await scan).toEqual({ success: false, skipped: true })
  expect(page.models).toEqual([])
})

test('the models page shows the newer of two scans, also when it answers first', async () => {
  const slow = Promise.withResolvers<readonly ModelCatalogEntry[]>()
  bridge.answers.scanModelCatalog = [slow.promise, [b]]
  const page = fakePage('D:\\VTS')
  const first = page.refreshModels()
  await page.refreshModels()
  slow.resolve([a])
  expect(await first).toEqual({ success: false, skipped: true })
  expect(namesOf(page.models)).toBe('B')
})

test('the models page keeps its cards when a scan fails', async () => {
  bridge.answers.scanModelCatalog = [[a, b], [], new Error('gone')]
  const page = fakePage('D:\\VTS')
  await page.refreshModels()
  await page.refreshModels()
  expect(namesOf(page.models)).toBe('A B')
  expect(await page.refreshModels()).toEqual({ success: false, error: 'gone', keptCached: true })
  expect(namesOf(page.models)).toBe('A B')
  expect(bridge.journal.at(-1)).toMatch(/^warning/)
})

test.each([
  ['is refused', { valid: false, cancelled: true }, '', 0],
  ['is on a disconnected disk', { valid: false, cancelled: true, mayReturn: true }, 'D:\\VTS', 1],
  ['cannot be checked', { valid: false, error: 'gone' }, 'D:\\VTS', 1],
  ['is mended', { valid: true, fixed: true, path: 'E:\\VTS' }, 'E:\\VTS', 1],
])('the models page opens with a saved folder of VTube Studio that %s', async (_case, verdict, saved, scans) => {
  configService.setVtsPath('D:\\VTS')
  bridge.answers = { validateAndFixVtsPath: verdict, scanModelCatalog: [[a]] }
  const page = fakePage()
  await modelsLoadVtsPath(page)
  expect(configService.getVtsPath()).toBe(saved)
  expect(page.vtsPath).toBe(saved || null)
  expect(bridge.calls.filter(([name]) => name === 'scanModelCatalog')).toHaveLength(scans)
  expect(page.seen.at(-1)).toBe(scans ? 'A' : '')
})

test('an open question about the old folder does not change the folder that the user chooses meanwhile', async () => {
  configService.setVtsPath('D:\\VTS')
  const question = Promise.withResolvers<object>()
  const chosen = { valid: true, path: 'E:\\Other' }
  bridge.answers = {
    validateAndFixVtsPath: [question.promise, chosen],
    selectVtsDir: 'E:\\Other',
    scanModelCatalog: [[a]],
  }
  const page = fakePage()
  const loading = modelsLoadVtsPath(page)
  await modelsSelectVtsDirectory(page)
  question.resolve({ valid: false, cancelled: true })
  await loading
  expect([page.vtsPath, configService.getVtsPath(), page.seen.at(-1)]).toEqual(['E:\\Other', 'E:\\Other', 'A'])
})

test('the models page ignores a damaged record of the last list', () => {
  for (const text of ['{', '{"a":1}', 'null']) {
    localStorage.setItem('models.catalog.cache::D:\\VTS', text)
    expect(modelsLoadCachedEntries('D:\\VTS')).toEqual([])
  }
})

test('the models page shows its list before icons are shrunk', async () => {
  const icon = 'X'.repeat(600_000)
  bridge.answers.scanModelCatalog = [['never', 'B'].map(name => modelEntry(name, { iconBase64: name + icon }))]
  expect(await fakePage('D:\\VTS').refreshModels()).toMatchObject({ success: true })
  expect(namesOf(modelsLoadCachedEntries('D:\\VTS'))).toBe('never B')
})

test('icons that don’t fit into local storage are stored small, and each is shrunk only once', async () => {
  const list = (letters: string) => [...letters].map(x => modelEntry(x, { iconBase64: x.repeat(600_000) }))
  const keptIcons = async (letters: string) => {
    drawn.length = 0
    await modelsSaveCachedEntries('D:\\VTS', list(letters))
    return modelsLoadCachedEntries('D:\\VTS').map(entry => entry.iconBase64?.slice(0, 9))
  }
  expect([await keptIcons('A'), drawn]).toEqual([['AAAAAAAAA'], []])
  expect([await keptIcons('AB'), drawn]).toEqual([
    ['small A', 'small B'],
    ['A', 'B'],
  ])
  expect([await keptIcons('ABC'), drawn]).toEqual([['small A', 'small B', 'small C'], ['C']])
})

test('icons from files are stored small too, and a thousand of them fit into local storage', async () => {
  const names = Array.from({ length: 1000 }, (_, number) => String(number))
  const address = (name: string) => `https://launcher.invalid/${name.padStart(60, '0')}`
  await modelsSaveCachedEntries(
    'D:\\VTS',
    names.map(name => modelEntry(name, { iconBase64: address(name) })),
  )
  expect(modelsLoadCachedEntries('D:\\VTS').at(-1)?.iconBase64).toBe('small h')
  expect(roomForLast).toBeLessThanOrEqual(1000)
})
