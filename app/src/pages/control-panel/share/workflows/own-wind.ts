import { isRecord, recordOf } from '../../../../../../shared/records.ts'
import { normalizedWind, windNamed } from '../../backgrounds/wind/wind-settings.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'

/** There is one wind in a panel, and its user has set it for his own shows. One from outside blows as its giver's did. */
export function withOwnWind(script: WorkflowScript, configs: readonly unknown[]): WorkflowScript {
  const config = configs.filter(isRecord).find(({ domain }) => domain === 'physicsWind')
  if (!config) return script
  const wind = normalizedWind(config.data)
  const steps = script.steps.map(step => {
    const meant = step.type === 'physicsWind' && windNamed(step.targetId ?? '', wind)
    if (!meant) return step
    const { baseWind, strength, windMultiplier, updateIntervalSeconds, overrideSeconds, maxGroups } = meant
    const force = { baseWind, strength, windMultiplier, updateIntervalSeconds, overrideSeconds, maxGroups }
    return { ...step, params: { ...step.params, physicsWind: { ...force, ...recordOf(step.params.physicsWind) } } }
  })
  return { ...script, steps }
}
