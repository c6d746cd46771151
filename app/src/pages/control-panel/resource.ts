import type { UnknownRecord } from '../../../../shared/records.ts'

export type ResourceKind = 'item' | 'folder' | 'special'

/**
 * One thing that the control panel offers (an expression, a folder, a camera, …) in the shape that all features speak.
 * What a tab adds to its own resources stays in place.
 */
export interface CPResource extends UnknownRecord {
  readonly moduleId: string
  readonly moduleLabel: string
  readonly workflowModuleId: string
  readonly workflowModuleLabel: string
  readonly workflowSource: string
  readonly id: string
  readonly type: string
  readonly name: string
  readonly resourceKind: ResourceKind
  readonly raw: UnknownRecord
  readonly protection: UnknownRecord
  readonly payload: UnknownRecord
  readonly sharePolicy: UnknownRecord
  readonly exportPolicy: UnknownRecord
  readonly assetRegistry: UnknownRecord
  readonly requireReload: boolean
  readonly reloadReason: string
  readonly meta: UnknownRecord
  /** False for an item that cannot fire on its own. */
  readonly canTrigger?: boolean
  /** True for a folder whose members can be run together. */
  readonly canFolderRun?: boolean
  readonly triggerEnabled?: boolean
  readonly folderId?: string
  readonly hotkeyId?: string
  readonly source?: string
  readonly sceneKey?: string
  readonly params?: UnknownRecord
  readonly optionalCapability?: string
}

/** What a tab writes itself; `normalize` of the protocol completes it. */
export type TabResource = Partial<CPResource> & { readonly id: string; readonly type: string; readonly name: string }

/** The operation of a tab that runs a resource. */
export type ExecutionAction =
  | 'triggerHotkey'
  | 'runFolder'
  | 'runItemFolder'
  | 'loadItem'
  | 'applyItemScene'
  | 'restoreCamera'
  | 'switchBackground'
  | 'applyPhysicsWind'
  | 'triggerColorOverlay'
  | 'activatePreset'
  | 'switchModel'
  | 'applyModelStyle'

/** How a workflow runs one resource. Made anew for each question, so it always tells the tab's present state. */
export interface WorkflowExecutionStrategy {
  readonly action: ExecutionAction
  /** What sort of work it is, for people. */
  readonly kind?: string
  readonly targetId?: string
  /** The model's configuration must be written and loaded again first. */
  readonly requiresReload?: boolean
  /** Milliseconds before and after the action, where a reload is needed or `alwaysDelay` is set. */
  readonly preflightDelay?: number
  readonly postExecuteDelay?: number
  readonly alwaysDelay?: boolean
  readonly executionPolicy?: string
  /** The resource itself decides how long the step takes. */
  readonly fixedDuration?: boolean
  /** Of several steps of one group at the same moment only the last runs. */
  readonly exclusiveGroup?: string
  /** VTube Studio may stop answering for seconds: runs alone, and its failure ends the run. */
  readonly apiBarrier?: boolean
  readonly deferToPhaseEnd?: boolean
}
