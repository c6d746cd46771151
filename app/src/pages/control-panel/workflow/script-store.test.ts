/*
 * Checks how stored workflow data is read, repaired, changed and written back. The normalizing
 * functions are tested directly, and the rest goes through WorkflowScriptStore on top of the
 * shared cpStateStore. A test usually puts raw state into cpStateStore first and then constructs a
 * store, because reading and repair happen from that state. A second store built on the same state
 * shows what was really kept and not just held in memory.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { normalizedAudio, normalizedScript, normalizedStep } from './normalize.ts'
import { WorkflowScriptStore } from './script-store.ts'

beforeEach(() => {
  // The state object is shared by all tests here, so its fields are overwritten in place before
  // each one.
  Object.assign(cpStateStore.state, blankState())
})

/** Creates a store with workflows that are named by single letters, some of them in folders. */
function storeWith(ids: string, folders: Readonly<Record<string, string>> = {}, order: readonly string[] = []) {
  // Each letter becomes one workflow, and a folder's string is split the same way: { f: 'cd' } is
  // folder f with the workflows c and d.
  const scripts = [...ids].map(id => ({ id, name: id }))
  const stored = Object.entries(folders).map(([id, members]) => ({ id, name: id, scriptIds: [...members] }))
  cpStateStore.setWorkflowState({ scripts, folders: stored, order: [...order], activeScriptId: ids[0] ?? null })
  return new WorkflowScriptStore()
}

const membersOf = (store: WorkflowScriptStore) => store.state.folders.map(({ scriptIds }) => scriptIds.join(''))

// A wait of 2 becomes 2000 ms. A duration below the minimum, such as 10, is raised to 50, and null
// also ends at 50, while a missing one gets 300. A lane without a number falls back to track_1,
// yet track_0 is kept. A numeric refId turns into text under both newer names, and a colour with
// anything else in it gives way to the default.
test.each([
  [{}, { type: 'wait', moduleId: 'workflow', durationMs: 300, laneId: 'track_1', enabled: true, uiColor: '#64748b' }],
  [{ waitDuration: 2 }, { durationMs: 2000 }],
  [{ durationMs: 10 }, { durationMs: 50 }],
  [{ durationMs: null }, { durationMs: 50 }],
  [{ waitDuration: 'soon' }, { durationMs: 300, waitDuration: 0 }],
  [
    { startMs: -500, laneId: 'track_' },
    { startMs: 0, laneId: 'track_1' },
  ],
  [{ laneId: 'track_0' }, { laneId: 'track_0' }],
  [
    { refId: 7, refName: 'Hat' },
    { targetId: '7', resourceId: '7', targetName: 'Hat', resourceName: 'Hat' },
  ],
  [{ type: 'item' }, { moduleId: 'items' }],
  [{ type: 'cameraFolder' }, { moduleId: 'cameras' }],
  [{ type: 'co_light' }, { moduleId: 'postfx' }],
  [{ uiColor: 'red; background: url(//evil)' }, { uiColor: '#64748b' }],
  [{ uiColor: 'rgb(10 20 30 / 50%)' }, { uiColor: 'rgb(10 20 30 / 50%)' }],
])('a stored step %j is read as %j', (stored, read) => {
  expect(normalizedStep(stored)).toMatchObject(read)
})

test('a clip keeps what others put on it, and not more of its wave than is drawn', () => {
  // 502 points in the two accepted forms. A plain number is mirrored, so 0.4 gives 0.4 and -0.4,
  // and 3 is cut to 1 and -1. In an object pos is held to at most 1 and a positive neg becomes 0.
  const waveform = [{ pos: 2, neg: 0.5 }, 0.4, ...Array<number>(500).fill(3)]
  const clip = normalizedAudio({ dataUrl: 'data:a', shareMode: 'external-file', waveform })
  expect(clip).toMatchObject({ name: 'audio', url: 'data:a', shareMode: 'external-file', trimEndMs: 0 })
  expect(clip.waveform).toHaveLength(320)
  expect(clip.waveform.slice(0, 3)).toEqual([
    { pos: 1, neg: 0, amp: 0 },
    { pos: 0.4, neg: -0.4, amp: 0.4 },
    { pos: 1, neg: -1, amp: 1 },
  ])
})

// Gaps are filled when no tracks are stored, so track_3 brings track_1 and track_2 with it. Stored
// tracks gain just the lane that is missing. A huge lane number is not counted up to, which would
// exhaust memory.
test.each([
  ['lanes up to the highest in use', { steps: [{ laneId: 'track_3' }] }, ['track_1', 'track_2', 'track_3']],
  ['lanes for what has none', { tracks: [{ id: 'track_1' }], audio: { laneId: 'track_4' } }, ['track_1', 'track_4']],
  ['no thousand million lanes', { steps: [{ laneId: 'track_999999999' }] }, ['track_1', 'track_999999999']],
])('a workflow gets %s', (_what, stored, lanes) => {
  expect(normalizedScript(stored).tracks.map(({ id }) => id)).toEqual(lanes)
})

// In the first case the second script:a, script:b, which lives in folder f, and the unknown folder
// x drop out, and the unlisted c is added at the end. In the second, x does not exist and b stays
// in f, the first folder that claims it. With no stored order, loose workflows come before
// folders.
test.each([
  [
    'abc',
    { f: 'b' },
    ['script:a', 'script:a', 'folder:f', 'script:b', 'folder:x'],
    'script:a folder:f script:c',
    ['b'],
  ],
  ['abc', { f: 'bx', g: 'ba' }, [], 'script:c folder:f folder:g', ['b', 'a']],
])('the list of %s with folders %j and order %j is repaired', (ids, folders, order, repaired, members) => {
  const store = storeWith(ids, folders, order)
  expect(store.state.order.join(' ')).toBe(repaired)
  expect(membersOf(store)).toEqual(members)
})

test('workflows move in and out of folders, and take the place of one that is deleted', () => {
  const store = storeWith('abcd', { f: 'cd' }, ['script:a', 'folder:f', 'script:b'])
  expect(store.moveScriptToFolder('a', 'f')).toBe(true)
  // A null folder means the root list, and 0 is the place in it. Folder f now holds d and a, since
  // a was added behind c and d.
  expect(store.moveScriptToFolder('c', null, 0)).toBe(true)
  // An unknown folder is refused and b keeps its place.
  expect([store.moveScriptToFolder('b', 'gone'), store.state.order.length]).toEqual([false, 3])
  expect([...store.state.order, ...membersOf(store)]).toEqual(['script:c', 'folder:f', 'script:b', 'da'])
  // The members d and a go where the folder stood, between c and b.
  expect(store.deleteFolder('f')).toBe(true)
  expect(store.listScripts().map(({ id }) => id)).toEqual(['c', 'd', 'a', 'b'])
  store.moveRootEntry('script:b', 'script:d')
  expect(store.state.order).toEqual(['script:c', 'script:b', 'script:d', 'script:a'])
})

test('after the active workflow the first that was made is active', () => {
  // The list shows c first, but b was made before it, so b becomes active once a is gone.
  const store = storeWith('abc', {}, ['script:c', 'script:b', 'script:a'])
  expect([store.deleteScript('a'), store.deleteScript('a'), store.getActiveScriptId()]).toEqual([true, false, 'b'])
})

test('changes are stored, and steps get the form in which they are kept', () => {
  const { id } = new WorkflowScriptStore().createScript('  ')
  const store = new WorkflowScriptStore()
  expect(store.getActiveScriptId()).toBe(id)
  // The null step is dropped and fixedDuration is removed, whereas the unknown field notes
  // survives.
  store.updateScript(id, { steps: [{ type: 'item', fixedDuration: true } as never, null as never], notes: 'mine' })
  const [script] = new WorkflowScriptStore().listScripts()
  expect(script).toMatchObject({ name: '新工作流', notes: 'mine', steps: [{ type: 'item', durationMs: 300 }] })
  expect(script?.steps[0]).not.toHaveProperty('fixedDuration')
})

test.each<[string, (store: WorkflowScriptStore) => unknown]>([
  ['a deleted workflow', store => store.deleteScript('a')],
  ['a new folder', store => store.createFolder('New')],
  ['a renamed folder', store => store.renameFolder('f', 'Renamed')],
  ['a moved workflow', store => store.moveScriptToFolder('b', 'f')],
  ['a deleted folder', store => store.deleteFolder('f')],
])('%s is saved at once', (_what, change) => {
  const store = storeWith('abc', { f: 'c' })
  // Set after storeWith, which calls setWorkflowState itself and would otherwise count as a save.
  const save = vi.spyOn(cpStateStore, 'setWorkflowState')
  change(store)
  // Read before mockRestore, which also clears the recorded calls. Without a save all three values
  // are undefined and the comparison fails.
  const { scripts, folders, order } = save.mock.lastCall?.[0] ?? {}
  save.mockRestore()
  expect([scripts?.length, folders, order]).toEqual([
    store.state.scripts.length,
    store.state.folders,
    store.state.order,
  ])
})

test('a workflow whose id is a number is the one that opens', () => {
  // Both the workflow ids and the active id are numbers here. They have to become text alike, or
  // the lookup would find nothing.
  const scripts = [{ id: 1 }, { id: 2 }]
  cpStateStore.setWorkflowState({ scripts, folders: [], order: [], activeScriptId: 2 as never })
  const store = new WorkflowScriptStore()
  expect(store.getScript(store.getActiveScriptId())?.id).toBe('2')
})

test('the music of an earlier version, which stands in its clip, is stored once', () => {
  const song = `data:audio/mpeg;base64,${'a'.repeat(1000)}`
  const clip = { id: 'song', url: song, dataUrl: song }
  cpStateStore.setWorkflowState({
    scripts: [{ id: 'a', audio: clip, audios: [clip] }],
    folders: [],
    order: [],
    activeScriptId: 'a',
  })
  new WorkflowScriptStore()._save()
  // Splitting at the song gives two pieces when it occurs exactly once, although the stored clip
  // held it four times.
  expect(JSON.stringify(cpStateStore.state).split(song)).toHaveLength(2)
  expect(new WorkflowScriptStore().getScript('a')?.audio).toMatchObject({ id: 'song', url: song })
})

test('a selection is exported with its folders', () => {
  const store = storeWith('abc', { f: 'a', g: 'b' }, ['folder:f', 'script:c', 'folder:g'])
  // With an empty folder list nothing is left to export, as a stands in folder f and not in the
  // root list.
  expect(store.exportLayout(['a'], [])).toEqual({ order: [], folders: [] })
  // Null lets the folders follow from the workflows: f comes along for a, and g stays out because
  // b is not selected.
  const { order, folders } = store.exportLayout(['a', 'c'], null)
  expect([order, folders.map(({ id }) => id)]).toEqual([['folder:f', 'script:c'], ['f']])
})

test('a list that cannot be read stays beside the new one', () => {
  // An object where a list belongs. It must survive the save that createScript causes, so it is
  // kept under workflows.bak.
  cpStateStore.setWorkflowState({ scripts: { 0: 'damaged' } as never, folders: [], order: [], activeScriptId: null })
  new WorkflowScriptStore().createScript()
  expect(cpStateStore.state['workflows.bak']).toMatchObject({ scripts: { 0: 'damaged' } })
  expect(cpStateStore.getWorkflowState().scripts).toHaveLength(1)
})
