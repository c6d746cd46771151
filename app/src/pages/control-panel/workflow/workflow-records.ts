import type { UnknownRecord } from '../../../../../shared/records.ts'

/** One workflow: timed steps and music on lanes. */
export interface WorkflowScript extends UnknownRecord {
  id: string
  name: string
  steps: WorkflowStep[]
  tracks: WorkflowTrack[]
  playheadMs: number
  createdAt: number
  updatedAt: number
  tags: unknown[]
  notes: string
  audios: WorkflowAudioClip[]
  /** The first clip, for readers of the earlier form with a single one. */
  audio: WorkflowAudioClip | null
  manifest: UnknownRecord
  meta: WorkflowMeta
}

export interface WorkflowMeta extends UnknownRecord {
  loopPlayback?: boolean
  /** A `ShortcutRecord`; null after it was cleared. */
  shortcut?: unknown
  slowLoadNoticeShown?: boolean
}

export interface WorkflowStep extends UnknownRecord {
  id: string
  type: string
  moduleId: string
  moduleLabel: string
  targetType: string
  targetId: string | null
  targetName: string
  displayName: string
  resourceId: string | null
  resourceName: string
  /** Seconds. */
  waitDuration: number
  delay: number
  transition: number
  startMs: number
  durationMs: number
  laneId: string
  triggerMode: 'auto' | 'manual'
  enabled: boolean
  requireReload: boolean
  reloadReason: string
  preDelayMs: number
  postDelayMs: number
  retriggerAtEnd: boolean
  loopTrigger: boolean
  executionPolicy: string
  params: UnknownRecord
  meta: UnknownRecord
  uiColor: string
  uiIcon: string
}

/** What can be played but is not stored, or not yet. `normalizedStep` completes it. */
export interface PlayableStep extends Partial<WorkflowStep> {
  readonly id: string
  readonly type: string
  readonly moduleId: string
}

export interface WorkflowTrack {
  id: string
  label: string
}

export interface WorkflowAudioClip extends UnknownRecord {
  id: string
  name: string
  path: string
  url: string
  size: number
  durationMs: number
  trimStartMs: number
  /** Offset into the file; 0 means its end. */
  trimEndMs: number
  startMs: number
  waveform: WaveformPoint[]
  missing: boolean
  /** The address dies with the page. */
  blobUrl: boolean
  laneId: string
}

export interface WaveformPoint {
  readonly pos: number
  readonly neg: number
  readonly amp: number
}

export interface WorkflowFolder {
  id: string
  name: string
  collapsed: boolean
  scriptIds: string[]
  createdAt: number
  updatedAt: number
}

/** The user's workflows as they are stored. */
export interface WorkflowLibrary extends UnknownRecord {
  /** In the order in which they came. */
  scripts: WorkflowScript[]
  /** May name a workflow that is gone. */
  activeScriptId: string | null
  /** The root of the list: `script:` or `folder:` and an id. */
  order: string[]
  folders: WorkflowFolder[]
}
