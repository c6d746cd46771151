import { html, render } from 'lit-html'
import { i18n } from '../../services/i18n.ts'
import { translateProgressMessage } from '../../utils/progress-texts.ts'
import type { ModelsPage } from './models-page.ts'

type WithElements = Pick<ModelsPage, 'elements'>

/**
 * Makes the box that lies above every page and tells how far the work on a model has come. It is `active` while it
 * shows, and `is-left` while the work goes on without it.
 */
export function createProgressBox() {
  const frame = document.createElement('div')
  render(progressBox, frame)
  const find = (id: string) => frame.querySelector(`#${id}`) as HTMLElement
  const modalProgress = find('modal-progress')
  const elements = { modalProgress, progressFill: find('progress-fill'), progressText: find('progress-text') }
  document.body.append(modalProgress)
  return elements
}

/** `titleKey` names the text that says what is being done. */
export function modelsShowProgress(
  page: WithElements,
  text: string,
  percent: number,
  titleKey = 'progress.title',
): void {
  const { modalProgress } = page.elements
  const title = modalProgress.querySelector('.dialog-title') as HTMLElement
  title.dataset.i18n = titleKey
  title.textContent = i18n.t(titleKey)
  modelsUpdateProgress(page, text, percent)
  open(modalProgress)
}

export function modelsUpdateProgress({ elements }: WithElements, text: string, percent?: number): void {
  elements.progressText.textContent = translateProgressMessage(text)
  if (percent !== undefined) elements.progressFill.style.width = `${percent}%`
}

export function modelsHideProgress({ elements }: WithElements): void {
  close(elements.modalProgress)
  elements.modalProgress.classList.remove('is-left')
  elements.progressFill.style.width = '0%'
}

/** Brings back the box that the user has left. False when there is no progress to show. */
export function reopenProgress({ elements: { modalProgress } }: WithElements): boolean {
  if (modalProgress.classList.contains('is-left')) open(modalProgress)
  return modalProgress.classList.contains('active')
}

/** One listener for all cards, also for those that are drawn later. */
export function modelsBindModelListEvents(
  page: Pick<ModelsPage, 'elements' | 'launchModel' | 'resetModelCache'>,
): void {
  page.elements.modelList.onclick = event => {
    const button = (event.target as Element).closest<HTMLElement>('.btn-launch, .btn-reset')
    if (button?.dataset.path !== undefined) void page.launchModel(button.dataset.path)
    if (button?.dataset.model !== undefined) void page.resetModelCache(button.dataset.model)
  }
}

/** Where the keyboard was when the box came. */
let focusedBefore: Element | null = null

function open(modal: HTMLElement): void {
  if (modal.classList.contains('active')) return
  focusedBefore = document.activeElement
  modal.inert = false
  modal.classList.remove('is-left')
  modal.classList.add('active')
  modal.querySelector<HTMLElement>('.dialog')?.focus({ preventScroll: true })
}

/** While it fades it must not catch a click on the page. */
function close(modal: HTMLElement): void {
  const hasFocus = modal.contains(document.activeElement)
  modal.inert = true
  modal.classList.remove('active')
  if (hasFocus && focusedBefore instanceof HTMLElement) focusedBefore.focus({ preventScroll: true })
}

function leave({ currentTarget }: Event): void {
  const modal = (currentTarget as Element).closest('.modal') as HTMLElement
  close(modal)
  modal.classList.add('is-left')
}

const progressBox = html`
  <div class="modal" id="modal-progress" @keydown=${(event: KeyboardEvent) => event.key === 'Escape' && leave(event)}>
    <div class="dialog" role="dialog" aria-modal="true" aria-labelledby="progress-title" tabindex="-1">
      <h2 class="dialog-title" id="progress-title"></h2>
      <div class="progress"><div class="progress-fill" id="progress-fill"></div></div>
      <p class="dialog-message" id="progress-text" role="status"></p>
      <div class="dialog-buttons">
        <button class="btn" type="button" data-i18n="launch.goOnInBackground" @click=${leave}></button>
      </div>
    </div>
  </div>
`

export const modelsUI = { modelsShowProgress, modelsUpdateProgress, modelsHideProgress, modelsBindModelListEvents }
Object.assign(globalThis, { modelsUI })
