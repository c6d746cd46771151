import type { UnknownRecord } from '../../../../shared/records.ts'

export type ResourceKind = 'item' | 'folder' | 'special'

/**
 * A card or folder of the control panel (an expression, a camera, …), in the form that all features use. Members that a
 * tab adds are kept.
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
  /** Read with `needsModelReload`. */
  readonly requireReload: boolean
  readonly reloadReason: string
  readonly meta: UnknownRecord
  /** False for an item that a workflow can't run. */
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

/** The members that a tab sets. `CPResourceProtocol.normalize` adds the others. */
export type TabResource = Partial<CPResource> & { readonly id: string; readonly type: string; readonly name: string }

/** The two names under which stored and published records say that the model must be reloaded. */
export interface ReloadMarks {
  /** In steps, manifests and complete resources. */
  readonly requireReload?: unknown
  /** In the resources and strategies of tabs. */
  readonly requiresReload?: unknown
}

/** True if pending changes must be written, and the model reloaded, before a resource or step can run. */
export function needsModelReload(record: ReloadMarks | null | undefined): boolean {
  return Boolean(record?.requireReload || record?.requiresReload)
}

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

/** How a workflow runs a resource. Created for each request, so it has the tab's current state. */
export interface WorkflowExecutionStrategy {
  readonly action: ExecutionAction
  /** Name of the action, only for display. */
  readonly kind?: string
  readonly targetId?: string
  /** Read with `needsModelReload`. */
  readonly requiresReload?: boolean
  /** Milliseconds to wait before and after the action. Only used if a reload is needed or `alwaysDelay` is set. */
  readonly preflightDelay?: number
  readonly postExecuteDelay?: number
  readonly alwaysDelay?: boolean
  readonly executionPolicy?: string
  /** Whether the resource determines the duration of the step. */
  readonly fixedDuration?: boolean
  /** If several steps of the same group are due at the same time, only the last one runs. */
  readonly exclusiveGroup?: string
  /** True if VTube Studio may not answer for seconds. Such a step runs alone, and its failure ends the run. */
  readonly apiBarrier?: boolean
  readonly deferToPhaseEnd?: boolean
}
