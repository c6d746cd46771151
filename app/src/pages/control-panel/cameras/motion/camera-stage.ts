import type { Result } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { untilHeard } from '../../../../services/late-answer.ts'
import type { Panel } from '../../panel.ts'
import { type ModelPlacement, placementOf } from '../placement.ts'

/** What a camera uses of VTube Studio. Nothing here rejects. */
export interface CameraStage {
  /** Null when VTube Studio does not tell. */
  placement(): Promise<ModelPlacement | null>
  /** VTube Studio itself moves the model there, in at most 2 seconds. */
  move(to: ModelPlacement, seconds: number): Promise<Result>
  /** For one place after the other: those that a newer one overtakes are never sent. */
  follow(to: ModelPlacement, seconds: number): Promise<Result>
  /** Files of the expressions that are on; null when VTube Studio does not tell. */
  activeExpressions(): Promise<readonly string[] | null>
  /** Switches an expression on or off. Without a hotkey for it, nothing happens. */
  toggleExpression(file: string): Promise<unknown>
}

export function liveCameraStage(panel: Pick<Panel, 'hotkeys'>): CameraStage {
  return {
    async placement() {
      const answer = await untilHeard(() => apiService.cpGetModelPosition())
      return answer.success ? placementOf(answer) : null
    },
    move: (to, time) => apiService.cpMoveModel({ ...to, time }),
    follow: (to, time) => apiService.cpMoveModel({ ...to, time, live: true, minIntervalSeconds: 0.016 }),
    async activeExpressions() {
      const answer = await apiService.cpGetExpressionState()
      if (!answer.success) return null
      return Object.keys(answer.expressionStates).filter(file => answer.expressionStates[file])
    },
    async toggleExpression(file) {
      const hotkey = panel.hotkeys.find(each => each.file === file)
      return hotkey && apiService.cpTriggerHotkey(hotkey.hotkeyID)
    },
  }
}
