import { trimmedText } from '../../../../../shared/records.ts'
import { cardKinds, moduleDefinitions, type ResourceModuleId } from '../tab-definitions.ts'

export interface WorkflowModule {
  /** Also the id of the tab that has the module's resources. */
  readonly id: ResourceModuleId
  readonly icon: string
  /** The name that is stored in steps. */
  readonly label: string
  readonly color: string
}

const { expressions, items, cameras, backgrounds, postfx, ...others } = moduleDefinitions

export const WORKFLOW_MODULES: readonly WorkflowModule[] = [
  ...[expressions, items, cameras, backgrounds, postfx],
  ...Object.values(others),
].map(({ tabId: id, icon: [, icon], moduleLabel: label, color }) => ({ id, icon, label, color }))

/** The module of waits and pauses, which belong to no tab. */
export const arrangement = {
  id: 'workflow',
  label: '编排',
  labelKey: 'workflow.arrange',
  icon: ['timer', '🔗'],
  color: '#6b7280',
} as const

export function moduleLabelOf(moduleId: string): string {
  return WORKFLOW_MODULES.find(({ id }) => id === moduleId)?.label ?? moduleId
}

export interface StepStyle {
  readonly icon: string
  readonly color: string
}

const wait: StepStyle = { icon: '⏱️', color: '#64748b' }

const cardStyles = Object.values(moduleDefinitions).map(({ itemType, icon: [, icon], color }) => {
  return [itemType, { icon, color }] as const
})
const folderStyles = Object.values(cardKinds).map(({ folderType, icon: [, icon], folderColor: color }) => {
  return [folderType, { icon: `${icon}📁`, color }] as const
})

export const WORKFLOW_STEP_STYLES: Readonly<Record<string, StepStyle>> = {
  ...Object.fromEntries([...cardStyles, ...folderStyles]),
  physicsWind: { icon: '🌬️', color: '#0ea5e9' },
  co_light: { icon: '💡', color: '#f59e0b' },
  wait,
  manual: { icon: '⏸️', color: '#94a3b8' },
}

/** True for folders that only sort cards, so that a step can't run them. */
export function isSortingFolder(type: string): boolean {
  return Object.values(cardKinds).some(({ folderType, runsFolders }) => folderType === type && !runsFolders)
}

/** Icon and colour that are stored in steps without their own. */
export const defaultStyle: StepStyle = { icon: '[]', color: '#64748b' }

/** Returns the icon and colour of a type of step. Types without their own, such as item scenes, get those of a wait. */
export function stepStyleOf(type: string): StepStyle {
  return (Object.hasOwn(WORKFLOW_STEP_STYLES, type) && WORKFLOW_STEP_STYLES[type]) || wait
}

/**
 * Returns the value if it is a CSS colour, else grey. Colours of imported steps go into style attributes, so they must
 * not contain other CSS.
 */
export function stepColor(value: unknown): string {
  const color = trimmedText(value)
  return cssColor.test(color) ? color : defaultStyle.color
}

const cssColor = /^(#[\da-f]{3,8}|[a-z]+|(rgb|hsl|hwb|lab|lch|oklab|oklch|color)a?\([\w\s.,%/+-]*\))$/i
