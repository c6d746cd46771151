export type WorkflowIdPrefix = 'wf' | 'step' | 'audio' | 'wf_folder'

export function wfNow(): number {
  return Date.now()
}

export function wfId(prefix: WorkflowIdPrefix): string {
  return `${prefix}_${wfNow().toString(36)}${Math.random().toString(36).slice(2, 6)}`
}
