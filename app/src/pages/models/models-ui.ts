import { nameToReset } from './launch-decisions.ts'
import type { ModelsPage } from './models-page.ts'
import type { Percent, Task } from './progress-box.ts'

type WithProgress = Pick<ModelsPage, 'progress'>

export function modelsShowProgress({ progress }: WithProgress, text: string, percent: Percent, task?: Task): void {
  progress.show(text, percent, task)
}

export function modelsUpdateProgress(
  { progress }: WithProgress,
  text: string,
  percent?: number,
  figures?: string,
): void {
  progress.update(text, percent, figures)
}

export function modelsHideProgress({ progress }: WithProgress): void {
  progress.hide()
}

/** One listener for all cards, also for those that are drawn later. */
export function modelsBindModelListEvents(
  page: Pick<ModelsPage, 'models' | 'elements' | 'launchModel' | 'resetModelCache'>,
): void {
  page.elements.modelList.onclick = event => {
    const button = (event.target as Element).closest<HTMLElement>('.btn-launch, .btn-reset')
    if (button?.dataset.path !== undefined) void page.launchModel(button.dataset.path)
    if (button?.dataset.model !== undefined) {
      const path = button.closest<HTMLElement>('.model-card')?.dataset.path ?? ''
      void page.resetModelCache(nameToReset(page.models, path, button.dataset.model))
    }
  }
}

export const modelsUI = { modelsShowProgress, modelsUpdateProgress, modelsHideProgress, modelsBindModelListEvents }
Object.assign(globalThis, { modelsUI })
