/*
 * Runs the preset catalogue, the storage choice and the remote sync together against a fake
 * bridge, and checks some pure helpers with tables of input and result. `openPage` sets the
 * bridge's answers and joins the objects; a test then calls them and reads `bridge.journal` for
 * questions, messages and called names, or `bridge.calls` for the requests themselves. The tests
 * share one bridge, so its state has to be set again by `openPage` before a test relies on it.
 * Translations are replaced by the last part of their key and the given values, and the expected
 * strings are written in that form.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { LivePresetSummary } from '../../../bridge/live-presets.ts'
import { features } from '../../config/features.ts'
import { i18n } from '../../services/i18n.ts'
import { findFirstReleaseWithPresets, LivePresetCatalogSources } from '../../services/live-preset-catalog-sources.ts'
import { stage } from '../../stage/stage.ts'
import { downloadProgress, formatBytes } from './download-progress.ts'
import { offerNewDownload } from './new-download.ts'
import { PresetCatalog } from './preset-catalog.ts'
import { publisherDisplayName } from './publisher-name.ts'
import { RemoteSync } from './remote-sync.ts'
import { repairPreset } from './repair-preset.ts'
import { StorageChoice } from './storage-choice.ts'
import { isSyncDue } from './sync-plan.ts'

/**
 * `vi.hoisted` runs before the static imports, and so do the `vi.mock` calls. An ordinary constant
 * would not exist yet when the mocked modules are loaded.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))
/**
 * What the user replies to every question. It is an object so that a test can change the reply
 * after the mock has been set up.
 */
const answers = vi.hoisted(() => ({ agrees: true }))

vi.mock('../../utils/toast.ts')
// Writes down the title of each question with its values, so a test can tell which question was
// asked and how often.
vi.mock('../../components/choice-dialog.ts', () => ({
  showChoices: async (describe: () => { readonly title: string }) => {
    bridge.journal.push(`asks ${describe().title}`)
    return answers.agrees
  },
}))

const preset = { livePresetId: 'p', packageId: 'stage', dependencyAssets: [] } as unknown as LivePresetSummary
/**
 * Version 2 is what the catalogue offers by default. Tests spread the same object into the list of
 * installed packages, with another version where the two should differ.
 */
const offer = (packageId: string, version = '2') => ({
  packageId,
  version,
  sha256: '',
  title: packageId,
  enabled: true,
})
/**
 * With 50 GB free, no question about little space comes up. The test about that question lowers
 * the number.
 */
const storage = {
  success: true,
  storageRoot: 'D:\\Presets',
  availableBytes: 50 * 1024 ** 3,
  developmentBuildPath: false,
  isDisconnected: false,
  unmoved: [],
}

/**
 * The given answers are spread last and so replace the defaults by name. An array holds the
 * answers to successive calls, so its order must match the order in which the code asks.
 */
function openPage(answersOfBackend: Record<string, unknown> = {}) {
  const status: string[] = []
  bridge.reset({
    officialLivePresetList: { success: true, livePresets: [preset], packages: [], assetRegistry: [] },
    officialStorageInfo: storage,
    officialReleaseList: { success: true, releases: [] },
    officialRemotePrune: { success: true, prunedCount: 0, pruned: [] },
    officialPackageList: { success: true, packages: [] },
    officialRemoteCatalog: { success: true, isComplete: true, packages: [] },
    officialRemotePackageDownload: { success: true },
    ...answersOfBackend,
  })
  // `status` gets an entry only when the loading display is shown, not when it is hidden. The
  // progress stands first, as in `32 officialUpdatesFound`.
  const view = {
    render: () => {},
    renderStorageInfo: () => {},
    setSyncAvailable: () => {},
    showError: (text: string) => bridge.journal.push(`shows ${text}`),
    setLoading: (show: boolean, text = '', { progress = 0 } = {}) => show && status.push(`${progress} ${text}`),
  }
  const work = {
    installBackgrounds: async () => ({ total: 1 }),
    warmUpBackgrounds: async () => bridge.journal.push('warms up'),
  }
  const catalogue = new PresetCatalog(view, work)
  // `opened` is declared further down. That works because only tests call this function, after the
  // whole module has been evaluated.
  opened.push(catalogue)
  const choice = new StorageChoice(catalogue, view)
  return { catalogue, choice, status, sync: new RemoteSync(catalogue, view, work, choice) }
}

/**
 * Catalogues react to each other's changes, so one left over from an earlier test could read from
 * the bridge in the middle of the next one.
 */
const opened: PresetCatalog[] = []

/**
 * The ids in the order of the requests. Failed downloads are among them, because this reads what
 * was asked and not what was answered.
 */
const downloaded = () =>
  bridge.calls
    .filter(([name]) => name === 'officialRemotePackageDownload')
    .map(([, request]) => (request as { package: { packageId: string } }).package.packageId)

// `splice(0)` empties the list while handing out its entries, so each catalogue is destroyed once.
// Real timers come back because one test replaces `Date`.
beforeEach(() => {
  for (const catalogue of opened.splice(0)) catalogue.destroy()
  answers.agrees = true
  vi.useRealTimers()
  // For example, `livePresets.downloadAgain` with the title `Tea` and the files `cup.png` becomes
  // `downloadAgain Tea cup.png`. The values follow the order of the object's properties, so
  // changing that order in the code changes the expected strings.
  vi.spyOn(i18n, 't').mockImplementation((key, given) =>
    [key.split('.').at(-1), ...(typeof given === 'object' ? Object.values(given) : [])].join(' '),
  )
})

test('the first visit without presets downloads them; later visits check for updates, but not during a show', async () => {
  const none = { success: true, livePresets: [], packages: [] }
  // The first list is empty and the second has the preset, as if the download in between had
  // brought it.
  const { catalogue, sync } = openPage({
    officialLivePresetList: [none, { ...none, livePresets: [preset] }],
    officialRemoteCatalog: { success: true, isComplete: true, packages: [offer('stage')] },
  })
  await catalogue.open()
  expect([catalogue.livePresets.length, downloaded()]).toEqual([1, ['stage']])
  expect(bridge.journal).toContain('warms up')
  // The visit has just checked, so the next check is not due and resolves to undefined.
  expect(await sync.autoSyncRemotePackages({ repairEmptyCatalog: false })).toBeUndefined()
  // Only `Date` is replaced. Faking the timers too could leave awaited work hanging.
  vi.useFakeTimers({ now: Date.now() + 31 * 60_000, toFake: ['Date'] })
  // The check is due by now, so only the running show can hold it back.
  const playing = vi.spyOn(stage, 'show', 'get').mockReturnValue({} as never)
  expect(await sync.autoSyncRemotePackages({ repairEmptyCatalog: false })).toBeUndefined()
  playing.mockRestore()
  // The list of installed packages is still the empty default, so the offered package is
  // downloaded once more.
  expect(await sync.autoSyncRemotePackages({ repairEmptyCatalog: false })).toMatchObject({
    success: true,
    downloadedCount: 1,
  })
})

test.each([
  [0, true],
  [Date.now() - 29 * 60_000, false],
  [Date.now() - 31 * 60_000, true],
  // A time in the future, written while the clock was wrong
  [Date.now() + 365 * 24 * 3600_000, true],
])('after a check for presets at %i the next one is due: %s', (lastSync, isDue) => {
  // The table is built before the tests run, so its times are slightly older than this
  // `Date.now()`. A minute of distance on either side of the half hour keeps that from mattering.
  // A future time gives a negative age, which a plain comparison would take for a recent check.
  expect(isSyncDue(lastSync, Date.now(), false)).toBe(isDue)
})

test('a check for presets downloads only changed packages, or all when the user asks; one failure does not stop it', async () => {
  const packages = ['a', 'b', 'c'].map(name => offer(name)).concat({ ...offer('off'), enabled: false })
  // `a` is installed in the offered version, `b` in another one, and `c` not at all. That leaves
  // `b` and `c` to download, and the two download answers make `b` fail and `c` succeed. The
  // installed `b` has the higher version, so being different is enough.
  const { sync, status, catalogue } = openPage({
    officialRemoteCatalog: { success: true, isComplete: true, packages },
    officialPackageList: {
      success: true,
      packages: [
        { ...offer('a'), remoteSha256: '' },
        { ...offer('b', '3'), remoteSha256: '' },
      ],
    },
    officialRemotePackageDownload: [{ success: false, error: 'broken' }, { success: true }],
  })
  const automatic = await sync.checkRemoteUpdates({ manual: false, repairEmptyCatalog: false })
  expect(automatic).toMatchObject({
    downloadedCount: 1,
    failed: [{ packageId: 'b', error: 'broken' }],
    skippedCount: 1,
  })
  // This check had a failure, and it must not have removed any stored package.
  expect(bridge.journal).not.toContain('officialRemotePrune')
  // Only the package that still has to be fetched stays in the list.
  expect(catalogue.remotePackages).toMatchObject([{ packageId: 'b' }])
  expect(bridge.journal).toContain('warning remotePartialFailed 1')
  // Cuts each entry down to progress and key, since the values after them don't matter here. The
  // first of the two downloads begins at 35, the second at 58.
  expect(status.map(text => text.split(' ').slice(0, 2).join(' '))).toEqual(
    expect.arrayContaining([
      '32 officialUpdatesFound',
      '35 downloadingPackageProgress',
      '58 downloadingPackageProgress',
    ]),
  )

  // Forgets the requests of the automatic check, so that `downloaded()` tells only of the manual
  // one. That one fetches `a` too, although its version is the same.
  bridge.calls = []
  await sync.checkRemoteUpdates({ manual: true, repairEmptyCatalog: false })
  expect(downloaded()).toEqual(['a', 'b', 'c'])
  expect(bridge.journal).toContain('success remoteUpdated 2')
  const [lastDownload, prune] = ['officialRemotePackageDownload', 'officialRemotePrune'].map(called =>
    bridge.calls.findLastIndex(([name]) => name === called),
  )
  // If nothing was pruned, the index is -1 and the comparison fails, so this also proves that the
  // call was made.
  expect(prune).toBeGreaterThan(lastDownload ?? 0)
  // The disabled package is left out of the list that pruning gets.
  expect(bridge.calls[prune ?? 0]?.[1]).toEqual({ packages: packages.slice(0, 3), edition: 'global' })
})

test.each([
  ['has it', { resolvedPayloadPath: 'D:/cup.png' }, []],
  ['lacks it too', {}, ['warning packageIncomplete Tea cup.png']],
])('a preset that lacks a file offers to download its package again, which %s', async (_what, file, told) => {
  const tea = { ...preset, title: 'Tea' }
  // The page has loaded nothing before, so the preset that is examined afterwards comes from the
  // list read after the download. Whether its `cup` has a payload path decides about the warning.
  const { catalogue, sync } = openPage({
    officialLivePresetList: {
      success: true,
      livePresets: [{ ...tea, dependencyAssets: [{ assetId: 'cup', ...file }] }],
    },
    officialRemoteCatalog: { success: true, isComplete: true, packages: [offer('stage'), offer('other')] },
  })
  await offerNewDownload(tea, [{ assetId: 'cup', missingFile: 'cup.png' }], { catalogue, sync })
  // `other` is offered and not installed either, but only the preset's own package is fetched.
  expect([bridge.journal[0], downloaded()]).toEqual(['asks downloadAgain Tea cup.png', ['stage']])
  expect(bridge.journal.filter(entry => entry.startsWith('warning'))).toEqual(told)
})

test('a damaged package is downloaded again at the next check, or at once when the user asks', async () => {
  // The version equals the offered one, so the damage alone is the reason for the automatic
  // download.
  const installed = { ...offer('stage'), remoteSha256: '', isDamaged: true }
  const { sync } = openPage({
    officialPackageList: { success: true, packages: [installed] },
    officialRemoteCatalog: [
      { success: true, isComplete: true, packages: [offer('stage')] },
      { success: true, isComplete: true, packages: [offer('stage'), offer('other')] },
      { success: true, isComplete: true, packages: [offer('stage'), offer('other')] },
      { success: true, isComplete: true, packages: [offer('other')] },
    ],
  })
  await sync.checkRemoteUpdates({ manual: false, repairEmptyCatalog: false })
  expect(downloaded()).toEqual(['stage'])
  const show = { ...preset, title: 'Show' }
  // Two of the three repairs are for the same package and share one download. Together with the
  // earlier check that makes `stage` twice and `other` once.
  await Promise.all([show, show, { ...show, packageId: 'other' }].map(one => repairPreset({ sync }, one)))
  expect(downloaded()).toEqual(['stage', 'stage', 'other'])
  // The last catalogue answer no longer offers `stage`, so the count stays at 3 and the user is
  // told.
  await repairPreset({ sync }, show)
  expect([downloaded().length, bridge.journal.at(-1)]).toEqual([3, 'warning notOffered Show'])
})

test.each([
  ['2', ['warning remotePartialFailed 1', 'success remoteAlreadyLatest']],
  ['1', ['warning remotePartialFailed 1']],
])('after a failed download, version %s is called the latest only if it is', async (version, messages) => {
  // A manual check downloads even an unchanged package. If that fails, an installed version 2 is
  // still the latest and both messages are right, while version 1 is outdated and gets only the
  // warning.
  const { sync, status } = openPage({
    officialRemoteCatalog: { success: true, isComplete: true, packages: [offer('stage')] },
    officialPackageList: { success: true, packages: [{ ...offer('stage', version), remoteSha256: '' }] },
    officialRemotePackageDownload: { success: false, error: 'broken' },
  })
  await sync.checkRemoteUpdates({ manual: true, repairEmptyCatalog: false })
  expect(bridge.journal.filter(line => /^(warning|success)/.test(line))).toEqual(messages)
  expect(status.some(text => text.includes('AlreadyLatest'))).toBe(version === '2')
})

test('an unreadable catalogue changes nothing, and only a check that the user started shows a warning', async () => {
  const { sync } = openPage({ officialRemoteCatalog: { success: false, error: 'no network' } })
  // Both checks fail in the same way, so the single warning expected below must come from the
  // manual one.
  for (const manual of [false, true]) await sync.checkRemoteUpdates({ manual, repairEmptyCatalog: false })
  expect(bridge.journal.filter(line => line.startsWith('warning'))).toEqual(['warning no network'])
  expect(bridge.journal).not.toContain('officialRemotePrune')
})

test('presets that cannot be read are not downloaded again, and stay on the page', async () => {
  const held = { success: false, error: 'held' }
  const list = { success: true, livePresets: [preset], packages: [] }
  // The lists are used up in this order: opening fails, the refresh succeeds, and the last load
  // fails again.
  const { catalogue, sync } = openPage({
    officialLivePresetList: [held, list, held],
    officialRemoteCatalog: { success: true, isComplete: true, packages: [offer('stage')] },
    officialPackageList: held,
  })
  await catalogue.open()
  // A failed read must not be taken for an empty catalogue. An empty one would start a download,
  // as on the first visit.
  expect([bridge.journal.at(-1), bridge.journal.includes('officialRemoteCatalog')]).toEqual(['shows held', false])
  await catalogue.refreshIfStale({ skipRemoteSync: true })
  // The installed packages can't be read either, so there is nothing to compare the offer with,
  // and not even a manual check downloads.
  await sync.checkRemoteUpdates({ manual: true, repairEmptyCatalog: false })
  await catalogue.load()
  // The failed load at the end leaves the presets of the last good one in place.
  expect([catalogue.livePresets, downloaded()]).toEqual([[expect.objectContaining(preset)], []])
  expect(bridge.journal.filter(line => line.startsWith('warning'))).toEqual(['warning held', 'warning held'])
})

test.each(['isHeld', 'isDamaged'])('no preset counts as gone while its package cannot be read: %s', async fault => {
  const [song, standIn] = [
    { ...preset, title: 'Song' },
    { ...preset, livePresetId: 'stage', [fault]: true },
  ]
  const { catalogue } = openPage({
    officialLivePresetList: [[song], [standIn], [song], []].map(livePresets => ({ success: true, livePresets })),
  })
  for (const _ of [1, 2, 3]) await catalogue.load({ skipRemoteSync: true, warnsAboutRemoved: true })
  expect(bridge.journal.join()).not.toContain('gone')
  await catalogue.load({ skipRemoteSync: true, warnsAboutRemoved: true })
  expect(bridge.journal).toContain('warning gone Song')
})

test('a catalogue with only some of the packages removes no others', async () => {
  // The catalogue says itself that it is not complete. Pruning by it could remove packages that it
  // merely doesn't mention, but downloading from it is fine.
  const { sync } = openPage({ officialRemoteCatalog: { success: true, isComplete: false, packages: [offer('a')] } })
  expect(await sync.checkRemoteUpdates({ manual: true, repairEmptyCatalog: false })).toMatchObject({
    downloadedCount: 1,
  })
  expect(bridge.journal).not.toContain('officialRemotePrune')
})

test('a full disk offers the user another folder for presets, once', async () => {
  const low = {
    success: false,
    code: 'LIVE_PRESET_DISK_SPACE_LOW',
    requiredBytes: 2048,
    availableBytes: 1024,
    storageRoot: 'C:',
  }
  // `a` runs out of space, the user picks a folder, and the second try succeeds. Then `b` runs out
  // of space too and fails without another question.
  const { sync, catalogue } = openPage({
    officialRemoteCatalog: { success: true, isComplete: true, packages: [offer('a'), offer('b')] },
    officialStorageChoose: { ...storage, storageRoot: 'E:\\Presets' },
    officialRemotePackageDownload: [low, { success: true }, low],
  })
  const result = await sync.checkRemoteUpdates({ manual: false, repairEmptyCatalog: false })
  expect(result).toMatchObject({ downloadedCount: 1, failed: [{ packageId: 'b' }] })
  expect(bridge.journal.filter(line => line.startsWith('asks'))).toEqual(['asks storageSpaceLow 2.0KB 1.0KB C:'])
  // The shown folder is the one that the backend reports in `officialStorageInfo`, which this test
  // leaves unchanged, and not the answer to the choice.
  expect(catalogue.storageInfo?.storageRoot).toBe('D:\\Presets')
})

test('the user is asked once about little disk space, before the first automatic download', async () => {
  const { sync, catalogue } = openPage({
    officialStorageInfo: { ...storage, availableBytes: 9.5 * 1024 ** 3 },
    officialRemoteCatalog: { success: true, isComplete: true, packages: [offer('a')] },
  })
  answers.agrees = false
  await catalogue.load({ skipRemoteSync: true })
  // Declining doesn't stop the download. The installed list stays empty, so both checks fetch `a`,
  // but only the first one asks.
  for (const _ of [1, 2]) await sync.checkRemoteUpdates({ manual: false, repairEmptyCatalog: false })
  expect(bridge.journal.filter(line => line.startsWith('asks'))).toEqual([
    'asks lowStorageAutoDownloadConfirm 9.50GB 1',
  ])
  expect(downloaded()).toEqual(['a', 'a'])
})

test('an asset’s registry entry comes from the dependency itself, or else from its package', async () => {
  const asset = { packageId: 'stage', assetId: 'hat' }
  // One dependency has no entry of its own, one brings its own, and one has no ids by which an
  // entry could be found.
  const dependencies = [asset, { ...asset, assetRegistry: { mine: true } }, { title: 'nobody' }]
  const { catalogue } = openPage({
    officialLivePresetList: {
      success: true,
      livePresets: [{ ...preset, dependencyAssets: dependencies }],
      assetRegistry: [{ ...asset, from: 'list' }],
      packages: [{ assetRegistry: [{ ...asset, from: 'package' }, { assetId: 'without package' }] }],
    },
  })
  await catalogue.load({ skipRemoteSync: true })
  const registries = catalogue.livePresets[0]?.dependencyAssets.map(({ assetRegistry }) => assetRegistry)
  // The list and the package both have an entry for `stage:hat`, and the package's entry wins. An
  // entry on the dependency itself is left alone.
  expect(registries).toEqual([{ ...asset, from: 'package' }, { mine: true }, undefined])
  // Keys are made of package id and asset id, so the entry without a package id is not taken in.
  expect([...catalogue.assetRegistry.keys()]).toEqual(['stage:hat'])
})

test('removing all packages asks first, and importing one shows how many assets it has', async () => {
  const assets = ['stage', 'hat', 'left'].map(assetId => ({ assetId }))
  const { catalogue } = openPage({
    officialLivePresetList: { success: true, livePresets: [preset], packages: [{ packageId: 'stage', assets }] },
    officialPackageClear: { success: true, clearedCount: 2 },
    officialPackageImport: [
      { success: false, cancelled: true },
      { success: true, package: { packageId: 'stage' } },
    ],
  })
  await catalogue.load({ skipRemoteSync: true })
  answers.agrees = false
  await catalogue.clearLocalPackages()
  expect(catalogue.livePresets).toHaveLength(1)
  answers.agrees = true
  await catalogue.clearLocalPackages()
  // The backend's list would still return the preset, so the page has emptied its own list here.
  expect(catalogue.livePresets).toHaveLength(0)
  bridge.journal = []
  await catalogue.importPackage()
  // A cancelled import leaves only the call itself in the journal: no message, and no new reading
  // of the list.
  expect(bridge.journal).toEqual(['officialPackageImport'])
  await catalogue.importPackage()
  // The import's answer has no assets, so the 3 are counted from the package in the preset list.
  expect(bridge.journal).toContain('success importedWithAssets 3')
})

test('two preset pages show each other’s changes to the stored packages at once', async () => {
  const { catalogue: other } = openPage()
  // Opening the second page resets the bridge, so both pages get these answers.
  const { catalogue, choice } = openPage({
    officialPackageClear: { success: true, clearedCount: 1 },
    officialStorageChoose: storage,
  })
  await Promise.all([other, catalogue].map(page => page.load({ skipRemoteSync: true })))
  const moved = { ...storage, storageRoot: 'E:\\Presets' }
  // Has to be set before the choice, because the other page reads the storage again as soon as it
  // hears of the change.
  bridge.answers.officialStorageInfo = moved
  await choice.chooseStorageLocation()
  expect(bridge.journal).toContain('success storageChanged D:\\Presets')
  // The other page reloads by itself and gives the test no promise to await, so this asks
  // repeatedly until the new folder shows.
  await expect.poll(() => other.storageInfo).toMatchObject({ storageRoot: moved.storageRoot })
  bridge.answers.officialLivePresetList = { success: true, livePresets: [], packages: [] }
  await catalogue.clearLocalPackages()
  await expect.poll(() => other.livePresets).toEqual([])
})

test('choosing another folder while the disk with the presets is away forgets none of them', async () => {
  // The presets can't be read because their disk is away. `unmoved` names the folder that stays
  // behind when another one is chosen.
  const { catalogue, choice } = openPage({
    officialLivePresetList: { success: false, error: 'not connected' },
    officialStorageInfo: { ...storage, isDisconnected: true },
    officialStorageChoose: { ...storage, storageRoot: 'E:\\Presets', unmoved: ['D:\\Presets'] },
  })
  await catalogue.open()
  expect(choice.describe()).toEqual({ text: 'storageAwayPath D:\\Presets', isWarning: true })
  await choice.chooseStorageLocation()
  // The question names the absent folder, and the message afterwards names the new folder as well
  // as the one left behind.
  expect(bridge.journal).toEqual(
    expect.arrayContaining([
      'asks storageChooseAway D:\\Presets',
      'success storageChangedWhileAway E:\\Presets D:\\Presets',
    ]),
  )
})

test.each<[string, object | null]>([
  ['another scope', { scope: 'shop_model', message: 'x' }],
  ['no scope', { message: '正在连接官方包下载...' }],
])('download progress of %s is not shown on the presets page', (_case, event) => {
  // The second message is recognised in the next test, where the scope is given. Here the scope is
  // missing, so the text alone must not be enough.
  expect(downloadProgress({ type: 'progress', ...event })).toBeNull()
})

test.each([
  [{ message: '正在连接官方包下载...' }, 'connectingOfficialDownload', 45],
  [{ key: 'livePresets.verifyingOfficialPackage', message: '…' }, 'verifyingOfficialPackage officialPackage', 45],
  [
    { message: '官方包下载完成，正在校验...', total: 2048, downloaded: 2048, percent: 100 },
    'verifyingOfficialPackage（2.0KB / 2.0KB）',
    100,
  ],
  [
    { title: 'Tea', downloaded: 2048, speed: 1024 ** 2 },
    'downloadingOfficialPackage Tea（downloadedBytes 2.0KB · 1.0MB/s）',
    45,
  ],
])('download progress %j is shown as %s', (event, message, progress) => {
  const scope = 'official_live_preset_package'
  // Without a percentage the bar stands at 45. A given key goes before the message text, and a
  // total decides whether both sizes are shown or only the downloaded bytes with the speed.
  expect(downloadProgress({ type: 'progress', scope, ...event })).toEqual({ message, progress })
})

// Negative sizes count as zero. Kilobytes get one decimal, so 1536 / 1024 is `1.5KB`, while
// gigabytes get two.
test.each([
  [0, '0B'],
  [-5, '0B'],
  [1536, '1.5KB'],
  [10 * 1024 ** 3, '10.00GB'],
])('%i bytes are %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text))

test.each([
  ['global', { name: 'tavrin studio' }, 'publisherOfficial'],
  ['global', { name: 'Mika', type: 'creator' }, 'Mika'],
  ['global', {}, ''],
  ['cn', { name: 'Mika' }, 'Mika'],
  ['cn', {}, 'publisherOfficial'],
])('in the %s edition the publisher %j is called "%s"', (edition, publisher, name) => {
  // Without a name the result depends on the edition: empty in the global one, the official label
  // in the other. A creator's name is kept in both.
  vi.spyOn(features, 'isGlobal').mockReturnValue(edition === 'global')
  expect(publisherDisplayName({ publisher })).toBe(name)
})

test('the catalogue comes from the newest release that has one, with the package of the fixed name or else any', () => {
  const { MANIFEST_ASSET_NAME: manifest, PACKAGE_ASSET_NAME: archive } = LivePresetCatalogSources
  // The address is made from the trimmed name, so an asset whose name has spaces around it still
  // gives the expected one.
  const asset = (name: string) => ({ name, browser_download_url: `https://host/${name.trim()}` })
  const release = (...names: string[]) => ({ tag_name: 'v1', assets: names.map(asset) })
  const found = (...releases: unknown[]) => {
    const source = findFirstReleaseWithPresets(releases)
    return source?.success && [source.manifestUrl, source.packageAssetUrl]
  }
  const url = `https://host/${manifest}`
  // The first release has no manifest and is passed over. In the second, spaces around the
  // manifest's name and an upper-case file ending do no harm.
  expect(found(release('other.zip'), release(` ${manifest} `, 'renamed.ZIP'))).toEqual([
    url,
    'https://host/renamed.ZIP',
  ])
  // The fixed package name wins even though another archive comes first.
  expect(found(release('a.zip', manifest, archive))).toEqual([url, `https://host/${archive}`])
  // A manifest without a download address doesn't count, and neither does an empty release. The
  // next one is taken although it has no package, so the package address is empty, and the
  // complete release after it is not considered.
  expect(found({ assets: [{ name: manifest }] }, null, release(manifest), release(manifest, archive))).toEqual([
    url,
    '',
  ])
  // The service can answer with an error object where a list is expected.
  expect(findFirstReleaseWithPresets({ message: 'rate limit' })).toBeNull()
})
