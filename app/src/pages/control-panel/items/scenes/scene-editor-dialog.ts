/*
 * Lets the user edit a scene's layers in a modal dialog, of which there is at most one at a time.
 * Each change replaces a row in `#rows` and redraws the dialog, so the rows are the single source
 * for both the view and the edits. Saving turns the rows into edits and passes them to the
 * caller's `onSave`; restoring calls `onRestore`. Both run through `#finish`, which blocks the
 * buttons and closing until the work has settled, then closes the dialog or leaves it open for
 * another try.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { isRecord } from '../../../../../../shared/records.ts'
import { Modal } from '../../../../components/modal.ts'
import { i18n } from '../../../../services/i18n.ts'
import { checkField } from '../../../../utils/field-check.ts'
import { sceneRow } from './scene-row-view.ts'
import { editsOf, rowOf, type SceneEditorEdit, type SceneEditorItem, type SceneRow } from './scene-rows.ts'

export type { SceneEditorEdit, SceneEditorItem } from './scene-rows.ts'

export interface SceneEditorOptions {
  /** Translates the dialog's texts. Default: the launcher's own texts. */
  readonly t?: (key: string, fallback?: string) => string
  readonly title?: string
  readonly sceneName?: string
  readonly fileName?: string
  readonly sourceVtsVersion?: string
  readonly hint?: string
  readonly playbackNote?: string
  readonly items?: readonly SceneEditorItem[]
  /** Saves the changes. The dialog stays open if this returns `success: false`. */
  readonly onSave?: (edits: readonly SceneEditorEdit[]) => unknown
  /**
   * The restore button is shown only if this is given. Its result counts like that of `onSave`:
   * `success: false` or an error leaves the dialog open.
   */
  readonly onRestore?: () => unknown
  readonly restoreLabel?: string
  readonly saveLabel?: string
}

/** Dialog that edits the positions and options of a scene's layers. Stores nothing itself. */
export const ItemSceneEditorDialog = {
  /** Opens the dialog. Resolves as soon as it is open, with false if another one is open already. */
  async open(options: SceneEditorOptions): Promise<boolean> {
    if (shown) return false
    // Set before the modal opens, so a second call is turned away from this moment on.
    shown = new SceneEditor(options)
    // Not awaited, since this promise settles when the dialog has closed. Only then can the next
    // editor open.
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
  readonly modal: BusyModal

  constructor(options: SceneEditorOptions) {
    this.#options = options
    this.#rows = (options.items ?? []).map(rowOf)
    this.modal = new BusyModal({ layer: 'cp-dialog-overlay', content: () => this.#view() })
  }

  /**
   * An arrow function, because it is passed to `sceneRow` on its own and still needs `this`. The
   * launcher's text is used only if the caller's translation is null or undefined; an empty text
   * is kept.
   */
  #t = (key: string): string => this.#options.t?.(key) ?? i18n.t(key)

  #save(): void {
    const edits = editsOf(this.#rows)
    // Without edits nothing is sent, and the code below points the user to the first field marked
    // as invalid.
    if (edits) return void this.#finish(() => this.#options.onSave?.(edits))
    const invalidField = this.modal.element.querySelector<HTMLInputElement>('[aria-invalid="true"]')
    if (!invalidField) return
    const problem = { text: this.#t('cp.items.sceneEditorNumbersInvalid'), isAnnounced: true }
    // The check looks at all rows, not just this field, so it reports the problem for as long as
    // any row prevents the edits from being built.
    checkField(invalidField, () => (editsOf(this.#rows) ? null : problem))
    invalidField.focus()
  }

  /**
   * Runs the work of a button, one at a time: a further call while busy returns without running
   * its work.
   */
  async #finish(work: () => unknown): Promise<void> {
    const { modal } = this
    if (modal.isBusy) return
    modal.isBusy = true
    modal.redraw()
    // Starting the work inside `then` also catches an error that it throws at once, which would
    // otherwise leave the dialog busy for good. An answer that isn't a record, such as undefined,
    // counts as done; only `success: false` or an error doesn't.
    const isDone = await Promise.resolve()
      .then(work)
      .then(
        answer => !isRecord(answer) || answer.success !== false,
        error => {
          console.error('[CP-Items]', error)
          return false
        },
      )
    // Has to come before `close`, which does nothing while the modal is busy.
    modal.isBusy = false
    if (isDone) modal.close()
    else modal.redraw()
  }

  #change(index: number, row: SceneRow): void {
    // `with` returns a new array and throws if the index is out of range. Rows are never added or
    // removed, so the index given at drawing stays right.
    this.#rows = this.#rows.with(index, row)
    this.modal.redraw()
  }

  #view(): TemplateResult {
    const { title, hint, playbackNote, onRestore, restoreLabel, saveLabel } = this.#options
    // The `?.` covers a drawing that happens while the modal is being constructed, before the
    // field is set.
    const isBusy = this.modal?.isBusy ?? false
    return html`
      <div class="cp-dialog cp-dialog-wide cp-dialog-scroll" tabindex="-1">
        <header>
          <div class="cp-dialog-title">${title || this.#t('cp.items.sceneEditorTitle')}</div>
          <div class="cp-dialog-subtitle">${this.#source()}</div>
        </header>
        <div class="cp-dialog-body">
          ${hint ? html`<p>${hint}</p>` : nothing}
          <div class="cp-scene-rows">
            ${this.#rows.map((row, index) => sceneRow(row, index, this.#t, changed => this.#change(index, changed)))}
          </div>
          ${playbackNote ? html`<p class="field-hint">${playbackNote}</p>` : nothing}
        </div>
        <div class="cp-dialog-buttons">
          ${
            onRestore
              ? html`
                <button class="btn btn-ghost cp-dialog-clear" type="button" ?disabled=${isBusy}
                  @click=${() => this.#finish(onRestore)}>${restoreLabel || this.#t('cp.items.sceneCalibrationRestore')}</button>
              `
              : nothing
          }
          <button class="cp-dialog-btn cancel" type="button" ?disabled=${isBusy}
            @click=${() => this.modal.close()}>${this.#t('common.cancel')}</button>
          <button class="cp-dialog-btn primary" type="button" ?disabled=${isBusy}
            @click=${() => this.#save()}>${saveLabel || this.#t('common.save')}</button>
        </div>
      </div>
    `
  }

  /**
   * A missing scene name is replaced by the file name, which then appears twice: `desk.json` with
   * version 1.35.10 gives "desk.json  desk.json · VTS 1.35.10".
   */
  #source(): TemplateResult {
    const { sceneName, fileName = '', sourceVtsVersion } = this.#options
    const version = sourceVtsVersion ? ` · VTS ${sourceVtsVersion}` : ''
    return html`<strong>${sceneName || fileName}</strong>  ${fileName}${version}`
  }
}

/** A dialog that can't be closed while one of its buttons is working. */
class BusyModal extends Modal<never> {
  isBusy = false

  /**
   * Guards every call of `close`, not just the Cancel button, so the result of running work still
   * finds its dialog open.
   */
  override close(): void {
    if (!this.isBusy) super.close()
  }
}
