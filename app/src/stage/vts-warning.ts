import { apiService } from '../services/api-service.ts'
import type { TakeBack } from '../utils/message-corner.ts'
import { openToast } from '../utils/toast.ts'

/** Null until the first of them. */
let told: Set<TakeBack> | null = null

/** Tells what VTube Studio lacks, such as a model. Goes when VTube Studio comes, or loads one: then it is no longer true. */
export function warnOfVts(message: string): void {
  if (!told) apiService.onVtsChange(({ isConnected }) => isConnected && takeAllBack())
  told ??= new Set()
  told.add(openToast(message, 'warning'))
}

function takeAllBack(): void {
  for (const takeBack of told ?? []) takeBack()
  told?.clear()
}
