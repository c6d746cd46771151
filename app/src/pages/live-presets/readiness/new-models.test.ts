/*
 * Checks when `loadNewModels` restarts VTube Studio. Each case pairs the list that VTube Studio
 * gives with the result of the disk scan. The faked launch is always cancelled, so a run that
 * tries to restart returns false and leaves `launchAllModels` in the journal, while the others
 * return true.
 */
import { expect, test, vi } from 'vitest'

/**
 * Hoisted, so that the fake bridge is there before the services below are imported.
 */
const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')

import { configService } from '../../../services/config-service.ts'
import type { Panel } from '../../control-panel/panel.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { loadNewModels } from './new-models.ts'

const steps = [{ type: 'model', enabled: true, targetId: 'fox', targetName: 'Fox' }] as never as WorkflowScript['steps']
const panel = { getTab: () => undefined } as unknown as Panel

const lacking = { success: true, models: [] }
const plain = { id: 'fox', path: 'D:/VTS/Fox/Fox.vtube.json', name: 'Fox' }
/**
 * The id equals the path, so this entry is compared with the step by name and not by id.
 */
const encrypted = { id: 'D:/VTS/fox.dat', path: 'D:/VTS/fox.dat', name: 'fox', model_name: 'Fox' }

test.each([
  ['lists the model', { success: true, models: [{ modelID: 'fox' }] }, [plain], false],
  ['lacks the model', lacking, [plain], true],
  ['lacks an encrypted model', lacking, [encrypted], true],
  ['lacks a model on a disk that is away', lacking, new Error('no disk'), true],
  [
    'lacks a model that was deleted',
    lacking,
    [
      { ...plain, id: 'wolf' },
      { ...encrypted, model_name: 'Wolf' },
    ],
    false,
  ],
  ['does not answer', { success: false, error: 'busy', reason: 'no_answer' }, [plain], false],
])(
  'before a show, a VTube Studio that %s restarts only if that brings the model',
  async (_what, list, disk, restarts) => {
    // A scan that fails leaves the step in place, so the restart goes ahead without proof that the
    // file exists.
    bridge.reset({
      cpGetAvailableModels: list,
      cpGetCurrentModel: { success: true },
      scanModelCatalog: Array.isArray(disk) ? [disk] : disk,
      launchAllModels: { success: false, cancelled: true },
    })
    // Without a folder the scan would be skipped and each unlisted model would count as found.
    vi.spyOn(configService, 'getVtsPath').mockReturnValue('D:/VTS')
    localStorage.setItem('tvr_vts_restart_notice_dismissed_v1', '1')
    expect(await loadNewModels(panel, { steps }, new AbortController().signal)).toBe(!restarts)
    expect(bridge.journal.includes('launchAllModels')).toBe(restarts)
  },
)
