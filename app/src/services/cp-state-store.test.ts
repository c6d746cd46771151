/*
 * Runs CPStateStore on a fake settings file and a fake local storage, and checks what ends up in
 * each. The tests follow a record from loading and repair through setters and delayed saves to the
 * adoption of keys from earlier versions. Fake storage has to be set up before a store is created,
 * because the constructor reads it at once. A second store on the same storage acts as another
 * page or as the next start.
 */
import { describe, expect, test, vi } from 'vitest'
import { blankState } from './cp-state.ts'
import { CPStateStore, CP_STATE_KEY as KEY } from './cp-state-store.ts'
import { useFakeStorage } from './fake-storage.ts'
import { onSavingState, settingsAtStart } from './settings-file.ts'

/**
 * Needs no repair, so loading must give it back unchanged. `fromLater` is a member that the code
 * doesn't know and has to keep, while `off` and `none` tell a stored false or null from a missing
 * key.
 */
const saved = {
  schema: KEY,
  tabs: { items: { items: { hat: { alias: 'Hat' } }, folders: [], sortOrder: ['hat'] } },
  folders: {},
  cameras: { cameras: [{ id: 'close' }], globalBodyType: null },
  workflows: { scripts: [{ id: 'intro' }], activeScriptId: 'intro', order: ['intro'], folders: [] },
  engine: { interval: 20 },
  ui: { navLayoutV2: ['items'], off: false, none: null },
  fromLater: true,
}

describe('loading the record of the control panel', () => {
  test('gives a new user an empty record, and writes nothing', () => {
    const storage = useFakeStorage()
    const store = new CPStateStore()
    expect(store.state).toMatchObject({ schema: KEY, tabs: {}, engine: null, workflows: { scripts: [] } })
    expect(storage).toMatchObject({ file: {}, local: {} })
  })

  test('prefers the file, and makes a missing copy in local storage', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    expect(new CPStateStore().state).toEqual(saved)
    expect(JSON.parse(storage.local[KEY] ?? '')).toEqual(saved)
  })

  // `{ tabs: {} }` has no schema, so it isn't accepted as a record and the local copy is used,
  // just as when the file is empty.
  test.each([
    ['holds something else', { file: { [KEY]: { tabs: {} } } }],
    ['holds nothing', {}],
  ])('uses the copy in local storage when the file %s', (_case, content) => {
    useFakeStorage({ ...content, local: { [KEY]: JSON.stringify(saved) } })
    expect(new CPStateStore().state).toEqual(saved)
  })

  test('works when folders can’t be read', () => {
    useFakeStorage({ file: { [KEY]: { ...saved, folders: { items: 5, cameras: { folders: [] } } } } })
    const store = new CPStateStore()
    const blank = () => ({ models: {} })
    // The number under `items` is replaced by the blank form. `cameras` already has a record, so
    // its blank form isn't used.
    expect(['items', 'cameras'].map(key => store.getFolderState(key, blank))).toEqual([{ models: {} }, { folders: [] }])
  })

  test('finds ids also when they were stored as numbers', async () => {
    // Covers each repair of a folder store: null is dropped, the id 7 becomes `'7'`, the card 1
    // becomes `'1'`, and a membership that isn't a list becomes an empty one. The same store is
    // also placed under `models`, where folders are kept for each model.
    const folders = { folders: [null, { id: 7, name: 'Hats' }], memberships: { 7: [1, 'b'], 8: 'none' } }
    const tabs = { models: { items: {}, folders: [], sortOrder: [3, 'a'] } }
    const storage = useFakeStorage({
      file: { [KEY]: { ...saved, tabs, folders: { items: folders, expressions: { models: { 5: folders } } } } },
    })
    const store = new CPStateStore()
    const read = { folders: [{ id: '7', name: 'Hats' }], memberships: { 7: ['1', 'b'], 8: [] } }
    expect(store.state.folders).toEqual({ items: read, expressions: { models: { 5: read } } })
    expect(store.getTab('models').sortOrder).toEqual(['3', 'a'])
    // The renamed folder has to replace the stored one. If `7` and `'7'` counted as different ids,
    // the file could end up with two folders.
    store.setFolderState('items', { ...read, folders: [{ id: '7', name: 'Caps' }] })
    expect(storage.file[KEY]).toMatchObject({ folders: { items: { folders: [{ id: '7', name: 'Caps' }] } } })
  })

  test('keeps a stored null or false', () => {
    useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    expect(['off', 'none', 'missing'].map(key => store.getUi(key, 'fallback'))).toEqual([false, null, 'fallback'])
  })
})

describe('saving the record of the control panel', () => {
  test('sends only what has changed', async () => {
    useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    // Set after loading, so the list has only the calls made by the setters.
    const change = vi.spyOn(launcher, 'changeSharedState')
    store.setUi('sidebarCollapsed', true)
    // This is the live object, so the push has already changed the state before the setter runs.
    // The difference can be found only against what was last stored.
    const workflows = store.getWorkflowState()
    workflows.scripts.push({ id: 'outro' })
    store.setWorkflowState(workflows)
    store.setWorkflowState(workflows)
    // A list element with an id is addressed by that id, so one new script is sent without the
    // rest of the list. The repeated call has no difference left and sends an empty list.
    expect(change.mock.calls).toEqual([
      [[{ path: [KEY, 'ui', 'sidebarCollapsed'], value: true }]],
      [[{ path: [KEY, 'workflows', 'scripts', 'outro'], value: { id: 'outro' } }]],
      [[]],
    ])
  })

  test('keeps what another page has changed', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    // Both stores load the record before either changes it, so `other` starts with the interval 20
    // and the old layout.
    const [one, other] = [new CPStateStore(), new CPStateStore()]
    one.setUi('navLayoutV2', ['newer'])
    one.savePatch({ engine: { interval: 70 } })
    // Adds a blank `models` tab in memory, which is why the expected file has one.
    other.getTab('models')
    other.setUi('sidebarCollapsed', true)
    // Saves the whole record, yet must send only what `other` itself has changed. Writing all its
    // members would bring back the interval 20.
    void other.save()
    expect(storage.file[KEY]).toEqual({
      ...saved,
      engine: { interval: 70 },
      tabs: { ...saved.tabs, models: { items: {}, folders: [], sortOrder: [] } },
      ui: { ...saved.ui, navLayoutV2: ['newer'], sidebarCollapsed: true },
    })
  })

  test('copies the value, so that later changes of the object aren’t stored', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    const folders = { folders: [{ id: 'f1' }] }
    store.setFolderState('items', folders)
    folders.folders.push({ id: 'f2' })
    expect(store.state.folders.items).toEqual({ folders: [{ id: 'f1' }] })
    // Passes the same object again. Its new folder must still be noticed, so the comparison can't
    // rest on the object's identity.
    store.setFolderState('items', folders)
    expect(storage.file[KEY]).toMatchObject({ folders: { items: folders } })
  })

  test('stores the data of a card with its tab', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    // `getTab` returns the live record, so this changes the state but stores nothing until
    // `saveTabs` is called.
    store.getTab('models').items.akari = { favorite: true }
    store.saveTabs()
    expect(storage.file[KEY]).toMatchObject({
      tabs: { ...saved.tabs, models: { items: { akari: { favorite: true } }, folders: [], sortOrder: [] } },
    })
  })

  test('writes a small record into local storage at once, and a big one when the page closes', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    const page = new EventTarget()
    // Has to come before the store is created, since the constructor adds its `beforeunload`
    // listener right away.
    vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
    const copy = () => JSON.parse(storage.local[KEY] ?? '').ui.notes
    const store = new CPStateStore()
    store.setUi('notes', 'short')
    expect(copy()).toBe('short')
    // This makes 100,000 characters, too many for a copy at each change. The next value is short
    // again, but the copy still waits for the page to close and then gets the newest value, not
    // the big one.
    store.setUi('notes', 'long'.repeat(25_000))
    store.setUi('notes', 'newest')
    expect(copy()).toBe('short')
    page.dispatchEvent(new Event('beforeunload'))
    expect(copy()).toBe('newest')
  })
})

describe('the control panel loses nothing', () => {
  test('when the page closes before running work is stored', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    const page = new EventTarget()
    vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
    const store = new CPStateStore()
    // This work never ends, so `together` never gets to its `finally` block. The folder change
    // stays in the delayed stores until `beforeunload` runs them.
    void store.together(() => new Promise(() => {}))
    store.setFolderState('items', { folders: [{ id: 'f1' }] })
    expect(storage.file[KEY]).toEqual(saved)
    page.dispatchEvent(new Event('beforeunload'))
    expect(storage.file[KEY]).toMatchObject({ folders: { items: { folders: [{ id: 'f1' }] } } })
  })

  test('when the file can’t be read: the panel doesn’t open without it', () => {
    // The local copy is a valid but blank record. If the store fell back to it, the user would see
    // an empty panel, and a later save could replace the real data.
    const stored = { file: { [KEY]: saved }, local: { [KEY]: JSON.stringify(blankState()) } }
    const storage = useFakeStorage({ ...structuredClone(stored), fileLocked: true })
    expect(() => new CPStateStore()).toThrow('EBUSY')
    expect(storage).toMatchObject(stored)
  })

  test('without a message to the user', async () => {
    useFakeStorage({ file: { [KEY]: saved } })
    const told: string[] = []
    onSavingState(state => told.push(state))
    const store = new CPStateStore()
    // JSON can't hold a BigInt, so this save fails although the storage works. `save` gives false
    // instead of throwing, and the listener is told once.
    store.state.engine = 1n
    expect([await store.save(), told]).toEqual([false, ['lost']])
  })

  test('when a member has a form that can hold nothing', () => {
    // A key set on an array is lost when it is written as JSON, and a string can't take one. Both
    // members therefore have to become records before anything is added.
    const storage = useFakeStorage({ file: { [KEY]: { ...saved, tabs: [], ui: 'none' } } })
    const store = new CPStateStore()
    store.getTab('items').items.hat = { alias: 'Hat' }
    store.saveTabs()
    store.setUi('sidebarCollapsed', true)
    expect(storage.file[KEY]).toMatchObject({
      tabs: { items: { items: { hat: { alias: 'Hat' } } } },
      ui: { sidebarCollapsed: true },
    })
  })

  test('when a stored record is of no use: it is set aside before it is replaced', () => {
    const foreign = { tabs: { items: 'unknown form' } }
    // Neither place has a usable record: the one in the file lacks the schema, and the local text
    // is cut off.
    const storage = useFakeStorage({ file: { [KEY]: foreign }, local: { [KEY]: '{"schema":' } })
    const store = new CPStateStore()
    // Loading alone leaves the file as it was. The old content moves to the `.bak` key with the
    // first save.
    expect(storage.file).toEqual({ [KEY]: foreign })
    store.setUi('sidebarCollapsed', true)
    expect(storage.file).toEqual({
      [`${KEY}.bak`]: foreign,
      [KEY]: { ...blankState(), ui: { sidebarCollapsed: true } },
    })
    expect(storage.local[`${KEY}.bak`]).toBe('{"schema":')
  })
})

describe('records of earlier versions', () => {
  // Has conflicts and damage on purpose. The record's own `items` tab wins over `'older'`, the
  // cameras under v5 win over those under v4, the empty alias of `h2` gives a card without an
  // alias, and `'damaged'` becomes an empty order.
  const earlier = {
    cp_userdata: { tabs: { items: 'older', models: { items: {} } } },
    cp_hotkey_aliases: { h1: 'Smile', h2: '' },
    cp_expr_folders_v2: { folders: [{ id: 'faces' }] },
    cp_cameras_v5: { cameras: [{ id: 'new' }], globalBodyType: 'short' },
    cp_cameras_v4: { cameras: [{ id: 'old' }] },
    cp_workflow_scripts_v1: { scripts: [{ id: 's' }], order: 'damaged' },
    vts_engine_v1: { interval: 30 },
    cp_workflow_ui_state_v2: { scale: 2 },
    cp_settings: { pollInterval: 2 },
  }
  // Local storage holds text, so the values are written as JSON. `cp_sidebar_collapsed` is adopted
  // as plain text and stays the string `'true'`.
  const texts = () => ({
    ...Object.fromEntries(Object.entries(earlier).map(([key, value]) => [key, JSON.stringify(value)])),
    cp_sidebar_collapsed: 'true',
    cp_pp_aliases: 'not JSON',
  })

  test('move into the record once, except damaged ones', async () => {
    // These folders are already in the record, but under their earlier key, so they have to move
    // to `postfx` within it.
    const file = { [KEY]: { ...saved, folders: { cp_postfx_folders_v1: { folders: [{ id: 'effects' }] } } } }
    const storage = useFakeStorage({ file, local: texts() })
    // The adoption runs up to its first `await` inside the constructor, so the state is complete
    // here.
    const { state } = new CPStateStore()

    expect(state).toMatchObject({
      tabs: { ...saved.tabs, models: { items: {} }, expressions: { items: { h1: { alias: 'Smile' }, h2: {} } } },
      folders: { expressions: { folders: [{ id: 'faces' }] }, postfx: { folders: [{ id: 'effects' }] } },
      cameras: earlier.cp_cameras_v5,
      workflows: { scripts: [{ id: 's' }], activeScriptId: null, order: [], folders: [] },
      engine: { interval: 30 },
      ui: { workflow: { scale: 2 }, cp_settings: { pollInterval: 2 }, cp_sidebar_collapsed: 'true' },
    })
    expect(state.folders).not.toHaveProperty('cp_postfx_folders_v1')
    expect(storage.file[KEY]).toEqual(state)
    // The keys are removed only after the save has ended, hence the wait. `cp_pp_aliases` can't be
    // parsed, so it is kept.
    await vi.waitFor(() => expect(Object.keys(storage.local).sort()).toEqual([KEY, 'cp_pp_aliases']))
    expect(new CPStateStore().state).toEqual(state)
  })

  test('from the browser of an earlier launcher are used only for a new record', () => {
    useFakeStorage()
    const open = () => {
      // Puts the earlier values back before each start, so the second start could adopt them again
      // if it didn't look at whether the record is new.
      for (const [key, value] of Object.entries(earlier)) settingsAtStart.set(key, value)
      return new CPStateStore().getWorkflowState()
    }
    const workflows = open()
    expect(workflows.scripts).toEqual([{ id: 's' }])
    // The user has deleted the scripts. They must not return from the earlier keys at the next
    // start.
    workflows.scripts = []
    new CPStateStore().setWorkflowState(workflows)
    expect(open().scripts).toEqual([])
    // This map belongs to the module, so its values would otherwise be adopted by new records in
    // later tests.
    settingsAtStart.clear()
  })

  test('stay where they are until the new record is on disk', async () => {
    const storage = useFakeStorage({ local: texts(), diskFull: true })
    const store = new CPStateStore()
    // A false from `save` ends the adoption before it removes any key, so the next start can try
    // again with the same data.
    expect(await store.save()).toBe(false)
    expect(storage.local).toMatchObject(texts())
  })
})
