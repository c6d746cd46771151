import { errorText, type Result } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { neighbours } from '../neighbours.ts'
import { operationsOf } from '../run/tab-operations.ts'
import type { CleanupAction } from './cleanup-settings.ts'
import { showEffectsOff, showItemsGone } from './tabs-after-cleanup.ts'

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
  expressions: () => apiService.cpDeactivateAllExpressions(),
  async items() {
    const result = await apiService.cpUnloadAllItems()
    if (result.success) showItemsGone()
    return result
  },
  async postfx() {
    const result = await apiService.cpDeactivateAllPP(0.25)
    if (result.success) showEffectsOff()
    return result
  },
  async camera() {
    // A move that goes on would bring the model away again
    const halt = async () => operationsOf(neighbours.controlPanelPage?.getTab('cameras')).stopCamera?.({ silent: true })
    await halt().catch(() => {})
    return apiService.cpMoveModel({ positionX: 0, positionY: 0, rotation: 0, size: 0, time: 0.2 })
  },
}

/** Sends no reload, and counts only what VTube Studio itself confirms. */
export async function resetColorOverlay(): Promise<ResetFault> {
  const tab = operationsOf(neighbours.controlPanelPage?.getTab('postfx'))
  if (!tab.triggerColorOverlayForWorkflow) return '屏幕光源着色清理模块尚未准备好'
  try {
    const result = await tab.triggerColorOverlayForWorkflow('builtin_off')
    return result.success && result.confirmed ? null : reasonOf(result) || '未能确认屏幕光源着色已经关闭'
  } catch (error) {
    return errorText(error) || '屏幕光源着色清理失败'
  }
}
