import { delay } from '../../../../../../shared/async/time-limit.ts'
import { errorText, type Result } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import type { PanelTabs, TabId } from '../../panel.ts'
import { neighbours } from '../neighbours.ts'
import { operationsOf } from '../run/tab-operations.ts'
import { stageIsLeft } from '../run/unfinished-work.ts'
import type { CleanupAction } from './cleanup-settings.ts'
import { itemsAreLeaving } from './existing-items.ts'

/** Why a reset did not work, or null when it did. */
export type ResetFault = string | null

export async function reset(action: CleanupAction): Promise<ResetFault> {
  try {
    const result = await resets[action]()
    return result.success ? null : reasonOf(result)
  } catch (error) {
    return errorText(error)
  }
}

const resets: Readonly<Record<CleanupAction, () => Promise<Result>>> = {
  async expressions() {
    // The rest of a folder would still come on
    await stageIsLeft()
    return apiService.cpDeactivateAllExpressions()
  },
  async items() {
    const result = await (tabOf('items')?.clearStage?.() ?? apiService.cpUnloadAllItems())
    if (result.success) itemsAreLeaving()
    return result
  },
  async postfx() {
    const result = await apiService.cpDeactivateAllPP(0.25)
    if (result.success) tabOf('postfx')?.showAllOff?.()
    return result
  },
  async camera() {
    // A move that goes on would bring the model away again
    const halt = async () => operationsOf(tabOf('cameras')).stopCamera?.({ silent: true })
    await halt().catch(() => {})
    return apiService.cpMoveModel({ positionX: 0, positionY: 0, rotation: 0, size: 0, time: 0.2 })
  },
}

/** How long a change of the lighting that is under way may hold up the next. */
const busyMs = 30_000

/** Sends no reload, and counts only what VTube Studio itself confirms. */
export async function resetColorOverlay(): Promise<ResetFault> {
  const tab = operationsOf(tabOf('postfx'))
  if (!tab.triggerColorOverlayForWorkflow) return '屏幕光源着色清理模块尚未准备好'
  const patience = Date.now() + busyMs
  try {
    let result = await tab.triggerColorOverlayForWorkflow('builtin_off')
    // The show that has just been stopped may still be changing it
    while (result.code === 'CO_TRIGGER_BUSY' && Date.now() < patience) {
      await delay(200)
      result = await tab.triggerColorOverlayForWorkflow('builtin_off')
    }
    return result.success && result.confirmed ? null : reasonOf(result) || '未能确认屏幕光源着色已经关闭'
  } catch (error) {
    return errorText(error) || '屏幕光源着色清理失败'
  }
}

function tabOf<Id extends TabId>(id: Id): PanelTabs[Id] | undefined {
  return neighbours.controlPanelPage?.getTab(id)
}
