import type { ProgressMessage } from '../../bridge/events.ts'

/** Whether an event tells of this download. Most say whose they are; one that does not can only be of the one that runs. */
export function isProgressOf(event: ProgressMessage, scope: string, id: string | number): boolean {
  if (event.downloaded === undefined) return false
  return [undefined, '', scope].includes(event.scope) && [undefined, '', String(id)].includes(event.packageId)
}
