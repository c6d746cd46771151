import { errorText, type Result } from '../../../shared/results.ts'
import type { Panel } from '../pages/control-panel/panel.ts'
import { apiService } from '../services/api-service.ts'
import { retryUntilAnswered } from '../services/late-answer.ts'
import { reasonOf } from '../services/user-language.ts'
import { triggerOverlay } from './operations.ts'
import { stage } from './stage.ts'

/** What can be removed from VTube Studio's scene. */
export type CleanupAction = 'expressions' | 'items' | 'postfx' | 'camera'

/** Why a reset failed, or null if it worked. */
export type ResetProblem = string | null

/** `keptItems`: ids of item instances that stay. */
export async function clearFromScene(
  panel: Panel,
  action: CleanupAction,
  keptItems?: readonly string[],
): Promise<ResetProblem> {
  try {
    const result = await resets[action](panel, keptItems)
    return !result || result.success ? null : reasonOf(result)
  } catch (error) {
    return errorText(error)
  }
}

/** VTube Studio still lists an item while it fades out, which takes up to two seconds. */
const fadeMs = 2500
let fadeEndsAt = 0

export function areItemsFading(): boolean {
  return Date.now() < fadeEndsAt
}

type Reset = (panel: Panel, keptItems?: readonly string[]) => Promise<Result | undefined>

const resets: Readonly<Record<CleanupAction, Reset>> = {
  async expressions(panel) {
    // Wait, or the expression folder that is still running would turn on its remaining expressions
    await stage.untilStepsEnd()
    return panel.getTab('expressions')?.endExpressions()
  },
  async items(panel, keptItems) {
    const result = await panel.getTab('items')?.clearStage(keptItems)
    if (result?.success) fadeEndsAt = Date.now() + fadeMs
    return result
  },
  async postfx(panel) {
    return panel.getTab('postfx')?.endEffects(0.25)
  },
  async camera(panel) {
    // Stop a running camera move first, or it would move the model again
    await panel
      .getTab('cameras')
      ?.stopCamera({ silent: true })
      .catch(() => {})
    const defaultPlacement = { positionX: 0, positionY: 0, rotation: 0, size: 0 }
    return retryUntilAnswered(() => apiService.cpMoveModel({ ...defaultPlacement, time: 0.2 }))
  },
}

/** Turns off the colour overlay without reloading the model. Fails unless VTube Studio confirms it. */
export async function resetColorOverlay(panel: Panel): Promise<ResetProblem> {
  try {
    const outcome = await triggerOverlay(panel, 'builtin_off')
    return !outcome || outcome.confirmed ? null : reasonOf(outcome) || '未能确认屏幕光源着色已经关闭'
  } catch (error) {
    return errorText(error) || '屏幕光源着色清理失败'
  }
}

/** Removes the model colours of workflows and live presets, but not the user's own. */
export async function clearPresetModelStyleLayer(panel: Panel): Promise<void> {
  const answer = await panel.getTab('modelStyles')?.applyModelStyleForWorkflow({ groups: [] })
  if (answer && !answer.success) console.warn('[Stage] colours of the last show were not cleared:', answer.error)
}
