import type { ResourceModuleId } from '../resource.ts'

export interface WorkflowModule {
  /** Also the id of the tab that has the module's resources. */
  readonly id: ResourceModuleId
  readonly icon: string
  /** As steps store it. */
  readonly label: string
  readonly color: string
}

export const WORKFLOW_MODULES: readonly WorkflowModule[] = [
  { id: 'expressions', icon: '🎭', label: '表情', color: '#7c5cff' },
  { id: 'items', icon: '🧩', label: '挂件', color: '#42b883' },
  { id: 'cameras', icon: '📷', label: '镜头', color: '#f59e0b' },
  { id: 'backgrounds', icon: '🖼️', label: '背景', color: '#06b6d4' },
  { id: 'postfx', icon: '✨', label: '后处理', color: '#ec4899' },
  { id: 'models', icon: '📦', label: '模型', color: '#a855f7' },
  { id: 'modelStyles', icon: '🎨', label: '发色 / 眼色', color: '#d14f87' },
]

/** Waits and pauses belong to no tab. */
export const arrangement = { id: 'workflow', label: '编排' } as const

export function moduleLabelOf(moduleId: string): string {
  return WORKFLOW_MODULES.find(({ id }) => id === moduleId)?.label ?? moduleId
}

export interface StepStyle {
  readonly icon: string
  readonly color: string
}

export const WORKFLOW_STEP_STYLES = {
  expression: { icon: '🎭', color: '#7c5cff' },
  expressionFolder: { icon: '🎭📁', color: '#5b8cff' },
  item: { icon: '🧩', color: '#42b883' },
  itemFolder: { icon: '🧩📁', color: '#2e9c76' },
  camera: { icon: '📷', color: '#f59e0b' },
  cameraFolder: { icon: '📷📁', color: '#d97706' },
  background: { icon: '🖼️', color: '#06b6d4' },
  physicsWind: { icon: '🌬️', color: '#0ea5e9' },
  backgroundFolder: { icon: '🖼️📁', color: '#0891b2' },
  postfx: { icon: '✨', color: '#ec4899' },
  postfxFolder: { icon: '✨📁', color: '#db2777' },
  co_light: { icon: '💡', color: '#f59e0b' },
  model: { icon: '📦', color: '#a855f7' },
  modelFolder: { icon: '📦📁', color: '#9333ea' },
  modelStyle: { icon: '🎨', color: '#d14f87' },
  wait: { icon: '⏱️', color: '#64748b' },
  manual: { icon: '⏸️', color: '#94a3b8' },
} as const satisfies Readonly<Record<string, StepStyle>>

/** Their tabs show one thing at a time, so there is nothing to run. */
export function isFolderToSort(type: string): boolean {
  return ['backgroundFolder', 'postfxFolder', 'modelFolder'].includes(type)
}

/** What steps are stored with where nobody chose a look for them. */
export const noStyle: StepStyle = { icon: '[]', color: '#64748b' }

/** Types without a style of their own, such as item scenes, look like a wait. */
export function stepStyleOf(type: string): StepStyle {
  return Object.hasOwn(WORKFLOW_STEP_STYLES, type)
    ? WORKFLOW_STEP_STYLES[type as keyof typeof WORKFLOW_STEP_STYLES]
    : WORKFLOW_STEP_STYLES.wait
}

/** Colours of imported steps go into style attributes: what is no CSS colour becomes grey. */
export function stepColor(value: unknown): string {
  const color = String(value ?? '').trim()
  return cssColor.test(color) ? color : noStyle.color
}

const cssColor = /^(#[\da-f]{3,8}|[a-z]+|(rgb|hsl|hwb|lab|lch|oklab|oklch|color)a?\([\w\s.,%/+-]*\))$/i
