import type { TextParameters } from '../../../services/i18n.ts'
import type { Show } from '../../../stage/show.ts'
import type { Panel } from '../panel.ts'
import type { CPResource } from '../resource.ts'
import type { ClipSounds } from './audio/clip-sounds.ts'
import type { WorkflowCatalog } from './catalog.ts'
import type { Clip } from './clips/clip.ts'
import type { WorkflowModelReload } from './reload/model-reload.ts'
import type { WorkflowScriptStore } from './script-store.ts'
import type { WorkflowScript, WorkflowStep } from './workflow-records.ts'

/** The members of the workflow tab that music and reloads use. */
export interface PlaybackHost {
  readonly cp: Panel
  readonly catalog: WorkflowCatalog
  readonly store: WorkflowScriptStore
  /** Audio elements of the music clips. They are not in the page, so a redraw can't stop them. */
  readonly _sounds: ClipSounds
  readonly _modelReload: Pick<WorkflowModelReload, 'run' | 'inProgress' | 'clearOutdatedReloadFlags'>

  /** The tab's running workflow, from its first check to its end. Null when none runs, or something else plays. */
  readonly _run: Show | null
  /** True once all checks have passed and the workflow plays. */
  readonly _workflowRunning: boolean
  readonly _runningStepIds: ReadonlySet<string>

  /** Returns the workflow that the user has open. Another one may be playing. */
  _currentScript(): WorkflowScript | null
  /** Draws the whole tab. Scroll positions are kept. */
  _renderWithScroll(preserve?: boolean): void
  /** Redraws clips and buttons with the next frame, after the selection or the state of a run has changed. */
  _syncStepState(): void
  _scrollStepIntoView(stepId: string): void

  /** Plays the current workflow. Settles when it has ended. */
  _runScript(): Promise<boolean | undefined>
}

/**
 * The members of the workflow tab that its modules use. Calculations on a workflow are imported from their modules
 * instead.
 */
export interface WorkflowHost extends PlaybackHost {
  t(key: string, fallback?: string, params?: TextParameters): string

  /** Returns the current workflow, or creates one when there is none. */
  _ensureActiveScript(): WorkflowScript

  _activeModule: string
  _viewMode: WorkflowViewMode
  _uiState: WorkflowLayout
  _saveUiState(): void
  /** Pixels per millisecond, limited to 0.04–0.5. */
  _timelineScale(): number

  /** Keys of the selected clips: `step:` or `audio:` and the id, in the order in which the user selected them. */
  _selectedStepIds: Set<string>
  /** Id of the first selected step. */
  readonly _selectedStepId: string | null
  /** Id of the step that the step editor shows. */
  _editedStepId: string | null
  _clipboardStep: readonly Clip[]

  /** The resource of the card that the user drags in from the materials. Null at other times. */
  _dragWorkflowResource: CPResource | null

  _resolveStepDisplay(step: WorkflowStep): StepDisplay
  /** Returns whether the step turns its expressions on or off, such as "on, off". Empty if it does neither. */
  _expressionChange(step: WorkflowStep): string
  _stepHasFixedDuration(step: WorkflowStep): boolean
  /** Adds a step for the resource at `position`, or else after the last step of its lane. */
  _addResourceToScript(resource: CPResource, position?: ClipPosition): boolean
  /** Opens the step editor. False when the workflow has no such step. */
  _openEditor(stepId: string | null): boolean
  /** Closes the step editor and clears the selection. */
  _closeEditor(): void
  /** Shows a notice above the steps, until its time is over or another notice replaces it. */
  _showWorkflowNotice(message: string, type?: NoticeType, ttlMs?: number): void
}

/** The members of the workflow tab that changes of clips use. */
export type EditingHost = Pick<
  WorkflowHost,
  | 'store'
  | '_currentScript'
  | '_viewMode'
  | '_selectedStepIds'
  | '_clipboardStep'
  | '_renderWithScroll'
  | '_scrollStepIntoView'
  | '_syncStepState'
>

export type NoticeType = 'error' | 'warning' | 'success'

export type WorkflowViewMode = 'timeline' | 'vertical'

export interface ClipPosition {
  readonly laneId: string
  readonly startMs: number
}

/** Sizes and zoom of the tab, as they are stored. */
export interface WorkflowLayout {
  sidebarCollapsed: boolean
  /** In pixels. */
  sidebarWidth: number
  /** Share of the height that the materials take. */
  splitRatio: number
  /** Pixels per millisecond. */
  timelineScale: number
}

export interface StepDisplay {
  readonly name: string
  readonly icon: string
  readonly color: string
  /** Name of the step's module. */
  readonly kind: string
  /** True when the step's target no longer exists. */
  readonly missing: boolean
  /** Why a run skips the step. Null unless the target is missing. */
  readonly skipReason: SkipReason | null
  /** True when the model must be reloaded before the step can run. */
  readonly needsReload: boolean
}

/** Text keys. */
export interface SkipReason {
  /** In two or three words. */
  readonly label: string
  readonly sentence: string
  /** Part of the warning before a run, with the `{names}` of all steps that have this reason. */
  readonly warning: string
}
