/** What the main process tells the page unasked. */
export interface LauncherEvents {
  /** One progress line of a backend command, as it arrives. */
  readonly progress: ProgressMessage
  /** One piece of a backend command's log text. */
  readonly 'backend-log': string
  readonly 'update-progress': PercentMessage
  readonly 'v1-download-progress': PercentMessage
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
