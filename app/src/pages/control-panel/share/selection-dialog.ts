/*
 * Shows a dialog with a list of rows and folders and resolves to what the user ticked, including
 * the models whose files go along. One mutable selection object lives as long as the dialog. Event
 * handlers change it and then redraw, and the view functions compute labels, checkboxes and the
 * disabled state from it anew. Folders hold no state of their own: only rows without members are
 * stored as ticked. Closing with the export button passes on the choice built from the selection
 * at that moment.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { emptyState } from '../../../components/empty-state.ts'
import { icon } from '../../../components/icon.ts'
import { lazyBlocks } from '../../../components/lazy-list.ts'
import { type Modal, showModal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { joinedNames } from '../../../services/user-language.ts'
import type { ModelKind, SharedModel } from './model-files.ts'
import './share.css'

export interface ShareRow {
  readonly name: string
  /** Small text at the end of the row. */
  readonly note?: string
  /**
   * Arguments that are spread into `icon()` when the row is drawn.
   */
  readonly icon?: Readonly<Parameters<typeof icon>>
  /** False if the row isn't ticked at first. */
  readonly isTicked?: boolean
  /** Models whose files would be shared together with this row. */
  readonly models?: readonly SharedModel[]
  /** The rows of a folder. The folder is ticked if all of them are. */
  readonly members?: readonly ShareRow[]
}

export interface ShareDialogOptions<Row extends ShareRow> {
  readonly title: string
  readonly assetsLabel: string
  readonly rows: readonly Row[]
  readonly emptyText: string
  /**
   * Kinds of models whose files are included as soon as their row is ticked. Other models are shared only after the user
   * has ticked a box of their own.
   */
  readonly includedKinds?: readonly ModelKind[]
}

/** The files that are shared together with the chosen rows. */
export interface IncludedFiles {
  /**
   * If false, `includedModels` is empty too.
   */
  readonly includeAssets: boolean
  /** Ids of the models whose files are shared. */
  readonly includedModels: readonly string[]
}

export interface ShareChoice extends IncludedFiles {
  /**
   * Looks rows up by object identity, so it needs the same objects that were given to the dialog;
   * a copy counts as not chosen. A folder counts as chosen as soon as one member is ticked.
   */
  readonly isChosen: (row: ShareRow) => boolean
}

/** Lets the user choose what to share. Undefined if they cancel. */
export function askWhatToShare(question: ShareDialogOptions<ShareRow>): Promise<ShareChoice | undefined> {
  // Created outside `content`, so that ticks survive a redraw.
  const selection = new Selection(question.rows, question.includedKinds)
  return showModal<ShareChoice>({
    layer: 'cp-dialog-overlay',
    content: dialog => {
      // Wraps an update into an event handler that redraws afterwards. The order matters, because
      // the view reads the selection while drawing: one tick can alter folder states, model lines
      // and the export button.
      const change = (changed: () => void) => () => {
        changed()
        dialog.redraw()
      }
      return dialogView(question, selection, change, dialog)
    },
  })
}

/** The ticked rows. A folder's state follows from its members. */
export class Selection {
  includeAssets = true
  /**
   * Replaced, not modified, since it may be the caller's own array.
   */
  #includedKinds: readonly ModelKind[]
  readonly #leafRows: readonly ShareRow[]
  #ticked: ReadonlySet<ShareRow>

  constructor(rows: readonly ShareRow[], includedKinds: readonly ModelKind[] = []) {
    this.#includedKinds = includedKinds
    // Folders are replaced by their members, one level deep. A folder's own `isTicked` and
    // `models` are therefore never read, and an empty folder adds nothing.
    this.#leafRows = rows.flatMap(row => row.members ?? [row])
    this.#ticked = new Set(this.#leafRows.filter(({ isTicked = true }) => isTicked))
  }

  /** True if there are rows, but none is ticked. */
  get isNoneTicked(): boolean {
    return this.#leafRows.length > 0 && this.#ticked.size === 0
  }

  get areAllTicked(): boolean {
    // Compares the size of a set with the length of a list, so this relies on each row object
    // occurring only once.
    return this.#leafRows.length > 0 && this.#ticked.size === this.#leafRows.length
  }

  stateOf(row: ShareRow): 'on' | 'off' | 'half' {
    const rows = row.members ?? [row]
    const ticked = rows.filter(one => this.#ticked.has(one)).length
    // Must come before the comparison below: an empty folder has 0 of 0 rows ticked and would
    // otherwise be 'on'.
    if (ticked === 0) return 'off'
    return ticked === rows.length ? 'on' : 'half'
  }

  toggle(row: ShareRow): void {
    // A half-ticked folder gets ticked completely. With 1 of 3 members ticked, the first click
    // ticks all 3 and the next clears them.
    this.#set(row.members ?? [row], this.stateOf(row) !== 'on')
  }

  toggleAll(): void {
    this.#set(this.#leafRows, !this.areAllTicked)
  }

  /** Returns the models of this kind that the ticked rows would include. */
  modelsOf(kind: ModelKind): readonly SharedModel[] {
    const models = [...this.#ticked].flatMap(row => row.models ?? []).filter(model => model.kind === kind)
    // Several rows can bring the same model, so models are merged by id.
    return [...new Map(models.map(model => [model.id, model])).values()]
  }

  isIncluded(kind: ModelKind): boolean {
    // Kinds stay in the list while assets are switched off, so their boxes are ticked again once
    // assets are switched back on.
    return this.includeAssets && this.#includedKinds.includes(kind)
  }

  toggleModels(kind: ModelKind): void {
    // Taking the kind out first keeps it from being listed twice. From ['plain'], toggling
    // 'encrypted' gives ['plain', 'encrypted'], and toggling it again gives ['plain'].
    const others = this.#includedKinds.filter(other => other !== kind)
    this.#includedKinds = this.isIncluded(kind) ? others : [...others, kind]
  }

  #set(rows: readonly ShareRow[], isTicked: boolean): void {
    const ticked = new Set(this.#ticked)
    for (const row of rows) {
      if (isTicked) ticked.add(row)
      else ticked.delete(row)
    }
    this.#ticked = ticked
  }

  choice(): ShareChoice {
    const { includeAssets } = this
    const models = this.#includedKinds.filter(kind => this.isIncluded(kind)).flatMap(kind => this.modelsOf(kind))
    // `isChosen` reads the selection when it is called, whereas the other two values are fixed
    // here.
    return { isChosen: row => this.stateOf(row) !== 'off', includeAssets, includedModels: models.map(({ id }) => id) }
  }
}

type Change = (changed: () => void) => () => void

function dialogView(
  { title, assetsLabel, rows, emptyText }: ShareDialogOptions<ShareRow>,
  selection: Selection,
  change: Change,
  dialog: Modal<ShareChoice>,
): TemplateResult {
  const changeAssets = change(() => {
    selection.includeAssets = !selection.includeAssets
  })
  return html`
    <div class="cp-dialog share-dialog" tabindex="-1">
      <header class="share-head">
        <div class="cp-dialog-title">${title}</div>
        <button class="btn btn-ghost btn-sm" type="button" @click=${change(() => selection.toggleAll())}>
          ${i18n.t(selection.areAllTicked ? 'cp.share.selectNone' : 'cp.share.selectAll')}
        </button>
      </header>
      <div class="share-files">
        <label class="checkbox">
          <input type="checkbox" .checked=${selection.includeAssets} @change=${changeAssets} />${assetsLabel}
        </label>
        ${modelLine('plain', 'cp.share.includeModels', selection, change)}
        ${modelLine('encrypted', 'cp.share.includeEncryptedModels', selection, change)}
      </div>
      <div class="share-list">
        ${rows.length === 0 ? emptyState({ icon: 'inbox', message: emptyText }) : list(rows, selection, change)}
      </div>
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('dialog.cancel')}</button>
        <button class="cp-dialog-btn primary" type="button" ?disabled=${selection.isNoneTicked}
          title=${selection.isNoneTicked ? i18n.t('cp.share.noneChosen') : nothing}
          @click=${() => dialog.close(selection.choice())}>
          ${i18n.t('cp.share.export')}
        </button>
      </div>
    </div>
  `
}

function modelLine(kind: ModelKind, key: string, selection: Selection, change: Change) {
  // Different models can share a name, which is then shown once.
  const names = [...new Set(selection.modelsOf(kind).map(({ name }) => name))]
  if (names.length === 0) return nothing
  return html`
    <label class="checkbox is-child">
      <input type="checkbox" .checked=${live(selection.isIncluded(kind))} ?disabled=${!selection.includeAssets}
        @change=${change(() => selection.toggleModels(kind))} />${i18n.t(key, { names: joinedNames(names) })}
    </label>
  `
}

function list(rows: readonly ShareRow[], selection: Selection, change: Change) {
  // Puts each folder directly before its members in one flat list.
  const entries = rows.flatMap(row =>
    row.members
      ? [{ row, kind: 'is-folder' }, ...row.members.map(member => ({ row: member, kind: 'is-child' }))]
      : { row, kind: '' },
  )
  const draw = ({ row, kind }: (typeof entries)[number]) => line(row, kind, selection, change)
  // The row serves as key because the entries are created anew on each draw, while the row objects
  // stay the same.
  return lazyBlocks({ entries, keyOf: ({ row }) => row, draw, className: 'share-rows' })
}

function line(row: ShareRow, className: string, selection: Selection, change: Change): TemplateResult {
  // `live` compares with the checkbox itself instead of the last drawn value. Clicking an empty
  // folder makes the browser tick it although its state stays 'off'; without `live`, that tick
  // would remain.
  const state = selection.stateOf(row)
  return html`
    <label class="checkbox share-row ${className}">
      <input type="checkbox" .checked=${live(state === 'on')} .indeterminate=${live(state === 'half')}
        @change=${change(() => selection.toggle(row))} />
      ${row.icon ? icon(...row.icon) : nothing}
      <span class="share-name">${row.name}</span>
      ${row.note ? html`<span class="share-type">${row.note}</span>` : nothing}
    </label>
  `
}
