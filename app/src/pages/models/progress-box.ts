import { html } from 'lit-html'
import { Modal } from '../../components/modal.ts'
import { i18n } from '../../services/i18n.ts'
import { translateProgressMessage } from '../../utils/progress-texts.ts'

/** Lies above every page and tells how far the work on a model has come. The user may leave it; the work goes on. */
export class ProgressBox {
  #work = { titleKey: 'progress.title', text: '', percent: 0 }
  #isWorking = false
  readonly #modal = new Modal<never>({
    layer: 'modal',
    id: 'modal-progress',
    closedBy: 'escape',
    content: modal => this.#content(modal),
  })

  readonly elements = {
    modalProgress: this.#modal.element as HTMLElement,
    progressFill: this.#modal.element.querySelector('#progress-fill') as HTMLElement,
    progressText: this.#modal.element.querySelector('#progress-text') as HTMLElement,
  }

  /** `titleKey` names the text that says what is being done. */
  show(text: string, percent: number, titleKey = 'progress.title'): void {
    this.#isWorking = true
    this.#work = { titleKey, text, percent }
    void this.#modal.open()
  }

  update(text: string, percent = this.#work.percent): void {
    this.#work = { ...this.#work, text, percent }
    this.#modal.redraw()
  }

  hide(): void {
    this.#isWorking = false
    this.#modal.close()
    this.update(this.#work.text, 0)
  }

  /** Brings back the box that the user has left. False when there is no progress to show. */
  reopen(): boolean {
    if (this.#isWorking) void this.#modal.open()
    return this.#isWorking
  }

  #content(modal: Modal<never>) {
    const { titleKey, text, percent } = this.#work
    return html`
      <div class="dialog" tabindex="-1">
        <h2 class="dialog-title">${i18n.t(titleKey)}</h2>
        <div class="progress"><div class="progress-fill" id="progress-fill" style="width: ${percent}%"></div></div>
        <p class="dialog-message" id="progress-text" role="status">${translateProgressMessage(text)}</p>
        <div class="dialog-buttons">
          <button class="btn" type="button" @click=${() => modal.close()}>${i18n.t('launch.goOnInBackground')}</button>
        </div>
      </div>
    `
  }
}
