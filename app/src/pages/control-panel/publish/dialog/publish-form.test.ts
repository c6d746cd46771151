/*
 * Checks how the publish form combines the last published version, the installed packages and the
 * creator's own input. The tests build forms from shared workflows with `formWith`, change them,
 * and read the result from `texts`, `groups`, the asset rows or `options()`. To test the next
 * version, they pass published values into a second form as its metadata. The last test calls
 * `folderOrders` directly.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * `vi.hoisted` runs before the static imports, so the fake bridge is loaded before the modules
 * under test.
 */
const { bridge } = await vi.hoisted(() => import('../../../../services/fake-bridge.ts'))

import { normalizedScript } from '../../workflow/normalize.ts'
import { livePresetPublishLayout } from '../layout.ts'
import type { PublishMeta } from '../storage/publish-meta.ts'
import { folderOrders } from './folder-orders.ts'
import { PublishForm, type PublishFormOptions } from './publish-form.ts'

beforeEach(() => bridge.reset())

const hat = { moduleId: 'items', type: 'item', id: 'hat.png', name: 'hat.png' }
/** A control panel that has a hat and nothing else. */
const catalog = { resolveResource: (_module: string, id: string) => (id === hat.id ? hat : null), getTab: () => null }

const wears = { moduleId: 'items', type: 'item', targetId: 'hat.png' }
/**
 * Intro is the primary workflow because it comes first. Song alone has a camera step, and Talk
 * brings its own preset id.
 */
const scripts = [
  normalizedScript({ id: 'intro', name: 'Intro', steps: [wears] }),
  normalizedScript({
    id: 'song',
    name: 'Song（直播预设）',
    steps: [wears, { moduleId: 'cameras', type: 'cameraFolder' }],
  }),
  normalizedScript({ id: 'talk', name: 'Talk', meta: { livePresetId: 'small_talk' } }),
]
/**
 * The padded name is expected as `Show`. `gone` matches no workflow and `folder:unknown` no
 * folder, so neither may appear in the groups. Talk is in no folder and lands in the unfiled
 * group.
 */
const folders = [{ id: 'f', name: ' Show ', scriptIds: ['song', 'intro', 'gone'] }]
const state = { order: ['folder:f', 'folder:unknown'], folders }

/**
 * `meta` stands for the last published version and has no presets by default. `more` is spread
 * last, so a test can replace any option, such as the account or the host.
 */
function formWith(meta: Partial<PublishMeta> = {}, more: Partial<PublishFormOptions> = {}): PublishForm {
  const [primary] = scripts
  if (!primary) throw new Error('No workflow')
  return new PublishForm({
    host: { catalog } as unknown as PublishFormOptions['host'],
    primary,
    offered: scripts,
    layout: livePresetPublishLayout({ store: { state } } as never, scripts),
    account: { title: '', packageId: '' },
    meta: { presets: {}, ...meta },
    storedRules: {},
    owners: {},
    ...more,
  })
}

/**
 * Throws on an unknown id, so a wrong fixture fails with that id instead of passing undefined to
 * the form.
 */
const script = (form: PublishForm, id: string) => {
  const found = form.scripts.find(candidate => candidate.id === id)
  if (!found) throw new Error(`No ${id}`)
  return found
}

test('the publish form orders workflows as in their list, or as they were published before', () => {
  const shown = (form: PublishForm) =>
    form.groups.map(({ label, scripts: members }) => [label, ...members.map(({ id }) => id)])
  expect(shown(formWith())).toEqual([
    ['Show', 'song', 'intro'],
    ['未分组', 'talk'],
  ])
  // Song comes first in the folder, but the published number 1 puts Intro ahead of it.
  expect(shown(formWith({ presets: { intro: { displayOrder: 1 } } }))[0]).toEqual(['Show', 'intro', 'song'])
})

test('the publish form starts with the texts of the last version and the next version number', () => {
  const { texts } = formWith({
    version: '2.3.4',
    title: 'My Show',
    global: { coverPath: 'D:\\a.png' },
    folder: { name: 'Old' },
  })
  expect(texts).toMatchObject({ version: '2.3.5', title: 'My Show', coverPath: 'D:\\a.png', folderName: 'Old' })
})

test('an installed package raises the version in the publish form, unless the creator has typed one', () => {
  // `intro_package` is the default id for the primary workflow when the account has none, so this
  // package counts as the form's own.
  const list = { packages: [{ packageId: 'intro_package', version: '1.4.0' }] }
  const [untouched, typed, remembered] = [formWith(), formWith(), formWith({ version: '3.0.0' })]
  typed.texts.version = '9.0.0'
  for (const form of [untouched, typed, remembered]) form.applyInstalledList(list)
  // The installed 1.4.0 becomes 1.4.1 in the untouched form. The remembered 3.0.0 becomes 3.0.1
  // instead, since a version published from this page outranks the installed one.
  expect([untouched, typed, remembered].map(({ texts }) => texts.version)).toEqual(['1.4.1', '9.0.0', '3.0.1'])
})

test('the package’s id follows its title until the creator types an id, and an account’s id never changes', () => {
  const form = formWith()
  form.setTitle('Big Show')
  expect(form.texts.packageId).toBe('big_show_package')
  form.texts.packageId = 'mine'
  form.setTitle('Other')
  expect(form.texts.packageId).toBe('mine')
  const own = formWith({}, { account: { title: 'T', packageId: 'creator_1' } })
  own.setTitle('Other')
  expect(own.texts.packageId).toBe('creator_1')
})

test('the publish form keeps typed texts and chosen protection when another workflow is ticked', () => {
  const form = formWith()
  expect([form.ticked.map(({ id }) => id), form.requiresCameraBinding]).toEqual([['intro'], false])
  form.setPresetField(script(form, 'intro'), 'authorNote', 'Wave!')
  form.assets.choose('items_hat_png', 'encrypted-vfs')
  form.tick([script(form, 'song')], true)
  // The installed package has the hat unencrypted, but the protection was chosen before the list
  // arrived and must win.
  form.applyInstalledList({ assetRegistry: [{ assetId: 'items_hat_png', payload: { encrypted: false } }] })
  expect([form.requiresCameraBinding, form.singleTicked]).toEqual([true, null])
  const { presetOptions, assetRules } = form.options()
  expect(presetOptions.intro?.authorNote).toBe('Wave!')
  expect(assetRules).toEqual({ items_hat_png: { runtimeProtection: 'encrypted-vfs' } })
})

test('the publish form takes an asset’s protection from the installed package, or else from the last version', () => {
  const encrypted = { runtimeProtection: 'encrypted-vfs' }
  const form = formWith({ assetRules: { items_hat_png: encrypted } })
  expect(form.assetRows()).toMatchObject([{ ownId: 'hat.png', kind: '挂件', rule: encrypted }])
  // An installed asset without a mark of encryption counts as `plain`, which outranks the last
  // version's rule.
  form.applyInstalledList({ packages: [{ packageId: 'p', assets: [{ assetId: 'items_hat_png' }] }] })
  expect(form.assetRows()).toMatchObject([{ rule: { runtimeProtection: 'plain' } }])
})

test('an encrypted model is published only after the creator has ticked it, and then also in the next versions', () => {
  const fox = { moduleId: 'models', type: 'model', id: 'fox', name: 'Fox', encrypted: true }
  const host = { catalog: { ...catalog, resolveResource: () => fox } } as unknown as PublishFormOptions['host']
  const form = formWith({}, { host })
  const [model] = form.encryptedModels()
  expect([model?.title, form.assetRows(), form.options().modelIds]).toEqual(['Fox', [], []])
  if (model) form.includeModel(model, true)
  const { modelIds } = form.options()
  expect(formWith({ modelIds }, { host }).assetRows()).toEqual([model])
  // Without ticked workflows no asset row is left, so the model isn't published although it was
  // included before.
  form.tick(form.scripts, false)
  expect([form.encryptedModels(), form.options().modelIds]).toEqual([[], []])
})

test('a workflow that is published alone keeps its own preset id', () => {
  const form = formWith({ presets: { song: { livePresetId: 'big_song' } } })
  form.setPresetId(script(form, 'intro'), 'hello')
  expect(form.options()).toMatchObject({ livePresetId: 'hello', presetOptions: { intro: { livePresetId: 'hello' } } })
  form.tick(form.scripts, true)
  expect(Object.values(form.options().presetOptions).map(({ livePresetId }) => livePresetId)).toEqual([
    'big_song',
    'hello',
    'small_talk',
  ])
  // Song is now the single ticked workflow, so the package takes its preset id and not that of the
  // primary Intro.
  form.tick([script(form, 'intro'), script(form, 'talk')], false)
  expect(form.options().livePresetId).toBe('big_song')
  const primary = normalizedScript({ id: 'wf_9', name: 'アンコール' })
  expect(formWith({}, { primary }).presetId(primary)).toBe('wf_9')
  // Song already holds `small_talk`, so Talk gets a suffix although its own metadata asks for that
  // id.
  expect(formWith({ presets: { song: { livePresetId: 'small_talk' } } }).presetId(script(form, 'talk'))).toBe(
    'small_talk_2',
  )
})

test('published presets are numbered in their order, unless the creator has typed a number', () => {
  const form = formWith({ presets: { song: { displayOrder: 7, hasOwnOrder: true }, intro: { displayOrder: 8 } } })
  form.tick(form.scripts, true)
  const numbers = () => form.scripts.map(each => `${each.id} ${form.presetFields(each).displayOrder}`)
  // Song's 7 is marked as the creator's own and stays. Intro's 8 isn't, so its place in the list
  // counts, which is 2.
  expect(numbers()).toEqual(['song 7', 'intro 2', 'talk 3'])
  const key = form.groups[0]?.key ?? ''
  const song = { kind: 'script', id: 'song', groupKey: key } as const
  form.move(song, { kind: 'script', id: 'talk', groupKey: '__unfiled__' }, 'after')
  // Song is still the first row, so a workflow can't be dropped into another group.
  expect(numbers()[0]).toBe('song 7')
  form.move(song, { kind: 'script', id: 'intro', groupKey: key }, 'after')
  form.numberPresets()
  expect(numbers()).toEqual(['intro 1', 'song 2', 'talk 3'])
  form.move({ kind: 'group', id: key }, { kind: 'group', id: '__unfiled__' }, 'after')
  form.numberPresets()
  expect(numbers()).toEqual(['talk 1', 'intro 2', 'song 3'])

  form.setPresetField(script(form, 'intro'), 'displayOrder', '9')
  const { presetOptions: presets } = form.options()
  // Song was published as 3 without a number of its own, so it now shows its new place, 2. Intro
  // keeps the typed 9.
  const next = formWith({ presets })
  expect(next.scripts.map(each => `${each.id} ${next.presetFields(each).displayOrder}`)).toEqual([
    'talk 1',
    'song 2',
    'intro 9',
  ])
})

test('folders that the creator has typed are numbered after those of the list, and keep a higher number', () => {
  const { groups } = formWith()
  const preset = (scriptId: string, folderName: string, order = 0) => ({
    scriptId,
    folderName,
    publishedOrder: order,
  })
  const presets = [
    preset('a', 'Mine', 5),
    preset('b', 'Show', 9),
    preset('c', 'New'),
    preset('d', 'Mine'),
    preset('e', ''),
  ]
  // `Show` takes its list position 1 and ignores the published 9. `Mine` keeps 5 for both of its
  // presets, `New` follows with 6, and a preset without a folder gets 0.
  expect([...folderOrders(groups, presets).values()]).toEqual([5, 1, 6, 5, 0])
})
