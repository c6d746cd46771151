import type { ProgressMessage } from '../../bridge/events.ts'

/** True when a progress event belongs to this download. Events without an id belong to the only one that runs. */
export function isProgressOf(event: ProgressMessage, scope: string, id: string | number): boolean {
  if (event.downloaded === undefined) return false
  return [undefined, '', scope].includes(event.scope) && [undefined, '', String(id)].includes(event.packageId)
}
