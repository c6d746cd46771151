import { html, render } from 'lit-html'
import { i18n } from '../../services/i18n.ts'
import { translateProgressMessage } from '../../utils/progress-texts.ts'

/** Lies above every page and tells how far the work on a model has come. The work goes on when the user leaves it. */
export class ProgressBox {
  readonly modal: HTMLElement
  readonly fill: HTMLElement
  readonly text: HTMLElement
  readonly #title: HTMLElement
  readonly #dialog: HTMLElement
  #isWorking = false
  /** The part of the bar that the backend's own percentages fill. */
  #step = wholeBar

  constructor() {
    const frame = document.createElement('div')
    render(this.#template(), frame)
    const find = (id: string) => frame.querySelector(`#${id}`) as HTMLElement
    this.modal = find('modal-progress')
    this.fill = find('progress-fill')
    this.text = find('progress-text')
    this.#title = find('progress-title')
    this.#dialog = this.modal.firstElementChild as HTMLElement
    document.body.append(this.modal)
  }

  show(text: string, percent: number, title = i18n.t('progress.title')): void {
    this.#isWorking = true
    this.#title.textContent = title
    this.update(text, percent)
    this.#open()
  }

  update(text: string, percent?: number, upTo?: number): void {
    this.#step = percent === undefined || upTo === undefined ? wholeBar : { from: percent, to: upTo }
    this.#set(text, percent)
  }

  /** A progress line of the backend. */
  report(text: string, percent?: number): void {
    const { from, to } = this.#step
    this.#set(text, percent === undefined ? undefined : from + ((to - from) * percent) / 100)
  }

  hide(): void {
    this.#isWorking = false
    this.#close()
    this.#step = wholeBar
    this.fill.style.width = '0%'
  }

  /** False when there is nothing to show. */
  reopen(): boolean {
    if (this.#isWorking) this.#open()
    return this.#isWorking
  }

  #set(text: string, percent?: number): void {
    this.text.textContent = translateProgressMessage(text)
    if (percent !== undefined) this.fill.style.width = `${percent}%`
  }

  #open(): void {
    if (this.modal.classList.contains('active')) return
    this.modal.inert = false
    this.modal.classList.add('active')
    this.#dialog.focus({ preventScroll: true })
  }

  /** While it fades it must not catch a click on the page. */
  #close(): void {
    this.modal.inert = true
    this.modal.classList.remove('active')
  }

  #template() {
    const leaveByKey = (event: KeyboardEvent) => {
      if (event.key === 'Escape') this.#close()
    }
    return html`
      <div class="modal" id="modal-progress" @keydown=${leaveByKey}>
        <div class="dialog" role="dialog" aria-modal="true" aria-labelledby="progress-title" tabindex="-1">
          <h2 class="dialog-title" id="progress-title"></h2>
          <div class="progress"><div class="progress-fill" id="progress-fill"></div></div>
          <p class="dialog-message" id="progress-text" role="status"></p>
          <div class="dialog-buttons">
            <button class="btn" type="button" data-i18n="launch.goOnInBackground" @click=${() => this.#close()}></button>
          </div>
        </div>
      </div>
    `
  }
}

const wholeBar = { from: 0, to: 100 }
