import type { ModelConfigReloadStatus } from '../pages/control-panel/reload-status.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/records.ts'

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
  { domains }: ModelConfigReloadStatus,
): boolean {
  const used = domainsOf(steps)
  const { expressions, backgrounds, colorOverlay } = domains
  return (
    (used.expressions && expressions.needsReload) ||
    (used.backgrounds && (backgrounds.needsReload || backgrounds.needsRestart)) ||
    (used.colorOverlay && colorOverlay.needsReload)
  )
}
