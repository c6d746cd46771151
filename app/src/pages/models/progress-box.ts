import { html, nothing, type TemplateResult } from 'lit-html'
import { permissionQuestion } from '../../../../shared/permission-question.ts'
import { inBoth } from '../../../../shared/text.ts'
import { Modal } from '../../components/modal.ts'
import { i18n } from '../../services/i18n.ts'
import { translateProgressMessage } from '../../utils/progress-texts.ts'

/** What is being done, and whom it is about. */
export interface Task {
  /** In the language that the user has at this moment. */
  title(): string
  readonly name?: string
  readonly picture?: string
}

export const launchTask: Task = { title: () => i18n.t('progress.title') }

/** `waiting`: nobody knows how long it takes. */
export type Percent = number | 'waiting'

interface Work {
  readonly task: Task
  readonly text: string
  readonly percent: Percent
  /** How much of a download has come, and how fast. */
  readonly figures: string
}

/** Lies above every page and tells how far the work on a model has come. The user may leave it; the work goes on. */
export class ProgressBox {
  #work: Work = { task: launchTask, text: '', percent: 0, figures: '' }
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

  /** VTube Studio waits for its user to let the launcher in. */
  get isAsking(): boolean {
    return this.#isWorking && this.#work.text === inBoth(permissionQuestion)
  }

  show(text: string, percent: Percent, task = launchTask): void {
    this.#isWorking = true
    this.#work = { task, text, percent, figures: '' }
    void this.#modal.open()
  }

  update(text: string, percent = this.#work.percent, figures = ''): void {
    const { percent: before } = this.#work
    const isCounting = percent !== 'waiting' && before !== 'waiting'
    // The steps count each for itself. What the user has seen done stays done
    this.#work = { ...this.#work, text, percent: isCounting ? Math.max(before, percent) : percent, figures }
    this.#modal.redraw()
  }

  hide(): void {
    this.#isWorking = false
    this.#modal.close()
    this.#work = { ...this.#work, percent: 0, figures: '' }
    this.#modal.redraw()
  }

  /** Brings back the box that the user has left. False when there is no progress to show. */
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
          ${task.picture ? html`<img src=${task.picture} alt="" />` : nothing}
          <div>
            <h2 class="dialog-title">${isAsking ? i18n.t('launch.allow') : task.title()}</h2>
            ${task.name ? html`<p class="dialog-message">${task.name}</p>` : nothing}
          </div>
        </div>
        ${isAsking ? permission() : nothing}
        <div ?hidden=${isAsking}>${this.#progress()}</div>
        <div class="dialog-buttons">
          <button class="btn" type="button" @click=${() => modal.close()}>${i18n.t('launch.goOnInBackground')}</button>
        </div>
      </div>
    `
  }

  #progress(): TemplateResult {
    const { text, percent, figures } = this.#work
    const isCounting = percent !== 'waiting'
    return html`
      <div data-state=${isCounting ? 'running' : 'waiting'}>
        <div class="progress-line">
          <span id="progress-text" role="status">${withoutNoTime(translateProgressMessage(text))}</span>
          ${isCounting ? html`<span>${Math.round(percent)}%</span>` : nothing}
        </div>
        <div class="progress">
          <div class="progress-fill" id="progress-fill" style=${isCounting ? `width: ${percent}%` : ''}></div>
        </div>
        ${figures ? html`<div class="progress-line"><span class="field-hint">${figures}</span></div>` : nothing}
      </div>
    `
  }
}

/** Some texts tell how long a step has taken so far. */
function withoutNoTime(text: string): string {
  return text.replace(/\s*[(（]0(s|秒)[)）]$/, '')
}

/** The one step that happens in another window. */
function permission(): TemplateResult {
  return html`
    <div class="permission" role="status">
      <img src="assets/allow.svg" alt="" />
      <p class="dialog-message">${i18n.t('launch.allowOnce')}</p>
      <p class="dialog-message"><strong>${i18n.t('launch.allowUnseen')}</strong> ${i18n.t('launch.allowWhere')}</p>
    </div>
  `
}
