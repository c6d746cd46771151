import type { TemplateResult } from 'lit-html'
import { filledText, isRecord } from '../../../../../../shared/records.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
import { needsModelReload, type TabResource } from '../../resource.ts'
import { moduleDefinitions, type TabDefinition } from '../../tab-definitions.ts'
import type { SkipReason, StepDisplay } from '../host.ts'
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

type StepCatalog = Pick<CatalogSnapshot, 'resolveResource' | 'isListLoaded' | 'isModelLoaded' | 'hasName'>

/** Returns the step's current name, its icon and colour, and whether its target is missing or needs a reload. */
export function workflowGetStepDisplay(step: WorkflowStep, activeModuleId: string, catalog: StepCatalog): StepDisplay {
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
    skipReason: missing ? skipReasonOf(type, moduleId, name, catalog) : null,
    needsReload: !missing && (needsModelReload(step) || needsModelReload(resource)),
  }
}

/** Returns why a step without its target is skipped. */
function skipReasonOf(type: string, moduleId: string, name: string, catalog: StepCatalog): SkipReason {
  if (isSortingFolder(type)) return skipReasons.onlySorts
  if (moduleId !== 'expressions' && moduleId !== 'modelStyles') return skipReasons.notFound
  if (!catalog.isModelLoaded) return skipReasons.noModel
  // The loaded model can have a card of the same name: "not in this model" would contradict the card
  return catalog.hasName(moduleId, name) ? skipReasons.ofOtherModel : skipReasons.notInModel
}

const skipReasons = {
  onlySorts: { label: 'workflow.onlySorts', sentence: 'workflow.onlySortsSkip', warning: 'workflow.lostFolders' },
  notFound: {
    label: 'workflow.missingResource',
    sentence: 'workflow.missingRuntimeSkip',
    warning: 'workflow.lostTargets',
  },
  noModel: { label: 'cp.noModelLoaded', sentence: 'cp.noModelLoaded', warning: 'cp.noModelLoaded' },
  notInModel: {
    label: 'workflow.notInThisModel',
    sentence: 'workflow.notInThisModelSkip',
    warning: 'workflow.notInModel',
  },
  ofOtherModel: {
    label: 'workflow.forOtherModel',
    sentence: 'workflow.forOtherModelSkip',
    warning: 'workflow.ofOtherModel',
  },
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
