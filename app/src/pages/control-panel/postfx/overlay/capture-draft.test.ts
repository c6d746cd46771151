/*
 * Checks which mode and source a new capture draft starts with, and which preset comes out of it,
 * for each combination of empty and filled lists.
 */
import { expect, test } from 'vitest'
import { captureDraft, capturePreset } from './capture-draft.ts'

const screen = [{ value: '\\\\.\\DISPLAY1', label: 'Screen 1' }]
const window = [{ value: 'Game', label: 'Game' }]

// The first screen is preselected only if both lists have entries. With one list empty the choice
// starts empty, so no preset can be made yet and the result is null.
test.each([
  ['screens and windows', { screen, window }, { mode: 'screen' }, { name: 'Screen 1', display_id: '\\\\.\\DISPLAY1' }],
  ['only screens', { screen, window: [] }, { mode: 'screen' }, null],
  ['only windows', { screen: [], window }, { mode: 'window' }, null],
  ['nothing', { screen: [], window: [] }, { mode: 'screen' }, null],
] as const)('with %s', (_case, sources, start, preset) => {
  const draft = captureDraft(sources)
  expect(draft).toMatchObject(start)
  const made = capturePreset(draft, sources)
  if (preset) expect(made).toMatchObject({ ...preset, window_name: '', is_static_color: false, display: -1 })
  else expect(made).toBeNull()
})

test('a captured window is named by its title', () => {
  const sources = { screen, window }
  const draft = { ...captureDraft(sources), mode: 'window', chosen: { screen: '', window: 'Game' } } as const
  expect(capturePreset(draft, sources)).toMatchObject({ name: 'Game', window_name: 'Game', display_id: '' })
})
