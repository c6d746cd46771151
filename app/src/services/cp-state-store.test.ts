import { describe, expect, test } from 'vitest'
import { CPStateStore, CP_STATE_KEY as KEY } from './cp-state-store.ts'
import { useFakeStorage } from './fake-storage.ts'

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

describe('loading', () => {
  test('a new user gets a blank record, and nothing is written', () => {
    const storage = useFakeStorage()
    const store = new CPStateStore()
    expect(store.state).toMatchObject({ schema: KEY, tabs: {}, engine: null, workflows: { scripts: [] } })
    expect(storage).toMatchObject({ file: {}, local: {} })
  })

  test('the file wins, and a missing local copy is made', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    expect(new CPStateStore().state).toEqual(saved)
    expect(JSON.parse(storage.local[KEY] ?? '')).toEqual(saved)
  })

  test.each([
    ['holds something else', { file: { [KEY]: { tabs: {} } } }],
    ['holds nothing', {}],
    ['cannot be read', { fileLocked: true }],
  ])('the local copy serves when the file %s', (_case, content) => {
    useFakeStorage({ ...content, local: { [KEY]: JSON.stringify(saved) } })
    expect(new CPStateStore().state).toEqual(saved)
  })

  test('a stored null or false is a value of its own', () => {
    useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    expect(['off', 'none', 'missing'].map(key => store.getUi(key, 'fallback'))).toEqual([false, null, 'fallback'])
  })
})

describe('writing', () => {
  test('a change of one member takes the others from the file', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    storage.file[KEY] = { ...saved, engine: { interval: 70 }, ui: { ...saved.ui, navLayoutV2: ['newer'] } }
    store.getTab('models')
    store.setUi('sidebarCollapsed', true)

    expect(storage.file[KEY]).toEqual({
      ...saved,
      engine: { interval: 70 },
      ui: { ...saved.ui, navLayoutV2: ['newer'], sidebarCollapsed: true },
    })
    expect(JSON.parse(storage.local[KEY] ?? '')).toEqual(storage.file[KEY])
    expect(store.state).toEqual(storage.file[KEY])
  })

  test('what was stored does not change with the object that the owner keeps', () => {
    useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    const folders = { folders: [{ id: 'f1' }] }
    store.setFolderState('items', folders)
    folders.folders.push({ id: 'f2' })
    expect(store.state.folders.items).toEqual({ folders: [{ id: 'f1' }] })
  })

  test('a card’s data reaches the file with its tab', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved } })
    const store = new CPStateStore()
    store.getTab('models').items.akari = { favorite: true }
    store.saveTabs()
    expect(storage.file[KEY]).toMatchObject({
      tabs: { ...saved.tabs, models: { items: { akari: { favorite: true } }, folders: [], sortOrder: [] } },
    })
  })
})

describe('nothing is lost', () => {
  test('when the file refuses a write', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved }, fileReadOnly: true })
    const store = new CPStateStore()
    store.setUi('first', 1)
    store.setUi('second', 2)
    expect(new CPStateStore().state.ui).toMatchObject({ first: 1, second: 2 })

    storage.fileReadOnly = false
    store.setUi('third', 3)
    expect(storage.file[KEY]).toEqual({ ...saved, ui: { ...saved.ui, first: 1, second: 2, third: 3 } })
  })

  test('when the file cannot be read at the start and there is no local copy', () => {
    const storage = useFakeStorage({ file: { [KEY]: saved }, fileLocked: true })
    const store = new CPStateStore()
    store.state.engine = { interval: 50 }
    store.save()
    store.getTab('models').items.akari = { favorite: true }
    store.saveTabs()
    storage.fileLocked = false
    store.setUi('sidebarCollapsed', true)

    expect(storage.file[KEY]).toMatchObject({
      workflows: saved.workflows,
      cameras: saved.cameras,
      tabs: { ...saved.tabs, models: { items: { akari: { favorite: true } } } },
      ui: { ...saved.ui, sidebarCollapsed: true },
    })
    expect(storage.file[`${KEY}.bak`], 'what was replaced unseen is set aside').toEqual(saved)
  })

  test('when a member has a form that can hold nothing', () => {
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
    const storage = useFakeStorage({ file: { [KEY]: foreign }, local: { [KEY]: '{"schema":' } })
    const store = new CPStateStore()
    expect(storage.file).toEqual({ [KEY]: foreign })
    store.save()
    expect(storage.file[`${KEY}.bak`]).toEqual(foreign)
    expect(storage.local[`${KEY}.bak`]).toBe('{"schema":')
  })
})

describe('earlier versions', () => {
  const earlier = {
    cp_userdata: { tabs: { items: 'older', models: { items: {} } } },
    cp_hotkey_aliases: { h1: 'Smile', h2: '' },
    cp_expr_folders_v2: { folders: ['expressions'] },
    cp_cameras_v5: { cameras: [{ id: 'new' }], globalBodyType: 'short' },
    cp_cameras_v4: { cameras: [{ id: 'old' }] },
    cp_workflow_scripts_v1: { scripts: [{ id: 's' }], order: 'damaged' },
    vts_engine_v1: { interval: 30 },
    cp_workflow_ui_state_v2: { scale: 2 },
    cp_settings: { pollInterval: 2 },
  }
  const texts = () => ({
    ...Object.fromEntries(Object.entries(earlier).map(([key, value]) => [key, JSON.stringify(value)])),
    cp_sidebar_collapsed: 'true',
    cp_pp_aliases: 'not JSON',
  })

  test('their keys move into the record once, damaged ones stay', () => {
    const file = { [KEY]: { ...saved, folders: { cp_postfx_folders_v1: { folders: ['effects'] } } } }
    const storage = useFakeStorage({ file, local: texts() })
    const { state } = new CPStateStore()

    expect(state).toMatchObject({
      tabs: { ...saved.tabs, models: { items: {} }, expressions: { items: { h1: { alias: 'Smile' }, h2: {} } } },
      folders: { expressions: { folders: ['expressions'] }, postfx: { folders: ['effects'] } },
      cameras: earlier.cp_cameras_v5,
      workflows: { scripts: [{ id: 's' }], activeScriptId: null, order: [], folders: [] },
      engine: { interval: 30 },
      ui: { workflow: { scale: 2 }, cp_settings: { pollInterval: 2 }, cp_sidebar_collapsed: 'true' },
    })
    expect(state.folders).not.toHaveProperty('cp_postfx_folders_v1')
    expect(storage.file[KEY]).toEqual(state)
    expect(Object.keys(storage.local).sort()).toEqual([KEY, 'cp_pp_aliases'])
    expect(new CPStateStore().state).toEqual(state)
  })

  test('their keys stay when the record can be stored nowhere', () => {
    const storage = useFakeStorage({ local: texts(), fileReadOnly: true, localFull: true })
    new CPStateStore()
    expect(storage.local).toEqual(texts())
  })
})
