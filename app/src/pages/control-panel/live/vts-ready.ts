import { delay } from '../../../../../shared/async/time-limit.ts'
import { apiService } from '../../../services/api-service.ts'

const pollMs = 800

/** Waits until VTube Studio has loaded a model and answers with its hotkeys, which takes a while after loading. */
export async function waitForVtsModelReady(timeoutMs = 20_000): Promise<boolean> {
  const deadline = performance.now() + timeoutMs
  while (performance.now() <= deadline) {
    const current = await apiService.cpGetCurrentModel()
    if (current.success && current.model?.modelLoaded && (await apiService.cpGetHotkeys()).success) return true
    await delay(pollMs)
  }
  return false
}
