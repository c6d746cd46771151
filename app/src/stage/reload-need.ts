import type { ModelConfigReloadStatus } from '../pages/control-panel/reload-status.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'

/** Which of the model's settings a workflow depends on. VTube Studio takes them over only with a reload. */
export interface ConfigDomains {
  readonly expressions: boolean
  readonly backgrounds: boolean
  readonly colorOverlay: boolean
}

export function domainsOf(steps: readonly PlayableStep[]): ConfigDomains {
  const has = (domain: keyof ConfigDomains) => steps.some(step => step.enabled !== false && domainOf(step) === domain)
  return { expressions: has('expressions'), backgrounds: has('backgrounds'), colorOverlay: has('colorOverlay') }
}

/** Null for a step that no reload of the model changes anything for. */
export function domainOf({ moduleId, type }: PlayableStep): keyof ConfigDomains | null {
  if (moduleId === 'expressions' || type === 'expression' || type === 'expressionFolder') return 'expressions'
  if (moduleId === 'backgrounds' || type === 'background' || type === 'backgroundFolder') return 'backgrounds'
  return type === 'co_light' || moduleId === 'colorOverlay' ? 'colorOverlay' : null
}

/** Whether something waits for a reload that these steps need. */
export function scriptNeedsCachedModelConfigApply(
  steps: readonly PlayableStep[],
  status: ModelConfigReloadStatus,
): boolean {
  const [used, waiting] = [domainsOf(steps), domainsInWait(status)]
  return configDomains.some(domain => used[domain] && waiting[domain])
}

const configDomains = ['expressions', 'backgrounds', 'colorOverlay'] as const

/** What the model has not taken over yet. */
export function domainsInWait({ domains }: ModelConfigReloadStatus): ConfigDomains {
  const { expressions, backgrounds, colorOverlay } = domains
  return {
    expressions: expressions.needsReload,
    backgrounds: backgrounds.needsReload || backgrounds.needsRestart,
    colorOverlay: colorOverlay.needsReload,
  }
}
