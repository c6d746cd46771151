/*
 * Checks when the user is asked before VTube Studio restarts. The fake bridge supplies what is on
 * stage, and the mocked dialog records its paragraphs and declines. A result of true therefore
 * means that no question was shown, and false that one was.
 */
import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))
const asked = vi.hoisted(() => ({ paragraphs: [] as unknown[] }))
vi.mock('../../../components/choice-dialog.ts', () => ({
  // Copies the dialog's description into `asked`, then answers false, since the assigned object is
  // truthy.
  showChoices: async (describe: () => object) => Object.assign(asked, describe()) && false,
}))

import { askBeforeRestart, mayApplyPending } from './ask-before-restart.ts'
import { cleanStatus } from './reload-status-rules.ts'

const model = { success: true, model: { modelID: 'fox' } }
const noModel = { success: false, reason: 'no_model' }
const silent = { success: false, reason: 'connection' }
const items = (itemsInSceneCount: number) => ({ success: true, items: [], itemsInSceneCount })
const program = (vts_running: boolean) => ({ success: true, vts_running })
const itemsStayAway = 'cp.restart.itemsStayAway'

// Each row holds the bridge's answers and the last text expected, or null for no dialog. Unknown
// counts as occupied: if the items can't be read, the user is asked.
test.each([
  // Its background and effects don't come back either
  ['a model', { cpGetCurrentModel: model }, itemsStayAway],
  ['an item without a model', { cpGetCurrentModel: noModel, cpGetItems: items(1) }, itemsStayAway],
  ['nobody knows which items', { cpGetCurrentModel: noModel, cpGetItems: silent }, itemsStayAway],
  ['a program that tells nothing', { cpGetCurrentModel: silent, checkVtsRunning: program(true) }, itemsStayAway],
  ['nothing', { cpGetCurrentModel: noModel, cpGetItems: items(0) }, null],
  ['no program', { cpGetCurrentModel: silent, checkVtsRunning: program(false) }, null],
])('with %s on stage the user is told what viewers would miss, or not asked', async (_what, answers, last) => {
  bridge.reset(answers)
  // Rows without a dialog don't overwrite this, so texts of the row before would otherwise remain.
  asked.paragraphs = []
  expect(await askBeforeRestart('newModels')).toBe(last === null)
  // The last paragraph is the template of the "don't ask again" box, so only strings are compared.
  expect(asked.paragraphs.filter(text => typeof text === 'string').at(-1) ?? null).toBe(last)
})

// Only a step up from reload to restart needs a question. Whoever was told of a restart has agreed
// to it by pressing the button.
test.each([
  ['reload', 'restart', true],
  ['restart', 'restart', false],
  ['reload', 'reload', false],
] as const)('after a button that has announced a %s, a %s is asked about: %s', async (told, current, isAsked) => {
  bridge.reset({ cpGetCurrentModel: model })
  const statusOf = (applyMode: 'reload' | 'restart') => ({ ...cleanStatus, needsReload: true, applyMode })
  const panel = {
    getModelConfigReloadState: () => statusOf(told),
    refreshModelConfigReloadState: async () => statusOf(current),
  }
  expect(await mayApplyPending(panel)).toBe(!isAsked)
})
