/*
 * Drives the items tab as a user, a key or a workflow would, and checks what it asks of the bridge
 * and what it then shows. The fake bridge answers from `bridge.answers`, where a list gives one
 * answer after the other, and keeps requests in `bridge.calls` and, together with the notices to
 * the user, in `bridge.journal`. Usually a test opens the tab with some items, changes the answers
 * to what VTube Studio would say next, acts, and moves the fake clock. The tests share `tab`,
 * which is destroyed after each of them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ItemRecord } from '../../../../bridge/control-panel.ts'
import type { Panel } from '../panel.ts'
import { cpUserData } from '../user-data.ts'

/**
 * `vi.hoisted` runs before the static imports, so the fake bridge is there before the service and
 * the tab are loaded.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { apiService } from '../../../services/api-service.ts'
import { instanceOf, itemOf, listOf, savedScene, startItemsTest } from './fake-items.ts'
import { duplicateItem } from './item-files.ts'
import { inCardOrder } from './item-order.ts'
import { CPItemsTab } from './items-tab.ts'
import { KnownItems } from './known-items.ts'
import { ItemSceneEditorDialog } from './scenes/scene-editor-dialog.ts'
import { sceneResource } from './scenes/scene-resource.ts'

let tab: CPItemsTab

/**
 * The first reading belongs to the setup. It leaves the journal empty but stays in `bridge.calls`,
 * so tests that count requests find one `cpGetItems` more than they caused.
 */
async function open(...items: readonly ItemRecord[]): Promise<void> {
  tab = new CPItemsTab(startItemsTest({ cpGetItems: listOf(...items) }))
  await tab._fetchItems()
  bridge.journal = []
}

beforeEach(() => void vi.useFakeTimers())
// The order counts: the tab goes while the timers it has set are still the fake ones.
afterEach(() => {
  tab.destroy()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * The new folder is taken to be the last one that `getFolders` lists. It is named after its first
 * member, so it needs at least one.
 */
function folderOf(...members: readonly string[]): string {
  tab._folderStore.createFolder('__global__', `With ${members[0]}`)
  const id = tab.getFolders().at(-1)?.id ?? ''
  tab._folderStore.setMembers('__global__', id, members)
  return id
}
/**
 * One text for each item, in the order of the tab's list, with the ids of its instances joined by
 * spaces. A fan with `a` and `b` beside a mug that is off stage gives `['a b', '']`.
 */
const onStage = () => tab._items.map(item => item.instances.map(({ instanceID }) => instanceID).join(' '))
const asked = () => bridge.calls.map(([name]) => name)

test('a loaded item shows at once, and until VTube Studio lists it; what it never lists does not stay', async () => {
  await open(itemOf('fan.png'))
  bridge.answers.cpLoadItem = { success: true, instanceID: 'a', unloadedCount: 0 }
  await tab.toggleItem('fan.png')
  expect(onStage()).toEqual(['a'])
  // The list that the bridge gives never names `a`, so for these ten seconds the item stays on the
  // word of the load alone. By fourteen seconds that no longer counts, and the list wins.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(onStage()).toEqual(['a'])
  await vi.advanceTimersByTimeAsync(4000)
  expect(onStage()).toEqual([''])
})

test('nothing counts as on stage while VTube Studio is away, and what it still shows comes back with it', async () => {
  await open(itemOf('fan.png', ['a']), itemOf('mug.png'))
  tab.onVtsLost()
  expect(onStage()).toEqual(['', ''])
  tab.onDataRefreshed()
  // No time has to pass, but the pending answer needs a chance to arrive.
  await vi.advanceTimersByTimeAsync(0)
  expect(onStage()).toEqual(['a', ''])
})

test('a key brings an item back that was taken off by hand while another tab was open', async () => {
  await open(itemOf('fan.png', ['a']))
  Object.assign(bridge.answers, {
    cpGetItems: listOf(itemOf('fan.png')),
    cpLoadItem: { success: true, instanceID: 'b' },
  })
  // The tab was not opened for the user, so nobody follows the stage, and after a minute the list
  // counts as old. The key must read it again first: by the old list `a` would still be there, and
  // the key would unload instead of load.
  await vi.advanceTimersByTimeAsync(60_000)
  await tab.toggleItem('fan.png')
  expect(asked()).toEqual(['cpGetItems', 'cpGetItems', 'cpLoadItem'])
  expect(onStage()).toEqual(['b'])
})

test('a click neither loads nor unloads an item while it is unknown which items are loaded', async () => {
  await open(itemOf('fan.png', ['a']))
  bridge.answers.cpGetItems = { success: false, error: 'VTube Studio is busy' }
  await vi.advanceTimersByTimeAsync(60_000)
  await tab.toggleItem('fan.png')
  // The slice drops the reading done by `open`. What is left is the one that failed, with no load
  // or unload after it.
  expect([asked().slice(1), bridge.journal.at(-1)]).toEqual([['cpGetItems'], 'warning cp.items.readLater'])
})

// `before` is what the tab knows, `now` what is really on stage after the request. In the first
// row the load did work although its answer was lost, so the second click has to unload; the
// second row is the reverse.
test.each([
  ['load', [], ['a'], 'cpUnloadItem'],
  ['removal', ['a'], [], 'cpLoadItem'],
])(
  'after a %s whose answer was lost, the next click goes by what VTube Studio shows',
  async (_what, before, now, next) => {
    await open(itemOf('fan.png', before))
    const lost = { success: false, error: 'timed out', reason: 'connection' }
    Object.assign(bridge.answers, { cpLoadItem: lost, cpUnloadItem: lost, cpGetItems: listOf(itemOf('fan.png', now)) })
    await tab.toggleItem('fan.png')
    await tab.toggleItem('fan.png')
    expect(asked().at(-1)).toBe(next)
  },
)

test('opened again, the tab shows at once what has come on stage meanwhile', async () => {
  await open(itemOf('fan.png'))
  tab.onActivate()
  tab.onDeactivate()
  bridge.answers.cpGetItems = listOf(itemOf('fan.png', ['a']))
  // The tab comes back with a list that was read well, so the next look is planned with a delay of
  // 0 and not the usual one. That is why the clock need not move for `a` to show.
  tab.onActivate()
  await vi.advanceTimersByTimeAsync(0)
  expect(onStage()).toEqual(['a'])
})

test('an item that was removed in VTube Studio goes out at once while the tab is open', async () => {
  const changes = vi.spyOn(apiService, 'onItemsChange')
  await open(itemOf('fan.png', ['a', 'b']))
  // Plays a report from VTube Studio by calling the listeners that the spy has seen. The spy
  // remembers them after `onDeactivate` too, so the last report still reaches the tab, which has
  // to ignore it.
  const report = () => changes.mock.calls.forEach(([listener]) => void listener())
  const remaining = [itemOf('fan.png', ['b']), itemOf('fan.png')]
  bridge.answers.cpGetItems = remaining.map(item => listOf(item))
  tab.onActivate()
  await vi.advanceTimersByTimeAsync(0)
  expect(onStage()).toEqual(['b'])
  for (let change = 0; change < 5; change += 1) report()
  await vi.advanceTimersByTimeAsync(200)
  expect(onStage()).toEqual([''])
  tab.onDeactivate()
  report()
  await vi.advanceTimersByTimeAsync(60_000)
  // One reading by `open`, one by `onActivate`, and one for the five reports together. The report
  // after `onDeactivate` and the minute that follows add none.
  expect(asked()).toHaveLength(3)
})

test('what live presets have brought comes after all other items, unless the user has sorted it', async () => {
  const ofPreset = (name: string) => `TVR_SCENE_${'0'.repeat(34)}_${name}`
  const [star, fan] = [itemOf('star.png', [], { isBuiltinAsset: true }), itemOf('fan.png')]
  const items = [itemOf(ofPreset('fan.png')), itemOf(ofPreset('mug.png')), star, fan]
  await open()
  // Given in nearly the reverse order: the user's own fan goes before the built-in star, and both
  // before what the presets brought.
  expect(inCardOrder(items).map(({ fileName }) => fileName)).toEqual([
    'fan.png',
    'star.png',
    ofPreset('fan.png'),
    ofPreset('mug.png'),
  ])
  // The saved order names a single item, and that is enough to lift it above every unsorted one.
  cpUserData.setSortOrder('items', [ofPreset('mug.png')])
  expect(inCardOrder(items)[0]?.fileName).toBe(ofPreset('mug.png'))
})

test('a key that is pressed right after a change of the model finds its item', async () => {
  await open(itemOf('fan.png'))
  bridge.answers.cpLoadItem = { success: true, instanceID: 'a' }
  tab.onModelChanged()
  await tab.toggleItem('fan.png')
  expect(onStage()).toEqual(['a'])
})

test('a click on an item with several instances removes one of them', async () => {
  await open(itemOf('fan.png', ['a', 'b']))
  bridge.answers.cpUnloadItem = { success: true, unloadedCount: 1, confirmedBySceneState: false }
  await tab.toggleItem('fan.png')
  expect(bridge.calls.at(-1)).toEqual(['cpUnloadItem', { instanceId: 'a', fileName: 'fan.png' }])
  // The bridge still gives the list from `open`, with `a` in it. Even a forced reading must not
  // bring back what was just removed, since VTube Studio's list may lag behind.
  await tab._fetchItems({ force: true })
  expect(onStage()).toEqual(['b'])
})

test('an item of a workflow replaces others of its file, but none that must stay', async () => {
  await open(itemOf('fan.png', ['own', 'old']))
  bridge.answers.cpLoadItem = { success: true, instanceID: 'new', unloadedCount: 1 }
  await tab.loadItemForWorkflow('fan.png', { keptItems: ['own'] })
  expect(bridge.calls.at(-1)).toMatchObject(['cpLoadItem', { fileName: 'fan.png', keptInstanceIDs: ['own'] }])
  // The answer gives a count of 1 but no id, so the tab has to work out by itself that `old` went
  // and `own` stayed.
  expect(tab._items.flatMap(({ instances }) => instances.map(({ instanceID }) => instanceID))).toEqual(['own', 'new'])
})

test('after "remove all" nothing is left, neither what has just come, by whomever, nor what still fades out', async () => {
  await open(itemOf('fan.png'), itemOf('mug.png', ['m']))
  Object.assign(bridge.answers, {
    cpLoadItem: { success: true, instanceID: 'a', unloadedCount: 0 },
    cpUnloadAllItems: { success: true, unloadedCount: 3, instanceIDs: ['a', 'm', 'unseen'] },
    cpGetItems: listOf(itemOf('fan.png'), itemOf('mug.png', ['m', 'unseen'])),
  })
  await tab.toggleItem('fan.png')
  // The removal ends with a forced reading, and that list still names `m` and `unseen`. Both must
  // stay out, even `unseen`, which the tab knows from the answer to the removal alone.
  await tab.unloadAllItems()
  expect(onStage()).toEqual(['', ''])
})

test('"remove all" counts what went at a first request whose answer was lost', async () => {
  await open(itemOf('fan.png', ['a']), itemOf('mug.png', ['m', 'n']))
  Object.assign(bridge.answers, {
    checkVtsRunning: { success: true, vts_running: true },
    cpUnloadAllItems: [
      { success: false, error: 'timed out', reason: 'connection' },
      { success: true, unloadedCount: 0, instanceIDs: [] },
    ],
  })
  const cleared = tab.clearStage()
  await vi.advanceTimersByTimeAsync(1000)
  // The second request finds an empty stage and reports 0. What the tab knew before the first one
  // is added: `a`, `m` and `n` make 3.
  expect(await cleared).toMatchObject({ unloadedCount: 3 })
})

test('"remove all" claims nothing where nothing was', async () => {
  await open(itemOf('mug.png'))
  bridge.answers.cpUnloadAllItems = { success: true, unloadedCount: 0, instanceIDs: [] }
  await tab.unloadAllItems()
  // A count of 0 is a success as well, but it ends in a neutral notice, not in a message that
  // items were removed.
  expect(bridge.journal).toContain('info cp.noItemsLoaded')
})

test('"remove all" waits for the scene that is on its way, and what a scene brings shows at once', async () => {
  await open(itemOf('mug.png'))
  const coming = Promise.withResolvers()
  bridge.calls = []
  bridge.answers = {
    cpPrepareItemScene: coming.promise,
    cpGetItems: listOf(itemOf('mug.png', ['m'])),
    cpUnloadAllItems: { success: true, unloadedCount: 1, instanceIDs: ['m'] },
  }
  void tab.applyItemSceneForWorkflow('tea', { step: sceneResource(savedScene) })
  const removal = tab.unloadAllItems()
  await vi.advanceTimersByTimeAsync(100)
  // The removal has been asked for but waits for its turn behind the scene. Sent now, it would
  // clear the stage just before the scene arrives.
  expect(asked()).toEqual(['cpPrepareItemScene'])
  coming.resolve({ success: true })
  await removal
  // The first `cpGetItems` shows what the scene brought, the last one is the reading that ends
  // each removal.
  expect(asked()).toEqual(['cpPrepareItemScene', 'cpGetItems', 'cpUnloadAllItems', 'cpGetItems'])
})

test('"remove all" is never refused: it waits for the item that comes, and the rest of its folder stays away', async () => {
  await open(itemOf('fan.png'), itemOf('mug.png'))
  const load = Promise.withResolvers()
  bridge.calls = []
  bridge.answers.cpLoadItem = load.promise
  bridge.answers.cpUnloadAllItems = { success: true, unloadedCount: 1, instanceIDs: ['a'] }
  const id = folderOf('fan.png', 'mug.png')
  const run = tab.runFolder(id)
  await vi.advanceTimersByTimeAsync(100)
  // Two clicks while the fan is still loading. The second finds a removal under way and returns,
  // so a single `cpUnloadAllItems` goes out.
  const removals = [tab.unloadAllItems(), tab.unloadAllItems()]
  load.resolve({ success: true, instanceID: 'a' })
  await Promise.all([run, ...removals])
  // There is no second `cpLoadItem`: the mug was next in the folder, but the run must stop once
  // somebody wants the stage empty.
  expect(asked()).toEqual(['cpLoadItem', 'cpUnloadAllItems', 'cpGetItems'])
})

test('two folders clicked at once both come whole', async () => {
  await open(itemOf('fan.png'), itemOf('mug.png'), itemOf('hat.png'))
  bridge.answers.cpLoadItem = ['a', 'b', 'c'].map(instanceID => ({ success: true, instanceID }))
  await Promise.all([folderOf('fan.png', 'mug.png'), folderOf('hat.png')].map(id => tab.runFolder(id)))
  // Sorted, because it does not matter which item gets which id. What counts is that none of the
  // three loads was refused while another one had the turn.
  expect(onStage().toSorted()).toEqual(['a', 'b', 'c'])
})

test('names, stars and order stay while another VTube Studio folder is shown', async () => {
  await open(itemOf('fan.png'), itemOf('mug.png'))
  cpUserData.setSortOrder('items', ['mug.png', 'fan.png'])
  cpUserData.setAlias('items', 'mug.png', 'Coffee')
  // The new list holds neither the fan nor the mug. That must not be read as if they were deleted,
  // or their names and places would be lost when the user returns to the first folder.
  bridge.answers.cpGetItems = listOf(itemOf('hat.png'))
  await tab._fetchItems({ force: true })
  expect(cpUserData.getAlias('items', 'mug.png')).toBe('Coffee')
  expect(cpUserData.getSortOrder('items')).toEqual(['mug.png', 'fan.png'])
})

test('the items tab shows the newest list, whichever answer comes first', async () => {
  await open(itemOf('fan.png'))
  const older = Promise.withResolvers()
  bridge.answers.cpGetItems = [older.promise, listOf(itemOf('mug.png'))]
  // The first request hangs on `older`, the second gets the mug. The list of the later request has
  // to win, so neither the fan nor `old.png` may show.
  const both = [tab._fetchItems({ force: true }), tab._fetchItems({ force: true })]
  older.resolve(listOf(itemOf('fan.png'), itemOf('old.png')))
  await Promise.all(both)
  expect(tab._items.map(({ fileName }) => fileName)).toEqual(['mug.png'])
})

test('the items stay while their list cannot be read, and the tab asks for it again', async () => {
  await open(itemOf('fan.png'))
  tab.onActivate()
  const busy = { success: false, error: 'busy' }
  bridge.answers.cpGetItems = [busy, busy, listOf()]
  await tab._fetchItems({ force: true })
  expect(bridge.journal.at(-1)).toBe('warning cp.items.readLater')
  expect(tab._items).toHaveLength(1)
  // A reading that fails leaves the fan in place. The third answer is a good list that happens to
  // be empty, and the tab gets to it by asking again on its own.
  await vi.advanceTimersByTimeAsync(3700)
  expect(tab._items).toHaveLength(0)
})

test('a click on another card while an item comes is refused and says so; a workflow waits, one item after the other', async () => {
  await open(itemOf('fan.png'), itemOf('mug.png'))
  const load = Promise.withResolvers()
  bridge.answers.cpLoadItem = [load.promise, { success: false, error: 'full' }, { success: true, instanceID: 'x' }]
  void tab.toggleItem('fan.png')
  await tab.toggleItem('mug.png')
  await tab.toggleItem('fan.png')
  // Both clicks were refused, but there is one notice: the click on the mug is told why, the
  // second one on the fan, the card at work, stays silent.
  expect(bridge.journal).toEqual(['cpLoadItem', 'info cp.items.busy'])

  // `Items/MUG.png` has to be found as `mug.png`, whatever its folder and case. `gone.png` is not
  // in the list and is asked for all the same.
  const loads = [tab.loadItemForWorkflow('Items/MUG.png'), tab.loadItemForWorkflow('gone.png')]
  await vi.advanceTimersByTimeAsync(500)
  // The one load so far is the fan's. Both workflow loads wait until it has ended.
  expect(asked().filter(name => name === 'cpLoadItem')).toHaveLength(1)
  load.resolve({ success: true, instanceID: 'a' })
  await vi.advanceTimersByTimeAsync(100)
  // The mug fails, and yet `gone.png` gets its turn: a failure must not block those who wait.
  expect(await Promise.all(loads)).toMatchObject([{ success: false, error: 'full' }, { success: true }])
  const files = bridge.calls.flatMap(([name, item]) =>
    name === 'cpLoadItem' ? (item as { fileName: string }).fileName : [],
  )
  expect(files).toEqual(['fan.png', 'mug.png', 'gone.png'])
})

test('a workflow does not wait for ever, nor does it load films', async () => {
  await open(itemOf('fan.png'), itemOf('film.mp4', [], { type: 'MP4', itemClass: 'video' }))
  // This load never ends and so keeps the turn for good. The workflow must get an answer
  // nevertheless, here within 8.1 seconds.
  bridge.answers.cpLoadItem = new Promise(() => {})
  void tab.toggleItem('fan.png')
  const late = tab.loadItemForWorkflow('fan.png')
  await vi.advanceTimersByTimeAsync(8100)
  expect(await late).toEqual({ success: false, error: 'item tab busy' })

  // Opened anew, because the first tab is still busy with the endless load and could refuse the
  // film for that reason instead.
  await open(itemOf('film.mp4', [], { type: 'MP4', itemClass: 'video' }))
  expect(await tab.loadItemForWorkflow('film.mp4')).toMatchObject({ error: 'video_web_source_requires_item_scene' })
  expect(tab.listWorkflowResources()).toEqual([])
})

test('a clear stage keeps the items that its user wants to keep', async () => {
  await open(itemOf('hat.png', ['hat']), itemOf('fan.png', ['fan']))
  bridge.answers.cpUnloadAllItems = { success: true, unloadedCount: 1, instanceIDs: ['fan'] }
  await tab.clearStage(['hat'])
  expect(bridge.calls).toContainEqual(['cpUnloadAllItems', ['hat']])
  // The ids to keep go along with the request, and the tab then takes off what the answer names.
  // `hat` is not in the answer, so it stays.
  expect(onStage()).toEqual(['hat', ''])
})

test('a stopped show loads no more items, and an item that was just loading is removed too', async () => {
  await open(itemOf('fan.png'), itemOf('mug.png'))
  const load = Promise.withResolvers()
  bridge.answers.cpLoadItem = load.promise
  bridge.answers.cpUnloadAllItems = { success: true, unloadedCount: 1, instanceIDs: ['a'] }
  let isOver = false
  // A function, not a value: the mug already waits for its turn when the show stops, so the
  // question has to be asked again when the turn comes.
  const wish = { isOver: () => isOver }
  void tab.loadItemForWorkflow('fan.png', wish)
  void tab.loadItemForWorkflow('mug.png', wish)
  await vi.advanceTimersByTimeAsync(100)
  isOver = true
  const cleared = tab.clearStage()
  await vi.advanceTimersByTimeAsync(100)
  load.resolve({ success: true, instanceID: 'a' })
  expect(await cleared).toMatchObject({ success: true })
  await vi.advanceTimersByTimeAsync(100)
  // The pattern finds loads and unloads alike. The fan's load was already out and is followed by
  // the removal; the mug's was never sent.
  expect(asked().filter(name => /load/i.test(String(name)))).toEqual(['cpLoadItem', 'cpUnloadAllItems'])
  expect(onStage()).toEqual(['', ''])
})

test.each(['tea', 'Scenes\\TEA', 'tea.itemscene.json', 'abc'])('a workflow finds its scene as "%s"', async id => {
  await open()
  bridge.answers.cpGetItems = { ...listOf(), itemScenes: [savedScene] }
  await tab.refreshWorkflowItemScenes()
  // Folder, case and ending make no difference, and `abc`, which has nothing in common with the
  // name, leads to the scene as well. What comes back always carries the id `tea`.
  expect(tab.resolveWorkflowResource(id, 'itemScene')).toMatchObject({ id: 'tea', type: 'itemScene' })
  // The same id asked for as an `item` finds nothing, so a scene cannot pass for an item.
  expect(tab.resolveWorkflowResource(id, 'item')).toBeNull()
})

test('a click on a folder moves each member by itself; one that only sorts opens', async () => {
  await open(itemOf('fan.png', ['a']), itemOf('mug.png'), itemOf('film.webm', [], { itemClass: 'video' }))
  bridge.answers.cpLoadItem = { success: true, instanceID: 'm' }
  bridge.answers.cpUnloadItem = { success: true, unloadedCount: 1 }
  const id = folderOf('fan.png', 'mug.png', 'film.webm')
  // The second click comes while the first is at work and must not count. Run again in full, the
  // folder would bring the fan back and take the mug away.
  await Promise.all([tab.runFolder(id), tab.runFolder(id)])
  // Each member goes by its own state: the fan was on stage and leaves, the mug comes, and the
  // film is left alone.
  expect(onStage()).toEqual(['', 'm', ''])

  // From here on the folder only sorts, so the next run opens it and moves nothing.
  tab.toggleFolderTrigger(id)
  await tab.runFolder(id)
  expect(tab._activeFolderId).toBe(id)
  expect(onStage()).toEqual(['', 'm', ''])
  expect(tab.getWorkflowFolderResources(id).map(({ name }) => name)).toEqual(['fan.png', 'mug.png', 'film.webm'])
  expect(tab.resolveWorkflowResource('Items\\MUG.PNG')).toMatchObject({ id: 'mug.png', type: 'item' })
  expect(tab.resolveWorkflowResource(id, 'itemFolder')).toMatchObject({ canFolderRun: false })
})

test('an item that is to stay off the model is taken off whenever VTube Studio pins it, unless it is locked', async () => {
  const pinned = (id: string, locked = false) => instanceOf(id, { pinnedToModel: true, locked })
  await open(
    itemOf('fan.png', [], { loadedCount: 2, instances: [pinned('a'), pinned('b', true)] }),
    itemOf('mug.png', ['m']),
  )
  bridge.answers.cpUpdateItemState = { success: true, unpinResult: { isPinned: false } }
  tab.onActivate()
  await tab.toggleItemUnpin('fan.png', 'a')
  bridge.calls = []
  // The list still shows `a` as pinned, as if VTube Studio had pinned it again, so the next look
  // takes it off once more. `b` is pinned too but locked, and nobody asked to keep the mug off the
  // model.
  await vi.advanceTimersByTimeAsync(1600)
  expect(bridge.calls.filter(([name]) => name === 'cpUpdateItemState')).toEqual([
    ['cpUpdateItemState', { instanceId: 'a', unpinFromModel: true }],
  ])
  // The second click takes the wish back. The list goes on showing `a` as pinned, but now the tab
  // must leave it alone.
  await tab.toggleItemUnpin('fan.png', 'a')
  bridge.calls = []
  await vi.advanceTimersByTimeAsync(9000)
  expect(asked()).not.toContain('cpUpdateItemState')
})

test('a copy stands beside its original, also where nothing was ever sorted', async () => {
  await open(itemOf('fan.png'), itemOf('mug.png'))
  const files = [itemOf('fan.png'), itemOf('fan_copy_1.png'), itemOf('mug.png')]
  bridge.answers = { cpCopyItemAsset: { success: true, newFileName: 'fan_copy_1.png' }, cpGetItems: listOf(...files) }
  const known = new KnownItems(() => {})
  // Takes over the list from before the copy, which does not know `fan_copy_1.png` yet.
  known.items = tab._items
  await duplicateItem('fan.png', known)
  // Saved entries come before unsorted ones, so the copy saved alone would jump to the front. The
  // order is therefore written out in full.
  expect(cpUserData.getSortOrder('items')).toEqual(['fan.png', 'fan_copy_1.png', 'mug.png'])
})

test.each([
  ['items', 1],
  ['cameras', 0],
] as const)(
  'the settings of a scene, which take a moment, open only where they were asked for: on %s',
  async (currentTab, times) => {
    const read = Promise.withResolvers<object>()
    const panel = startItemsTest({ cpGetItemSceneEditor: read.promise })
    tab = new CPItemsTab(Object.assign(panel, { isActive: () => true }))
    const open = vi.spyOn(ItemSceneEditorDialog, 'open').mockResolvedValue(true)
    const card = { dataset: { itemSceneId: 'tea' } }
    // Gives the card for each selector except that of the filters, so that the click is not taken
    // for one on a filter.
    const button = { closest: (selector: string) => (selector === '[data-item-filter]' ? null : card) }
    tab.handleClick({ target: button } as unknown as MouseEvent)
    // The user is on this tab by the time the answer arrives. On `items` the dialog opens once, on
    // `cameras` not at all.
    panel.currentTab = currentTab
    read.resolve({ success: true, sceneKey: 'tea', items: [] })
    await vi.advanceTimersByTimeAsync(0)
    expect(open).toHaveBeenCalledTimes(times)
  },
)

test('item scenes that cannot be read now stay in the tab, and the user is told why', async () => {
  await open()
  const sceneFailure = { success: false, error: 'ItemScenes cannot be opened' }
  bridge.answers.cpGetItems = [
    { ...listOf(itemOf('mug.png')), itemScenes: [savedScene] },
    { ...listOf(itemOf('mug.png')), sceneFailure },
    listOf(itemOf('mug.png')),
  ]
  const read = async () => {
    await tab._fetchItems({ force: true })
    return tab._itemScenes.map(({ name }) => name)
  }
  expect(await read()).toEqual(['Tea'])
  expect([await read(), bridge.journal.at(-1)]).toEqual([['Tea'], 'warning ItemScenes cannot be opened'])
  // The third answer has no scenes and no `sceneFailure` either, so this time they are really gone
  // and the tab drops them.
  expect(await read(), 'deleted in VTube Studio').toEqual([])
})

test('a scene is lit while viewers see it, also after a restart of the launcher, and a click takes off its layers alone', async () => {
  await open(itemOf('mug.png', ['mug']), itemOf('hat.png', ['hat']))
  const scenesOnStage = [
    { name: 'TVR_LIVE_PRESET_ADVANC', instanceIDs: ['mug', 'page'] },
    { name: 'Other', instanceIDs: ['hat'] },
  ]
  Object.assign(bridge.answers, {
    cpGetItems: { ...listOf(...tab._items), itemScenes: [savedScene], scenesOnStage },
    cpPrepareItemScene: { success: true },
    cpUnloadItem: { success: true },
  })
  await tab._fetchItems({ force: true })
  // `mug` and `page` are on stage already, but nothing ties them to `tea` until the scene has been
  // applied.
  expect(tab.layersOfScene('tea')).toEqual([])
  await tab.applyItemSceneForWorkflow('tea', { step: sceneResource(savedScene) })
  expect(tab.layersOfScene('tea')).toEqual(['mug', 'page'])

  // A new tab stands for the restarted launcher. It has not applied the scene itself, so the tie
  // between the scene and its layers must outlast the tab.
  tab = new CPItemsTab({ currentTab: 'items', getTab: () => undefined } as Partial<Panel> as Panel)
  await tab._fetchItems()
  expect(tab.layersOfScene('tea')).toEqual(['mug', 'page'])
  const card = { dataset: { itemSceneId: 'tea' }, classList: { contains: () => false } }
  // Finds the card and gives null for everything else, so the click counts as one on the card
  // itself and not on a button in it.
  const target = { closest: (selector: string) => (selector === '.cp-item-scene-card' ? card : null) }
  const click = async () => {
    tab.handleClick({ target } as unknown as MouseEvent)
    await vi.advanceTimersByTimeAsync(0)
  }
  // Saved again in VTube Studio: the click loads the new version
  const portableTemplate = { ...savedScene.portableTemplate, templateSha256: 'def' }
  const changedScene = { ...savedScene, templateSha256: 'def', portableTemplate }
  bridge.answers.cpGetItems = { ...listOf(...tab._items), itemScenes: [changedScene], scenesOnStage }
  await click()
  expect(asked().slice(-2)).toEqual(['cpPrepareItemScene', 'cpGetItems'])
  expect(tab.layersOfScene('tea')).toEqual(['mug', 'page'])
  await click()
  expect(tab.layersOfScene('tea')).toEqual([])
  // `hat` belongs to the scene `Other` and stays.
  expect(onStage()).toEqual(['', 'hat'])
  // `page` is not among the tab's items, so the layers are taken off by their ids, without a file
  // name.
  expect(bridge.calls.filter(([name]) => name === 'cpUnloadItem')).toEqual([
    ['cpUnloadItem', { instanceId: 'mug' }],
    ['cpUnloadItem', { instanceId: 'page' }],
  ])
})
