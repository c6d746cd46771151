import { html, nothing, type TemplateResult } from 'lit-html'
import { isRecord } from '../../../../../../shared/records.ts'
import { Modal } from '../../../../components/modal.ts'
import { i18n } from '../../../../services/i18n.ts'
import { checkField } from '../../../../utils/field-check.ts'
import { sceneRow } from './scene-row-view.ts'
import { editsOf, rowOf, type SceneEditorEdit, type SceneEditorItem, type SceneRow } from './scene-rows.ts'

export type { SceneEditorEdit, SceneEditorItem } from './scene-rows.ts'

export interface SceneEditorOptions {
  /** The usual texts unless somebody brings his own. */
  readonly t?: (key: string, fallback?: string) => string
  readonly title?: string
  readonly sceneName?: string
  readonly fileName?: string
  readonly sourceVtsVersion?: string
  readonly hint?: string
  readonly playbackNote?: string
  readonly items?: readonly SceneEditorItem[]
  /** An answer with `success: false` leaves the dialog open. */
  readonly onSave?: (edits: readonly SceneEditorEdit[]) => unknown
  readonly onRestore?: () => unknown
  readonly restoreLabel?: string
  readonly saveLabel?: string
}

/** Changes where the layers of item scenes stand and how they behave. It stores nothing itself. */
export const ItemSceneEditorDialog = {
  /** True as soon as the dialog is there. False when another one is open. */
  async open(options: SceneEditorOptions): Promise<boolean> {
    if (shown) return false
    shown = new SceneEditor(options)
    void shown.modal.open().then(() => {
      shown = null
    })
    return true
  },
}

let shown: SceneEditor | null = null

class SceneEditor {
  readonly #options: SceneEditorOptions
  #rows: readonly SceneRow[]
  readonly modal: PatientModal

  constructor(options: SceneEditorOptions) {
    this.#options = options
    this.#rows = (options.items ?? []).map(rowOf)
    this.modal = new PatientModal({ layer: 'cp-dialog-overlay', content: () => this.#view() })
  }

  #t = (key: string): string => this.#options.t?.(key) ?? i18n.t(key)

  #save(): void {
    const edits = editsOf(this.#rows)
    if (edits) return void this.#finish(() => this.#options.onSave?.(edits))
    const wrong = this.modal.element.querySelector<HTMLInputElement>('[aria-invalid="true"]')
    if (!wrong) return
    const fault = { text: this.#t('cp.items.sceneEditorNumbersInvalid'), isAnnounced: true }
    checkField(wrong, () => (editsOf(this.#rows) ? null : fault))
    wrong.focus()
  }

  async #finish(work: () => unknown): Promise<void> {
    const { modal } = this
    if (modal.isWaiting) return
    modal.isWaiting = true
    modal.redraw()
    const isDone = await Promise.resolve()
      .then(work)
      .then(
        answer => !isRecord(answer) || answer.success !== false,
        error => {
          console.error('[CP-Items]', error)
          return false
        },
      )
    modal.isWaiting = false
    if (isDone) modal.close()
    else modal.redraw()
  }

  #change(place: number, row: SceneRow): void {
    this.#rows = this.#rows.with(place, row)
    this.modal.redraw()
  }

  #view(): TemplateResult {
    const { title, hint, playbackNote, onRestore, restoreLabel, saveLabel } = this.#options
    const isWaiting = this.modal?.isWaiting ?? false
    return html`
      <div class="cp-dialog cp-dialog-wide cp-dialog-scroll" tabindex="-1">
        <header>
          <div class="cp-dialog-title">${title || this.#t('cp.items.sceneEditorTitle')}</div>
          <div class="cp-dialog-subtitle">${this.#source()}</div>
        </header>
        <div class="cp-dialog-body">
          ${hint ? html`<p>${hint}</p>` : nothing}
          <div class="cp-scene-rows">
            ${this.#rows.map((row, place) => sceneRow(row, place, this.#t, changed => this.#change(place, changed)))}
          </div>
          ${playbackNote ? html`<p class="field-hint">${playbackNote}</p>` : nothing}
        </div>
        <div class="cp-dialog-buttons">
          ${
            onRestore
              ? html`
                <button class="btn btn-ghost cp-dialog-clear" type="button" ?disabled=${isWaiting}
                  @click=${() => this.#finish(onRestore)}>${restoreLabel || this.#t('cp.items.sceneCalibrationRestore')}</button>
              `
              : nothing
          }
          <button class="cp-dialog-btn cancel" type="button" ?disabled=${isWaiting}
            @click=${() => this.modal.close()}>${this.#t('common.cancel')}</button>
          <button class="cp-dialog-btn primary" type="button" ?disabled=${isWaiting}
            @click=${() => this.#save()}>${saveLabel || this.#t('common.save')}</button>
        </div>
      </div>
    `
  }

  #source(): TemplateResult {
    const { sceneName, fileName = '', sourceVtsVersion } = this.#options
    const version = sourceVtsVersion ? ` · VTS ${sourceVtsVersion}` : ''
    return html`<strong>${sceneName || fileName}</strong>  ${fileName}${version}`
  }
}

/** Does not close while the answer to one of its buttons is on its way. */
class PatientModal extends Modal<never> {
  isWaiting = false

  override close(): void {
    if (!this.isWaiting) super.close()
  }
}
