import { apiService } from '../../services/api-service.ts'
import { nameToReset } from './launch-decisions.ts'
import type { ModelsPage } from './models-page.ts'

/** One listener for all cards, also for those that are drawn later. */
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
 * The backend process that answers clicks ends after a minute of rest, and a new one takes longer to start than all else
 * that a launch needs. So whoever reaches for a card has it started.
 */
function keepBackendReady(list: HTMLElement): void {
  let askedAt = Number.NEGATIVE_INFINITY
  const wake = () => {
    if (performance.now() - askedAt < 30_000) return
    askedAt = performance.now()
    void apiService.checkVtsRunning()
  }
  for (const sign of ['pointermove', 'focusin']) list.addEventListener(sign, wake)
}
