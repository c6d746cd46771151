import { delay } from '../../../../../shared/async/time-limit.ts'
import { apiService } from '../../../services/api-service.ts'

const lookAgainMs = 800

/** True as soon as VTube Studio shows a model and tells its keys. It is silent for a while after it has loaded one. */
export async function waitForVtsModelReady(timeoutMs = 20_000): Promise<boolean> {
  const deadline = performance.now() + timeoutMs
  while (performance.now() <= deadline) {
    const current = await apiService.cpGetCurrentModel()
    if (current.success && current.model?.modelLoaded && (await apiService.cpGetHotkeys()).success) return true
    await delay(lookAgainMs)
  }
  return false
}
