import type { CommandName } from '../../backend/commands/index.ts'
import type { WebViewNews } from './web-views.ts'

/** What the main process tells the page unasked. */
export interface LauncherEvents {
  /** One progress line of a backend command, as it arrives. */
  readonly progress: ProgressMessage
  /** One piece of a backend command's log text. */
  readonly 'backend-log': string
  readonly 'update-progress': PercentMessage
  readonly 'v1-download-progress': PercentMessage
  /** What live control and Stop wait for at this moment; null when they wait for nothing. */
  readonly 'exclusive-command': ExclusiveCommand | null
  readonly 'web-view': WebViewNews
  readonly 'vts-change': VtsChange
}

/** VTube Studio has come or gone, or has loaded or unloaded a model. Whoever needs to know more asks. */
export interface VtsChange {
  readonly isConnected: boolean
}

/** A backend command that has VTube Studio to itself. `endExclusiveCommand` ends it. */
export interface ExclusiveCommand {
  readonly id: number
  readonly name: CommandName
  /** Milliseconds since 1970. */
  readonly startedAt: number
}

export interface ProgressMessage {
  readonly type: 'progress'
  readonly message?: string
  readonly percent?: number
  readonly scope?: string
  readonly downloaded?: number
  readonly total?: number
  readonly speed?: number
  readonly title?: string
  readonly packageId?: string
}

export interface PercentMessage {
  readonly percent: number
  readonly message: string
}
