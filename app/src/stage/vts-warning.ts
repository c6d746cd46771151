import { apiService } from '../services/api-service.ts'
import type { CloseMessage } from '../utils/message-corner.ts'
import { openToast, readingMs } from '../utils/toast.ts'

interface Warning {
  readonly close: CloseMessage
  /** Time by which the user has had time to read the warning, in milliseconds since 1970. */
  readonly readBy: number
}

/** Null until the first warning. */
let shown: Set<Warning> | null = null

/**
 * Warns that VTube Studio lacks something, such as a model. The warning disappears when VTube Studio connects or loads
 * a model, but not before the user has had time to read it.
 */
export function warnOfVts(message: string): void {
  if (!shown) apiService.onVtsChange(({ isConnected }) => isConnected && closeAll())
  shown ??= new Set()
  shown.add({ close: openToast(message, 'warning'), readBy: Date.now() + readingMs(message) })
}

function closeAll(): void {
  for (const { close, readBy } of shown ?? []) setTimeout(close, readBy - Date.now())
  shown?.clear()
}
