export type WorkflowIdPrefix = 'wf' | 'step' | 'audio' | 'wf_folder'

export function wfNow(): number {
  return Date.now()
}

/** Returns a new id. Ids are numbered, because thousands of steps can be copied within one millisecond. */
export function wfId(prefix: WorkflowIdPrefix): string {
  number = (number + 1) % numbers
  return `${prefix}_${wfNow().toString(36)}${number.toString(36).padStart(4, '0')}`
}

const numbers = 36 ** 4
let number = Math.floor(Math.random() * numbers)
