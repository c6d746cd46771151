import type { TemplateResult } from 'lit-html'
import { isRecord } from '../../../../../../shared/records.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
import { moduleDefinitions, type TabDefinition } from '../../tab-definitions.ts'
import type { StepDisplay } from '../host.ts'
import { bringsItsTarget } from '../run/item-scene-steps.ts'
import { hasFixedLength } from '../step-factory.ts'
import { arrangement, isFolderToSort, noStyle, stepColor, stepStyleOf, WORKFLOW_STEP_STYLES } from '../step-types.ts'
import { filledText } from '../values.ts'
import type { WorkflowStep } from '../workflow-records.ts'
import type { CatalogGlance } from './glance.ts'

/** The module of a step or tab in the user's language. */
export function workflowModuleLabel(moduleId: string, fallback = ''): string {
  const module = moduleOf(moduleId)
  return module ? i18n.t(module.labelKey) : fallback || moduleId
}

/** The picture of a step's module over the step's own emoji. */
export function moduleIcon(moduleId: string, emoji: string): TemplateResult {
  return icon(moduleOf(moduleId)?.icon[0] ?? 'package', emoji)
}

function moduleOf(moduleId: string): TabDefinition | undefined {
  if (moduleId === arrangement.id) return arrangement
  return Object.values(moduleDefinitions).find(({ tabId }) => tabId === moduleId)
}

/** How a step is drawn: under the name that its resource has now. */
export function workflowGetStepDisplay(
  step: WorkflowStep,
  activeModuleId: string,
  catalog: Pick<CatalogGlance, 'resolveResource' | 'knows'>,
): StepDisplay {
  const { type } = step
  const moduleId = step.moduleId || activeModuleId
  const isSpecial = moduleId === arrangement.id || type === 'wait' || type === 'manual'
  const target = [filledText(step.targetId, step.resourceId), filledText(step.targetType, type)] as const
  const resource = isSpecial ? null : catalog.resolveResource(moduleId, ...target)
  const own = { icon: step.uiIcon || noStyle.icon, color: stepColor(step.uiColor) }
  const usual = Object.hasOwn(WORKFLOW_STEP_STYLES, type) ? stepStyleOf(type) : noStyle
  const name = filledText(resource?.name, step.targetName, step.displayName, step.resourceName, type)
  const missing = isFolderToSort(type) || (!isSpecial && !resource && catalog.knows(moduleId) && !bringsItsTarget(step))
  return {
    name: shownName(type, name),
    icon: own.icon === noStyle.icon ? usual.icon : own.icon,
    color: own.color === noStyle.color ? usual.color : own.color,
    missing,
    needsReload: !missing && (step.requireReload || resource?.requiresReload === true),
  }
}

/** Waits, the wind and the folder for the cameras of live presets have a Chinese name of ours. */
export function shownName(type: string, name: string): string {
  return ['wait', 'manual', 'physicsWind', 'cameraFolder'].includes(type) ? inUserLanguage(name) : name
}

/** The resource decides how long its step takes. */
export function stepHasFixedDuration({ type, fixedDuration, meta }: WorkflowStep): boolean {
  const strategy = isRecord(meta.strategy) ? meta.strategy : {}
  return hasFixedLength(type) || Boolean(fixedDuration || strategy.fixedDuration)
}
