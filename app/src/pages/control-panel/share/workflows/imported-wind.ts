import { isRecord, recordOf } from '../../../../../../shared/records.ts'
import { normalizedWind, windNamed } from '../../backgrounds/wind/wind-settings.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'

/**
 * Stores the wind settings from a bundle in its wind steps. The control panel has only one wind, and its settings
 * belong to the user.
 */
export function withImportedWind(script: WorkflowScript, configs: readonly unknown[]): WorkflowScript {
  const config = configs.filter(isRecord).find(({ domain }) => domain === 'physicsWind')
  if (!config) return script
  const wind = normalizedWind(config.data)
  const steps = script.steps.map(step => {
    const target = step.type === 'physicsWind' && windNamed(step.targetId ?? '', wind)
    if (!target) return step
    const { baseWind, strength, windMultiplier, updateIntervalSeconds, overrideSeconds, maxGroups } = target
    const force = { baseWind, strength, windMultiplier, updateIntervalSeconds, overrideSeconds, maxGroups }
    return { ...step, params: { ...step.params, physicsWind: { ...force, ...recordOf(step.params.physicsWind) } } }
  })
  return { ...script, steps }
}
