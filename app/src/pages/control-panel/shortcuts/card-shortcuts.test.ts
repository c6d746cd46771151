/*
 * Tests how key combinations of cards and toolbar actions are bound, passed on and answered. The
 * tests bind keys in the real state store, send made-up key events to a manager through press(),
 * and compare what the stub tabs and the mocked executor have written to the bridge's journal. The
 * state, the journal, the manager and `shown` are new for each test. The stub tabs are not, so a
 * test that changes them has to leave them usable.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../../../i18n/use-texts.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import type { Panel, TabId } from '../panel.ts'
import { cpUserData } from '../user-data.ts'
import { actionKey, bindKeys, resourceKey } from './bindings.ts'
import { CPCardShortcutManager } from './card-shortcuts.ts'

/**
 * Hoisted, so that the bridge exists before the modules that are imported above load.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

const keyF = { code: 'KeyF', key: 'f', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false }
/**
 * Differs from keyF in `code` alone. `key` stays "f", so a match by the displayed key would
 * confuse the two.
 */
const keyG = { ...keyF, code: 'KeyG' }

let shown: { isActive: boolean; currentTab: TabId; dialogs: number }
let shortcuts: CPCardShortcutManager

beforeAll(() => useTexts('en-US'))

beforeEach(() => {
  // Overwrites the members of the existing object, since other modules reach the state through the
  // same store.
  Object.assign(cpStateStore.state, blankState())
  // Changes stay in memory, and nothing is saved.
  vi.spyOn(cpStateStore, 'saveTabs').mockImplementation(() => {})
  bridge.reset()
  shown = { isActive: true, currentTab: 'models', dialogs: 0 }
  shortcuts = new CPCardShortcutManager()
  // Any selector finds something while `dialogs` is above zero, which is how the tests open a
  // dialog.
  vi.stubGlobal('document', { querySelector: () => (shown.dialogs > 0 ? {} : null) })
})

vi.mock('../workflow/run/executor.ts', () => ({
  WorkflowExecutor: class {
    /**
     * Writes one line per step, so the journal shows what a card would have played.
     */
    async run({ steps }: { steps: { moduleId: string; type: string; targetId: string }[] }): Promise<void> {
      for (const { moduleId, type, targetId } of steps) bridge.journal.push(`play ${moduleId} ${type} ${targetId}`)
    }
  },
}))

vi.mock('../../../utils/toast.ts')

// Each visit to the dialog saves Ctrl+F, so each card configured through it takes the keys from
// the one before.
vi.mock('./shortcut-dialog.ts', () => ({ openDialog: async () => ({ action: 'save', shortcut: keyF }) }))

/** Items have operations of their own; all other cards are played like a workflow step. */
const inky = { moduleId: 'models', type: 'model', id: 'a:b', name: 'Inky', canTrigger: true }
/**
 * The stubs have just the members that these tests reach.
 */
const tabs = {
  models: {
    _hasFetched: true,
    answers: true,
    // Without an answer the tab stays unfetched and its list empty, as before the call.
    readList: async () => {
      tabs.models._hasFetched = tabs.models.answers
    },
    listWorkflowResources: () => (tabs.models._hasFetched ? [inky] : []),
  },
  items: {
    _hasFetched: true,
    // The folder is one that can't run. The hat has no `canTrigger`, which counts as able to,
    // since only false rules a card out.
    listWorkflowResources: () => [
      { moduleId: 'items', type: 'itemFolder', id: 'f', name: 'Hats', resourceKind: 'folder', canFolderRun: false },
      { moduleId: 'items', type: 'item', id: 'hat', name: 'Hat' },
    ],
    toggleItem: async (id: string) => void bridge.journal.push(`toggle ${id}`),
    unloadAllItems: async () => void bridge.journal.push('unload all'),
  },
  postfx: {
    _presets: ['Glow'],
    listWorkflowResources: () => [
      { moduleId: 'postfx', type: 'postfx', id: 'Glow', name: 'Glow' },
      { moduleId: 'postfx', type: 'co_light', id: 'win_game', name: 'Game' },
    ],
    // Writes the options down as well, so that a test can see that none were given.
    activatePreset: async (id: string, options?: object) => void bridge.journal.push(`bring ${id} ${options}`),
    _coPanel: { press: async (id: string) => void bridge.journal.push(`press ${id}`) },
  },
}

const panel = {
  isActive: () => shown.isActive,
  get currentTab() {
    return shown.currentTab
  },
  hotkeys: [],
  // Gives undefined for tabs without a stub, such as "settings".
  getTab: (id: keyof typeof tabs) => tabs[id],
} as unknown as Panel

async function press(pressed: object = keyF): Promise<boolean> {
  // Has only the members of a keyboard event that are needed here. Fields of `pressed` that come
  // later in the literal are overwritten.
  const event = { ...pressed, defaultPrevented: false, target: null, preventDefault: vi.fn(), stopPropagation: vi.fn() }
  const isTaken = await shortcuts.handleKeydown(panel, event as unknown as KeyboardEvent)
  // Holds for each press in these tests: the browser's own reaction is stopped once if the key was
  // taken, and left alone if not.
  expect(event.preventDefault).toHaveBeenCalledTimes(isTaken ? 1 : 0)
  return isTaken
}

test('a combination has one owner: the last one', async () => {
  bindKeys({ tabId: 'items', key: resourceKey('item', 'hat') }, keyF)
  bindKeys({ tabId: 'models', key: resourceKey('model', 'a:b') }, keyF)
  expect(shortcuts.resourceShortcut('items', 'item', 'hat')).toBeNull()
  // The loser's entry must be gone altogether, not stay behind with a null shortcut.
  expect(cpStateStore.getTab('items').items).toEqual({})
  expect(await press()).toBe(true)
  shortcuts.clearResourceShortcut('models', 'model', 'a:b')
  expect(await press()).toBe(false)
  expect(bridge.journal).toEqual(['play models model a:b'])
})

test('who takes keys away hears from whom', async () => {
  shown.currentTab = 'settings'
  // A hotkey outside the panel's own bindings, with the same Ctrl+F. Binding a card can't take it
  // away, so the notice has to say that it still reacts.
  const wave = { name: 'Wave', type: 'TriggerAnimation', triggers: { Trigger1: 'RightControl', Trigger2: 'F' } }
  const give = (shortcutTab: string, shortcutKind: string, more: object, hotkeys: object[] = []) =>
    shortcuts.configureFromButton(
      { ...panel, hotkeys } as unknown as Panel,
      { dataset: { shortcutTab, shortcutKind, ...more } } as unknown as HTMLElement,
    )
  await give('items', 'resource', { shortcutType: 'item', shortcutId: 'hat', shortcutName: 'Hat' })
  await give('items', 'action', { shortcutActionId: 'unload-all', shortcutName: 'Remove All Items' })
  // Only this call passes the hotkey, so only its notice ends with "but still to".
  await give('models', 'resource', { shortcutType: 'model', shortcutId: 'a:b', shortcutName: 'Inky' }, [wave])
  expect(bridge.journal).toEqual([
    'success Ctrl+F now belongs to “Hat”',
    'success Ctrl+F now belongs to “Remove All Items”, and no longer to “Hat”',
    'success Ctrl+F now belongs to “Inky”, and no longer to “Remove All Items”, but still to “Wave” as well',
  ])
})

test('effects and lights answer a key as they answer a click, which tells how it went', async () => {
  bindKeys({ tabId: 'postfx', key: resourceKey('postfx', 'Glow') }, keyF)
  bindKeys({ tabId: 'postfx', key: resourceKey('co_light', 'win_game') }, keyG)
  // Array elements are evaluated in order, so the journal is spread only after both presses have
  // finished.
  expect([await press(keyF), await press(keyG), ...bridge.journal]).toEqual([
    true,
    true,
    'bring Glow undefined',
    'press win_game',
  ])
})

test('cards answer only in the panel, actions everywhere, and none while a dialog is open', async () => {
  bindKeys({ tabId: 'items', key: resourceKey('item', 'hat') }, keyF)
  bindKeys({ tabId: 'items', key: actionKey('unload-all') }, keyG)
  // F belongs to a card and G to an action. With the panel inactive, or on the workflow tab, only
  // G may answer.
  for (const place of [{ isActive: false }, { isActive: true, currentTab: 'workflow' as const }]) {
    Object.assign(shown, place)
    expect([await press(keyF), await press(keyG)]).toEqual([false, true])
  }
  Object.assign(shown, { currentTab: 'settings', dialogs: 1 })
  expect([await press(keyF), await press(keyG)]).toEqual([false, false])
  shown.dialogs = 0
  expect(await press(keyF)).toBe(true)
  // G ran once in each of the two places, and F only after the dialog had closed.
  expect(bridge.journal).toEqual(['unload all', 'unload all', 'toggle hat'])
})

test('a folder that does not run leaves the key to others, and so does a card that its tab has not', async () => {
  for (const [type, id] of [
    ['itemFolder', 'f'],
    ['item', 'gone'],
  ] as const) {
    // Written directly, because bindKeys would take the keys from the first entry when it binds
    // the second.
    cpUserData.setMeta('items', resourceKey(type, id), { shortcut: keyF })
  }
  expect(await press()).toBe(false)
})

test('a key works before its tab was opened, and says so when VTube Studio does not answer', async () => {
  bindKeys({ tabId: 'models', key: resourceKey('model', 'a:b') }, keyF)
  Object.assign(tabs.models, { _hasFetched: false, answers: false })
  // The key counts as taken although nothing could be played, and the warning tells the user why.
  expect(await press()).toBe(true)
  tabs.models.answers = true
  expect(await press()).toBe(true)
  expect(bridge.journal).toEqual(['warning Waiting for VTube Studio', 'play models model a:b'])
})

test('while a card runs, no other begins, and a key that is held runs it once', async () => {
  bindKeys({ tabId: 'items', key: resourceKey('item', 'hat') }, keyF)
  // Not awaited, so that the card is still running when the next press arrives.
  const running = press()
  expect(await press()).toBe(false)
  expect(await running).toBe(true)
  // A repeat from a held key is taken, so that nothing else reacts to it, but it doesn't run the
  // card again.
  expect(await press({ ...keyF, repeat: true })).toBe(true)
  expect(bridge.journal).toEqual(['toggle hat'])
  // A fresh press works again once the first run is over.
  expect(await press()).toBe(true)
})
