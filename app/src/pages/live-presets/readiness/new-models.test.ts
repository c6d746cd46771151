import { expect, test, vi } from 'vitest'

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import type { Panel } from '../../control-panel/panel.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { loadNewModels } from './new-models.ts'

const steps = [{ type: 'model', enabled: true, targetId: 'fox' }] as unknown as WorkflowScript['steps']
const panel = { getTab: () => undefined } as unknown as Panel

test.each([
  ['lists the model', { success: true, models: [{ modelID: 'fox' }] }, false],
  ['lacks the model', { success: true, models: [] }, true],
  ['does not answer', { success: false, error: 'busy', reason: 'no_answer' }, false],
])('before a show, a VTube Studio that %s restarts only if that brings the model', async (_what, list, restarts) => {
  bridge.reset({
    cpGetAvailableModels: list,
    cpGetCurrentModel: { success: true },
    launchAllModels: { success: false, cancelled: true },
  })
  localStorage.setItem('tvr_vts_restart_notice_dismissed_v1', '1')
  expect(await loadNewModels(panel, { steps }, new AbortController().signal)).toBe(!restarts)
  expect(bridge.journal.includes('launchAllModels')).toBe(restarts)
})
