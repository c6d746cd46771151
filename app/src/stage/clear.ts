import { errorText, type Result } from '../../../shared/results.ts'
import type { Panel } from '../pages/control-panel/panel.ts'
import { apiService } from '../services/api-service.ts'
import { untilHeard } from '../services/late-answer.ts'
import { reasonOf } from '../services/user-language.ts'
import { light } from './operations.ts'
import { stage } from './stage.ts'

/** What can be taken off the stage. */
export type CleanupAction = 'expressions' | 'items' | 'postfx' | 'camera'

/** Why a reset did not work, or null when it did. */
export type ResetFault = string | null

export async function takeOffStage(panel: Panel, action: CleanupAction): Promise<ResetFault> {
  try {
    const result = await resets[action](panel)
    return !result || result.success ? null : reasonOf(result)
  } catch (error) {
    return errorText(error)
  }
}

/** VTube Studio lists an item until it has faded out, which takes up to two seconds. */
const fadeMs = 2500
let fadedBy = 0

export function areItemsFading(): boolean {
  return Date.now() < fadedBy
}

const resets: Readonly<Record<CleanupAction, (panel: Panel) => Promise<Result | undefined>>> = {
  async expressions(panel) {
    // The rest of a folder would still come on
    await stage.untilLeft()
    return panel.getTab('expressions')?.endExpressions()
  },
  async items(panel) {
    const result = await panel.getTab('items')?.clearStage()
    if (result?.success) fadedBy = Date.now() + fadeMs
    return result
  },
  async postfx(panel) {
    return panel.getTab('postfx')?.endEffects(0.25)
  },
  async camera(panel) {
    // A move that goes on would bring the model away again
    await panel
      .getTab('cameras')
      ?.stopCamera({ silent: true })
      .catch(() => {})
    const usualPlace = { positionX: 0, positionY: 0, rotation: 0, size: 0 }
    return untilHeard(() => apiService.cpMoveModel({ ...usualPlace, time: 0.2 }))
  },
}

/** Sends no reload, and counts only what VTube Studio itself confirms. */
export async function resetColorOverlay(panel: Panel): Promise<ResetFault> {
  try {
    const outcome = await light(panel, 'builtin_off')
    return !outcome || outcome.confirmed ? null : reasonOf(outcome) || '未能确认屏幕光源着色已经关闭'
  } catch (error) {
    return errorText(error) || '屏幕光源着色清理失败'
  }
}

/** Those of workflows and live presets. The user's own stay on the model. */
export async function clearPresetModelStyleLayer(panel: Panel): Promise<void> {
  const answer = await panel.getTab('modelStyles')?.applyModelStyleForWorkflow({ groups: [] })
  if (answer && !answer.success) console.warn('[Stage] colours of the last show were not cleared:', answer.error)
}
