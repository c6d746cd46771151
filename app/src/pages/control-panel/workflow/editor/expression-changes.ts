import { i18n } from '../../../../services/i18n.ts'
import { joinedNames } from '../../../../services/user-language.ts'
import { ExpressionTimeline } from '../../../../stage/expression-timeline.ts'
import { inTimeOrder } from '../../../../stage/schedule.ts'
import type { Panel } from '../../panel.ts'
import { withRepeats } from '../run/runnable-steps.ts'
import { timelineEndMs } from '../timeline-model.ts'
import type { WorkflowScript } from '../workflow-records.ts'

type Change = 'on' | 'off'

/** Returns by step id how each step and its repetitions turn expressions on and off. Other steps are left out. */
export function expressionChanges(panel: Panel, script: WorkflowScript): ReadonlyMap<string, readonly Change[]> {
  const changes = new Map<string, Change[]>()
  const timeline = new ExpressionTimeline(panel)
  for (const step of inTimeOrder(panel, withRepeats(script.steps, timelineEndMs(script)))) {
    const change = timeline.apply(step)
    if (!change) continue
    const ofStep = changes.get(step.id) ?? []
    changes.set(step.id, ofStep)
    for (const each of change === 'briefly' ? (['on', 'off'] as const) : [change]) {
      if (ofStep.at(-1) !== each) ofStep.push(each)
    }
  }
  return changes
}

/** Returns the changes as text. A step that repeats many times shows only the first two. */
export function changesText(changes: readonly Change[]): string {
  const shown = changes.slice(0, 2).map(change => i18n.t(change === 'on' ? 'workflow.turnsOn' : 'workflow.turnsOff'))
  return joinedNames(changes.length > 2 ? [...shown, '…'] : shown)
}
