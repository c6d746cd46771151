import type { ModelConfigReloadStatus } from '../pages/control-panel/reload-status.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'

/** The model settings that a workflow depends on. VTube Studio applies changes only when it reloads the model. */
export interface ConfigDomains {
  readonly expressions: boolean
  readonly backgrounds: boolean
  readonly colorOverlay: boolean
}

export function domainsOf(steps: readonly PlayableStep[]): ConfigDomains {
  const has = (domain: keyof ConfigDomains) => steps.some(step => step.enabled !== false && domainOf(step) === domain)
  return { expressions: has('expressions'), backgrounds: has('backgrounds'), colorOverlay: has('colorOverlay') }
}

/** Null if the step doesn't depend on these settings. */
export function domainOf({ moduleId, type }: PlayableStep): keyof ConfigDomains | null {
  if (moduleId === 'expressions' || type === 'expression' || type === 'expressionFolder') return 'expressions'
  if (moduleId === 'backgrounds' || type === 'background' || type === 'backgroundFolder') return 'backgrounds'
  return type === 'co_light' || moduleId === 'colorOverlay' ? 'colorOverlay' : null
}

/** Returns true if the model must be reloaded before these steps work. */
export function scriptNeedsCachedModelConfigApply(
  steps: readonly PlayableStep[],
  status: ModelConfigReloadStatus,
): boolean {
  const [used, pending] = [domainsOf(steps), pendingDomains(status)]
  return configDomains.some(domain => used[domain] && pending[domain])
}

const configDomains = ['expressions', 'backgrounds', 'colorOverlay'] as const

/** The settings that have changed since VTube Studio last loaded the model. */
export function pendingDomains({ domains }: ModelConfigReloadStatus): ConfigDomains {
  const { expressions, backgrounds, colorOverlay } = domains
  return {
    expressions: expressions.needsReload,
    backgrounds: backgrounds.needsReload || backgrounds.needsRestart,
    colorOverlay: colorOverlay.needsReload,
  }
}
