import { apiService } from '../../services/api-service.ts'
import { nameToReset } from './launch-decisions.ts'
import type { ModelsPage } from './models-page.ts'

/** Handles the clicks on all cards with one listener on their list. */
export function bindCardButtons(
  page: Pick<ModelsPage, 'models' | 'elements' | 'launchModel' | 'resetModelCache'>,
): void {
  const { modelList } = page.elements
  keepBackendReady(modelList)
  modelList.onclick = event => {
    const button = (event.target as Element).closest<HTMLElement>('.btn-launch, .btn-reset')
    if (button?.dataset.path !== undefined) void page.launchModel(button.dataset.path)
    if (button?.dataset.model !== undefined) {
      const path = button.closest<HTMLElement>('.model-card')?.dataset.path ?? ''
      void page.resetModelCache(nameToReset(page.models, path, button.dataset.model))
    }
  }
}

/**
 * Starts the backend process when the user points at a card or focuses it. The process ends after a minute without
 * work, and starting it again is the slowest part of a launch.
 */
function keepBackendReady(list: HTMLElement): void {
  let askedAt = Number.NEGATIVE_INFINITY
  const startBackend = () => {
    if (performance.now() - askedAt < 30_000) return
    askedAt = performance.now()
    void apiService.checkVtsRunning()
  }
  for (const eventType of ['pointermove', 'focusin']) list.addEventListener(eventType, startBackend)
}
