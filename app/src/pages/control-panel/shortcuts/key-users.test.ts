/*
 * Checks the warning that the key dialogs of a card, a live preset and an expression show on
 * opening, while Ctrl+1 belongs to one of each. The mocked askForKeyPress draws nothing: it reads
 * the recorder's first state into `warning`, which the tests compare with the expected names. The
 * tests share `items` and change it, so each one sets the list it needs.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useTexts } from '../../../i18n/use-texts.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { useFakeStorage } from '../../../services/fake-storage.ts'
import { presetOf } from '../../live-presets/fake-presets.ts'
import { PresetCatalog } from '../../live-presets/preset-catalog.ts'
import { setShortcut } from '../../live-presets/shortcuts/preset-bindings.ts'
import { configureShortcut } from '../../live-presets/shortcuts/preset-shortcuts.ts'
import { askForKeys } from '../expressions/keys-dialog.ts'
import type { Panel } from '../panel.ts'
import { bindKeys, resourceKey } from './bindings.ts'
import { CPCardShortcuts } from './card-shortcuts.ts'
import type { KeyRecorder } from './key-dialog.ts'

await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

/** What the dialog warns of as soon as it opens with the present keys. */
let warning: string

// Keeps the real usedByText, which builds the warning under test.
vi.mock('./key-dialog.ts', async original => ({
  ...(await original<object>()),
  // Resolves to undefined, which openDialog turns into a cancel, so configureFromButton returns
  // before it changes a binding.
  askForKeyPress: async (recorder: KeyRecorder<unknown>) => {
    warning = recorder.state(() => {}).warning
  },
}))

const ctrl1 = { code: 'Digit1', key: '1', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false }
const concert = presetOf([], { livePresetId: 'concert', title: 'Night concert' })
/**
 * Has the same keys as `ctrl1`: combinationOf drops the empty Trigger3, reads LeftControl as
 * ctrlKey and is left with N1 as the single key.
 */
const smile = {
  hotkeyID: 'smile',
  name: 'Smile',
  file: 'smile.exp3.json',
  type: 'ToggleExpression',
  active: false,
  triggers: { Trigger1: 'LeftControl', Trigger2: 'N1', Trigger3: '' },
}
const items = {
  _hasFetched: true,
  listWorkflowResources: () => [{ moduleId: 'items', type: 'item', id: 'hat', name: 'Hat' }],
}
const panel = {
  hotkeys: [smile],
  getTab: (id: string) => (id === 'items' ? items : undefined),
} as unknown as Panel

const dialogs = {
  card: () => {
    // Without a shortcutKind the key comes from resourceKey('item', 'hat'), which beforeEach
    // binds, so the card is left out of its own warning.
    const dataset = { shortcutTab: 'items', shortcutType: 'item', shortcutId: 'hat', shortcutName: 'Hat' }
    return CPCardShortcuts.configureFromButton(panel, { dataset } as unknown as HTMLElement)
  },
  preset: () => configureShortcut(concert, [concert], panel),
  expression: () => askForKeys(smile, [smile]),
}

beforeEach(async () => {
  await useTexts('en-US')
  useFakeStorage()
  vi.stubGlobal('controlPanelPage', panel)
  Object.assign(cpStateStore.state, blankState())
  vi.spyOn(cpStateStore, 'saveTabs').mockImplementation(() => {})
  items._hasFetched = true
  bindKeys({ tabId: 'items', key: resourceKey('item', 'hat') }, ctrl1)
  setShortcut(concert, ctrl1)
})

// For the preset this expects the tab's name, which nameOfPreset gives only while listedPresets()
// has no list. It therefore runs before the cases below, which apply preset data.
test('while a list is not read yet, the dialogs name its tab', async () => {
  items._hasFetched = false
  items.listWorkflowResources = () => []
  await dialogs.expression()
  expect(warning).toBe('Already used by: a card in Items, a card in Live Presets')
})

test.each([
  ['card', 'Night concert, Smile'],
  ['preset', 'Hat, Smile'],
  ['expression', 'Hat, Night concert'],
] as const)('the dialog for the keys of a %s warns of all others that react to them', async (kind, names) => {
  items.listWorkflowResources = () => [{ moduleId: 'items', type: 'item', id: 'hat', name: 'Hat' }]
  new PresetCatalog({} as never, {} as never)._applyLivePresetData({ livePresets: [concert] })
  await dialogs[kind]()
  expect(warning).toBe(`Already used by: ${names}`)
})
