import type { CommandName } from '../../backend/commands/index.ts'
import type { WebViewEvent } from './web-views.ts'

/** Events that the main process sends to the page. */
export interface LauncherEvents {
  /** A progress line of a backend command. */
  readonly progress: ProgressMessage
  /** Part of a backend command's log text. */
  readonly 'backend-log': string
  readonly 'update-progress': PercentMessage
  readonly 'v1-download-progress': PercentMessage
  /** The backend command that live control and Stop have to wait for; null when there is none. */
  readonly 'exclusive-command': ExclusiveCommand | null
  readonly 'web-view': WebViewEvent
  readonly 'vts-change': VtsChange
  /** VTube Studio shows another background. The value is its file name without the extension. */
  readonly 'background-change': string
  /** An item was loaded, removed, pinned or locked in VTube Studio, also by the launcher. Listeners ask for the details. */
  readonly 'items-change': null
}

/** Sent when VTube Studio starts or ends, and when it loads or unloads a model. Listeners ask for the details. */
export interface VtsChange {
  readonly isConnected: boolean
}

/** A backend command that runs while no other request reaches VTube Studio. `endExclusiveCommand` ends it. */
export interface ExclusiveCommand {
  readonly id: number
  readonly name: CommandName
  /** Milliseconds since 1970. */
  readonly startedAt: number
}

export interface ProgressMessage {
  readonly type: 'progress'
  readonly message?: string
  /** Key of the page's text for `message`. Other backend programs send none. */
  readonly key?: string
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
