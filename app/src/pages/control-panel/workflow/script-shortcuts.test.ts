/*
 * Checks key combinations, Space, Delete and clicks on the run button against a workflow tab that
 * stands on a fake stage. Each test builds its own tab with two workflows, One and Two, then
 * passes plain objects cast to events to the real handlers. The outcome is read from the tab's
 * run, its workflows and whether the key was taken.
 */
import { expect, test, vi } from 'vitest'
import type { ShortcutRecord } from '../shortcut-record.ts'
import { fakeStage } from './fake-host.ts'
import { callClickHandler } from './frame/clicks.ts'
import { pressKey } from './keyboard.ts'
import { bind, scriptOfKeys, shortcutOf } from './script-shortcuts.ts'
import { CPWorkflowTab } from './workflow-tab.ts'

vi.mock('../../../utils/toast.ts')

const keys: ShortcutRecord = { code: 'F9', key: 'F9', ctrlKey: true, metaKey: false, altKey: false, shiftKey: false }

function tabWithShows(): CPWorkflowTab {
  const tab = new CPWorkflowTab(fakeStage().cp)
  vi.stubGlobal('document', { querySelector: () => null })
  for (const name of ['One', 'Two']) {
    const { id } = tab.store.createScript(name)
    tab.store.updateScript(id, { steps: [{ type: 'wait', waitDuration: 1, durationMs: 1000 }] as never })
  }
  tab._contextActive = true
  return tab
}

/**
 * Tells whether the tab took the key, seen by its call to preventDefault. The defaults are F9
 * without Ctrl, and what the test passes in is spread last, so it wins.
 */
function press(tab: CPWorkflowTab, event: Partial<KeyboardEvent>): boolean {
  let isTaken = false
  const preventDefault = () => {
    isTaken = true
  }
  pressKey(tab, { ...keys, ctrlKey: false, target: null, repeat: false, preventDefault, ...event } as KeyboardEvent)
  return isTaken
}

test('a combination belongs to the workflow that got it last', () => {
  const { store } = tabWithShows()
  const [one, two] = store.listScripts()
  if (!one || !two) throw new Error('No workflows')
  bind(store, one, keys)
  // Only the code is the same here, F9, while the key differs, and One still loses the
  // combination.
  expect(bind(store, two, { ...keys, key: 'other layout' })).toEqual([one])
  expect([shortcutOf(one), scriptOfKeys(store, keys)?.name]).toEqual([null, 'Two'])
  // Clearing Two does not give the keys back to One.
  bind(store, two, null)
  expect(scriptOfKeys(store, keys)).toBeNull()
})

test('the keys of a workflow open and start it, start it instead of another one, and stop it', async () => {
  const tab = tabWithShows()
  const [one, two] = tab.store.listScripts()
  if (!one || !two) throw new Error('No workflows')
  bind(tab.store, one, keys)
  // A button of another tab may have the same keys, and has taken them first
  expect(press(tab, { ctrlKey: true, defaultPrevented: true })).toBe(true)
  // Enough for the run to get past its gates, which sets _workflowRunning, and well short of the
  // 1000 ms step, so the show is still on.
  await vi.advanceTimersByTimeAsync(200)
  expect([tab._currentScript()?.name, tab._run?.script.name, tab._workflowRunning]).toEqual(['One', 'One', true])
  void tab._triggerWorkflowShortcut(two.id)
  await vi.advanceTimersByTimeAsync(200)
  expect(tab._run?.script.name).toBe('Two')
  void tab._triggerWorkflowShortcut(two.id)
  expect(tab._run).toBeNull()
})

test('a show that was begun by mistake ends with the next click, however quick, and many on Stop do not begin it again', async () => {
  const tab = tabWithShows()
  const target = { closest: (selector: string) => (selector === '.cp-wf-run' ? { dataset: {} } : null) }
  // The detail of a click counts the quick clicks in a row: 1 begins, 2 stops, 3 and 4 do nothing,
  // and a fresh 1 begins again.
  const states = [1, 2, 3, 4, 1].map(detail => {
    callClickHandler(tab, { target, detail } as unknown as MouseEvent, {})
    return tab._run !== null
  })
  expect(states).toEqual([true, false, false, false, true])
  tab._stopRun()
})

test('Space plays and stops while nothing is chosen; what changes nothing is left to the workflows', async () => {
  const tab = tabWithShows()
  const space = { code: 'Space', key: ' ' }
  press(tab, space)
  expect(tab._run).not.toBeNull()
  // A key held down repeats, and that must not stop the show it has just begun.
  press(tab, { ...space, repeat: true })
  expect(tab._run).not.toBeNull()
  press(tab, space)
  expect(tab._run).toBeNull()
  tab._selectedStepIds = new Set(['step:x'])
  expect([press(tab, space), tab._run]).toEqual([false, null])
  expect([press(tab, { key: 'Delete' }), press(tab, { key: 'c', ctrlKey: true })]).toEqual([false, false])
  tab._contextActive = false
  tab._selectedStepIds = new Set()
  expect(press(tab, space)).toBe(false)
})

test('Delete takes away what is chosen, but not the step that is being edited', () => {
  const tab = tabWithShows()
  const [step] = tab._currentScript()?.steps ?? []
  tab._openEditor(step?.id ?? null)
  expect([press(tab, { key: 'Backspace' }), tab._currentScript()?.steps.length]).toEqual([false, 1])
  // The step is still chosen from when the editor opened, so the same key now removes it.
  tab._editedStepId = null
  expect([press(tab, { key: 'Backspace' }), tab._currentScript()?.steps.length]).toEqual([true, 0])
})
