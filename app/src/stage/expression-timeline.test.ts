/*
 * Plays short lists of steps through a fresh `ExpressionTimeline` and compares what each step
 * reports. `statesAfter` turns a text into steps, and a stubbed panel supplies the hotkeys,
 * folders and cameras that they refer to. A last `smile` in many cases probes the hidden state: it
 * answers `off` if the expression was still on, and `on` if it wasn't.
 */
import { expect, test } from 'vitest'
import type { Panel } from '../pages/control-panel/panel.ts'
import { ExpressionTimeline } from './expression-timeline.ts'

const hotkeys = [
  { hotkeyID: 'smile', file: 'smile.exp3.json', type: 'ToggleExpression', staysOn: true },
  { hotkeyID: 'smile-too', file: 'smile.exp3.json', type: 'ToggleExpression', staysOn: true },
  { hotkeyID: 'blush', file: 'blush.exp3.json', type: 'ToggleExpression', staysOn: true },
  { hotkeyID: 'gasp', file: 'gasp.exp3.json', type: 'ToggleExpression', staysOn: false },
  { hotkeyID: 'wave', file: 'wave.motion3.json', type: 'TriggerAnimation', staysOn: false },
  { hotkeyID: 'none', file: '', type: 'RemoveAllExpressions', staysOn: false },
]
/** The folder `sorted` isn't run by clicks. */
const folders: Readonly<Record<string, readonly string[] | undefined>> = {
  happy: ['smile', 'blush'],
  startled: ['smile', 'gasp'],
  sorted: [],
}
/**
 * The two differ only in time. A camera with 0 seconds is filtered out before its expressions are
 * looked at.
 */
const cameras: Readonly<Record<string, object | undefined>> = {
  close: { expressionIds: ['smile.exp3.json'], timeInSeconds: 1 },
  cut: { expressionIds: ['smile.exp3.json'], timeInSeconds: 0 },
}
const tabs: Readonly<Record<string, unknown>> = {
  expressions: {
    runnableHotkeysOf: (id: string) => hotkeys.filter(({ hotkeyID }) => folders[id]?.includes(hotkeyID)),
  },
  cameras: { _store: { getCamera: (id: string) => cameras[id], getMembers: () => ['cut', 'close'] } },
  models: { getWorkflowExecutionStrategy: () => ({ action: 'switchModel' }) },
}
const panel = { hotkeys, getTab: (id: string) => tabs[id] } as unknown as Panel
const modules: Readonly<Record<string, string | undefined>> = {
  model: 'models',
  camera: 'cameras',
  cameraFolder: 'cameras',
}

/**
 * A word without a space is a hotkey step, so `smile` becomes type `expression` with target
 * `smile`. A null result is written as `-`.
 */
function statesAfter(steps: string): string {
  const timeline = new ExpressionTimeline(panel)
  const states = steps.split(', ').map(text => {
    const [type = '', targetId = ''] = text.includes(' ') ? text.split(' ') : ['expression', text]
    return timeline.apply({ id: text, type, moduleId: modules[type] ?? 'expressions', targetId }) ?? '-'
  })
  return states.join(' ')
}

// `happy` needs both files on before it turns off: after `smile` alone it adds `blush`, and the
// second run removes both. `startled` contains `gasp`, which doesn't stay on, so 1 lasting file of
// 2 hotkeys means that the folder can't be switched off. `close` adds `smile` only while nothing
// is on, which is why `blush` before it changes the result. In the camera folder, `cut` is passed
// over and `close` counts.
test.each([
  ['smile, blush, smile, smile', 'on on off on'],
  // Two hotkeys of one expression
  ['smile, smile-too', 'on off'],
  // An expression that ends by itself comes each time, an animation has no state
  ['gasp, gasp, wave', 'briefly briefly -'],
  ['smile, none, smile', 'on - on'],
  // The hotkey belongs to a model that isn't loaded
  ['smile, fox-ears, smile', 'on - off'],
  ['smile, expressionFolder happy, expressionFolder happy, smile', 'on on off on'],
  ['expressionFolder startled, expressionFolder startled, smile', 'on on off'],
  ['smile, expressionFolder sorted, smile', 'on - off'],
  ['smile, model mochi, smile', 'on - on'],
  ['camera close, smile', '- off'],
  ['blush, camera close, smile', 'on - on'],
  ['camera cut, smile', '- on'],
  ['cameraFolder tour, smile', '- off'],
])('the steps "%s" turn their expressions %s', (steps, states) => {
  expect(statesAfter(steps)).toBe(states)
})
