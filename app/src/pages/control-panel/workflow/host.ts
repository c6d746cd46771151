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

/** What music and reloads need of the workflow tab. */
export interface PlaybackHost {
  readonly cp: Panel
  readonly catalog: WorkflowCatalog
  readonly store: WorkflowScriptStore
  /** The audio elements of the clips. No redraw reaches them. */
  readonly _sounds: ClipSounds
  readonly _modelReload: Pick<WorkflowModelReload, 'run' | 'inProgress' | 'forgetMetNeeds'>

  /** From its first gate to its end; null while the tab has not the stage. */
  readonly _run: Show | null
  /** Its gates are behind it. */
  readonly _workflowRunning: boolean
  readonly _runningStepIds: ReadonlySet<string>

  /** The one that the user works on; another one may play meanwhile. */
  _currentScript(): WorkflowScript | null
  /** Draws the whole tab, and keeps its scroll positions where `preserve` is true. */
  _renderWithScroll(preserve?: boolean): void
  /** The show or its steps have another state: marks the clips and the run button. */
  _syncStepState(): void
  _scrollStepIntoView(stepId: string): void

  /** Starts the current script, and settles with the end of its run. */
  _runScript(): Promise<boolean | undefined>
}

/** What editing needs beside it. Calculations over a script are imported from their modules, not asked of the host. */
export interface WorkflowHost extends PlaybackHost {
  t(key: string, fallback?: string, params?: TextParameters): string

  /** The current workflow, or a new one where there is none. */
  _ensureActiveScript(): WorkflowScript

  _activeModule: string
  _viewMode: WorkflowViewMode
  _uiState: WorkflowLayout
  _saveUiState(): void
  /** Pixels per millisecond, within its bounds. */
  _timelineScale(): number

  /** Clip keys: `step:` or `audio:` and the id, in the order of their choice. */
  _selectedStepIds: Set<string>
  /** The first chosen step. */
  readonly _selectedStepId: string | null
  /** The step that the editor shows. */
  _editedStepId: string | null
  _clipboardStep: readonly Clip[]

  /** While a card of another tab is dragged. */
  _dragWorkflowResource: CPResource | null

  _resolveStepDisplay(step: WorkflowStep): StepDisplay
  _stepHasFixedDuration(step: WorkflowStep): boolean
  /** True when a step was added. */
  _addResourceToScript(resource: CPResource, place?: ClipPlace): boolean
  /** False when there is no such step. */
  _openEditor(stepId: string | null): boolean
  /** Nothing is chosen any more. */
  _closeEditor(): void
  /** Stays until its time is over, or another one comes. */
  _showWorkflowNotice(message: string, type?: NoticeType, ttlMs?: number): void
}

/** What changing clips needs of it. */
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

export interface ClipPlace {
  readonly laneId: string
  readonly startMs: number
}

/** How the user arranged the tab, as it is stored. */
export interface WorkflowLayout {
  sidebarCollapsed: boolean
  /** Pixels. */
  sidebarWidth: number
  /** The share of the height that the materials have. */
  splitRatio: number
  /** Pixels per millisecond. */
  timelineScale: number
}

export interface StepDisplay {
  readonly name: string
  readonly icon: string
  readonly color: string
  /** Its target is gone. */
  readonly missing: boolean
  /** The model must take over its target first. */
  readonly needsReload: boolean
}
