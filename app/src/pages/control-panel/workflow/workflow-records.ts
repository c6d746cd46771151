import type { UnknownRecord } from '../../../../../shared/records.ts'

/** A workflow: steps and music on the lanes of a timeline. */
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
  /** The first clip of `audios`, for earlier versions, which had only one. */
  audio: WorkflowAudioClip | null
  manifest: UnknownRecord
  meta: WorkflowMeta
}

export interface WorkflowMeta extends UnknownRecord {
  loopPlayback?: boolean
  /** A `ShortcutRecord`. Null after the user has cleared it. */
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
  /** In seconds, like `delay`. */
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

/** A step that can be played although it isn't stored. `normalizedStep` fills in the missing members. */
export interface PlayableStep extends Partial<WorkflowStep> {
  readonly id: string
  readonly type: string
  readonly moduleId: string
  /** Not played: it ends before the playhead, or its effect is still there. Its expressions count all the same. */
  readonly isPast?: boolean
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
  /** Position in the file at which the clip ends. 0 means the end of the file. */
  trimEndMs: number
  startMs: number
  waveform: WaveformPoint[]
  missing: boolean
  /** True for a `blob:` address, which stops working when the page is closed. */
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
  /** In the order in which they were added. */
  scripts: WorkflowScript[]
  /** May be the id of a deleted workflow. */
  activeScriptId: string | null
  /** Keys of the entries at the root of the list: `script:` or `folder:` and an id. */
  order: string[]
  folders: WorkflowFolder[]
}
