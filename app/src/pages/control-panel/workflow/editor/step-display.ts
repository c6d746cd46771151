import type { TemplateResult } from 'lit-html'
import { filledText, isRecord } from '../../../../../../shared/records.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
import { needsModelReload, type TabResource } from '../../resource.ts'
import { moduleDefinitions, type TabDefinition } from '../../tab-definitions.ts'
import type { StepDisplay } from '../host.ts'
import { containsTarget } from '../run/item-scene-steps.ts'
import { hasFixedLength } from '../step-factory.ts'
import {
  arrangement,
  defaultStyle,
  isSortingFolder,
  stepColor,
  stepStyleOf,
  WORKFLOW_STEP_STYLES,
} from '../step-types.ts'
import type { WorkflowStep } from '../workflow-records.ts'
import type { CatalogSnapshot } from './catalog-snapshot.ts'

/** Returns the module's name in the user's language. */
export function workflowModuleLabel(moduleId: string, fallback = ''): string {
  const module = moduleOf(moduleId)
  return module ? i18n.t(module.labelKey) : fallback || moduleId
}

/** Returns what the user calls such cards, such as "Folder" or "Items". */
export function kindLabel({ type, moduleId = '', resourceKind }: TabResource): string {
  if (resourceKind === 'folder') return i18n.t('cp.folder.folder')
  if (type === 'itemScene') return i18n.t('cp.items.itemScenes')
  return type === 'co_light' ? i18n.t('cp.coPanelTitle') : workflowModuleLabel(moduleId, type)
}

/** Returns the icon of the step's module. It covers the emoji, which stays in the markup. */
export function moduleIcon(moduleId: string, emoji: string): TemplateResult {
  return icon(moduleOf(moduleId)?.icon[0] ?? 'package', emoji)
}

function moduleOf(moduleId: string): TabDefinition | undefined {
  if (moduleId === arrangement.id) return arrangement
  return Object.values(moduleDefinitions).find(({ tabId }) => tabId === moduleId)
}

/** Returns the step's current name, its icon and colour, and whether its target is missing or needs a reload. */
export function workflowGetStepDisplay(
  step: WorkflowStep,
  activeModuleId: string,
  catalog: Pick<CatalogSnapshot, 'resolveResource' | 'isListLoaded'>,
): StepDisplay {
  const { type } = step
  const moduleId = step.moduleId || activeModuleId
  const isSpecial = moduleId === arrangement.id || type === 'wait' || type === 'manual'
  const target = [filledText(step.targetId, step.resourceId), filledText(step.targetType, type)] as const
  const resource = isSpecial ? null : catalog.resolveResource(moduleId, ...target)
  const stored = { icon: step.uiIcon || defaultStyle.icon, color: stepColor(step.uiColor) }
  const defaults = Object.hasOwn(WORKFLOW_STEP_STYLES, type) ? stepStyleOf(type) : defaultStyle
  const name = filledText(resource?.name, step.targetName, step.displayName, step.resourceName, type)
  const missing =
    isSortingFolder(type) || (!isSpecial && !resource && catalog.isListLoaded(moduleId) && !containsTarget(step))
  return {
    name: shownName(type, name),
    icon: stored.icon === defaultStyle.icon ? defaults.icon : stored.icon,
    color: stored.color === defaultStyle.color ? defaults.color : stored.color,
    kind: workflowModuleLabel(step.moduleId, filledText(step.moduleLabel, step.moduleId)),
    missing,
    needsReload: !missing && (needsModelReload(step) || needsModelReload(resource)),
  }
}

/** Returns the text keys that say why a step without its target is skipped: in two words, and as a sentence. */
export function skipReasonOf({ type, moduleId }: Pick<WorkflowStep, 'type' | 'moduleId'>): SkipReason {
  if (isSortingFolder(type)) return skipReasons.folder
  return moduleId === 'expressions' || moduleId === 'modelStyles' ? skipReasons.model : skipReasons.resource
}

interface SkipReason {
  readonly name: string
  readonly sentence: string
}

const skipReasons = {
  /** Expressions and model styles belong to one model. Another model may have this one. */
  model: { name: 'workflow.notInThisModel', sentence: 'workflow.notInThisModelSkip' },
  folder: { name: 'workflow.onlySorts', sentence: 'workflow.onlySortsSkip' },
  resource: { name: 'workflow.missingResource', sentence: 'workflow.missingRuntimeSkip' },
} as const satisfies Record<string, SkipReason>

/**
 * Translates the names of what the launcher itself provides: waits, the physics wind, the folder of preset cameras and
 * the end of the color overlay. Other names stay.
 */
export function shownName(type: string, name: string): string {
  if (type === 'co_light' && name === 'OFF') return i18n.t('cp.coOff')
  return ['wait', 'manual', 'physicsWind', 'cameraFolder'].includes(type) ? inUserLanguage(name) : name
}

/** True when the user can't change the step's length, because its resource sets it. */
export function stepHasFixedDuration({ type, fixedDuration, meta }: WorkflowStep): boolean {
  const strategy = isRecord(meta.strategy) ? meta.strategy : {}
  return hasFixedLength(type) || Boolean(fixedDuration || strategy.fixedDuration)
}
