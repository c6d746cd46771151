import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))
const showChoices = vi.hoisted(() => vi.fn(async () => false))
vi.mock('../../../components/choice-dialog.ts', () => ({ showChoices }))

import { askBeforeRestart } from './ask-before-restart.ts'

const model = { success: true, model: { modelID: 'fox' } }
const noModel = { success: false, reason: 'no_model' }
const silent = { success: false, reason: 'connection' }
const items = (itemsInSceneCount: number) => ({ success: true, items: [], itemsInSceneCount })

test.each([
  ['a model', { cpGetCurrentModel: model }, true],
  ['an item without a model', { cpGetCurrentModel: noModel, cpGetItems: items(1) }, true],
  [
    'a program that tells nothing',
    { cpGetCurrentModel: silent, checkVtsRunning: { success: true, vts_running: true } },
    true,
  ],
  ['nothing', { cpGetCurrentModel: noModel, cpGetItems: items(0) }, false],
  ['no program', { cpGetCurrentModel: silent, checkVtsRunning: { success: true, vts_running: false } }, false],
])('with %s on stage the user is asked only when viewers would notice', async (_what, answers, isAsked) => {
  bridge.reset(answers)
  showChoices.mockClear()
  expect(await askBeforeRestart('newModels')).toBe(!isAsked)
  expect(showChoices).toHaveBeenCalledTimes(isAsked ? 1 : 0)
})
