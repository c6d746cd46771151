import { html, nothing, type TemplateResult } from 'lit-html'
import { Modal } from '../../components/modal.ts'
import { i18n } from '../../services/i18n.ts'
import { permissionAsked, progressText } from '../../utils/progress-texts.ts'

/** The work that the progress box shows, and the model it is about. */
export interface Task {
  /** A function, so that the title follows the user's language. */
  title(): string
  readonly name?: string
  readonly image?: string
}

export const launchTask: Task = { title: () => i18n.t('progress.title') }

/** `waiting`: the duration is unknown. */
export type Percent = number | 'waiting'

interface RunningWork {
  readonly task: Task
  readonly text: string
  readonly percent: Percent
  /** Size and speed of a download. */
  readonly stats: string
  /** Key of the text, if the backend has sent one. */
  readonly key?: string
}

/** Shows the progress of a launch, reset or repair above every page. The user can close it while the work continues. */
export class ProgressBox {
  #work: RunningWork = { task: launchTask, text: '', percent: 0, stats: '' }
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

  /** True while VTube Studio asks the user to allow the plugin. */
  get isAsking(): boolean {
    return this.#isWorking && this.#work.key === permissionAsked
  }

  show(text: string, percent: Percent, task = launchTask): void {
    this.#isWorking = true
    this.#work = { task, text, percent, stats: '' }
    void this.#modal.open()
  }

  update(text: string, percent = this.#work.percent, stats = '', key?: string): void {
    const { percent: before } = this.#work
    const isCounting = percent !== 'waiting' && before !== 'waiting'
    // Each step counts from its own start, but the bar never goes back
    this.#work = { ...this.#work, text, percent: isCounting ? Math.max(before, percent) : percent, stats, key }
    this.#modal.redraw()
  }

  hide(): void {
    this.#isWorking = false
    this.#modal.close()
    this.#work = { ...this.#work, percent: 0, stats: '' }
    this.#modal.redraw()
  }

  /** Opens the box again after the user has closed it. False when no work is running. */
  reopen(): boolean {
    if (this.#isWorking) void this.#modal.open()
    return this.#isWorking
  }

  #content(modal: Modal<never>): TemplateResult {
    const { task } = this.#work
    const isAsking = this.isAsking
    return html`
      <div class="dialog" tabindex="-1">
        <div class="dialog-head">
          ${task.image ? html`<img src=${task.image} alt="" />` : nothing}
          <div>
            <h2 class="dialog-title">${isAsking ? i18n.t('launch.allow') : task.title()}</h2>
            ${task.name ? html`<p class="dialog-message">${task.name}</p>` : nothing}
          </div>
        </div>
        ${isAsking ? permissionRequest() : nothing}
        <div ?hidden=${isAsking}>${this.#progress()}</div>
        <div class="dialog-buttons">
          <button class="btn" type="button" @click=${() => modal.close()}>${i18n.t('launch.goOnInBackground')}</button>
        </div>
      </div>
    `
  }

  #progress(): TemplateResult {
    const { text, percent, stats, key } = this.#work
    const isCounting = percent !== 'waiting'
    return html`
      <div data-state=${isCounting ? 'running' : 'waiting'}>
        <div class="progress-line">
          <span id="progress-text" role="status">${withoutZeroSeconds(progressText({ key, message: text }))}</span>
          ${isCounting ? html`<span>${Math.round(percent)}%</span>` : nothing}
        </div>
        <div class="progress">
          <div class="progress-fill" id="progress-fill" style=${isCounting ? `width: ${percent}%` : ''}></div>
        </div>
        ${stats ? html`<div class="progress-line"><span class="field-hint">${stats}</span></div>` : nothing}
      </div>
    `
  }
}

/** Removes "(0s)" from the end of a text, where some steps show their seconds. */
function withoutZeroSeconds(text: string): string {
  return text.replace(/\s*[(（]0(s|秒)[)）]$/, '')
}

/** Asks the user to click "Allow" in VTube Studio. */
function permissionRequest(): TemplateResult {
  return html`
    <div class="permission" role="status">
      <img src="assets/allow.svg" alt="" />
      <p class="dialog-message">${i18n.t('launch.allowOnce')}</p>
      <p class="dialog-message"><strong>${i18n.t('launch.allowUnseen')}</strong> ${i18n.t('launch.allowWhere')}</p>
    </div>
  `
}
