import type { Result } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { retryUntilAnswered } from '../../../../services/late-answer.ts'
import type { Panel } from '../../panel.ts'
import { type ModelPlacement, placementOf } from '../placement.ts'

/** The functions of VTube Studio that cameras use. None of them rejects. */
export interface CameraStage {
  /** Null when VTube Studio doesn't answer. */
  placement(): Promise<ModelPlacement | null>
  /** Lets VTube Studio move the model, in at most 2 seconds. */
  move(to: ModelPlacement, seconds: number): Promise<Result>
  /** Sends one of many positions. It is dropped if a newer position arrives before it is sent. */
  follow(to: ModelPlacement, seconds: number): Promise<Result>
  /** Files of the expressions that are on. Null when VTube Studio doesn't answer. */
  activeExpressions(): Promise<readonly string[] | null>
  /** Turns an expression on or off. Returns undefined if the expression has no hotkey, so that nothing is done. */
  toggleExpression(file: string): Promise<Result | undefined>
}

export function liveCameraStage(panel: Pick<Panel, 'hotkeys' | 'getTab'>): CameraStage {
  return {
    async placement() {
      const answer = await retryUntilAnswered(() => apiService.cpGetModelPosition())
      return answer.success ? placementOf(answer) : null
    },
    move: (to, time) => apiService.cpMoveModel({ ...to, time }),
    follow: (to, time) => apiService.cpMoveModel({ ...to, time, live: true, minIntervalSeconds: 0.016 }),
    async activeExpressions() {
      const answer = await retryUntilAnswered(() => apiService.cpGetExpressionState())
      if (!answer.success) return null
      return Object.keys(answer.expressionStates).filter(file => answer.expressionStates[file])
    },
    async toggleExpression(file) {
      const hotkey = panel.hotkeys.find(each => each.file === file)
      // Through the expressions tab, so that its cards and a playing workflow know of the change
      return hotkey && panel.getTab('expressions')?.triggerHotkeyForWorkflow(hotkey.hotkeyID)
    },
  }
}
