/*
 * Shows a dialog in which the user picks a screen or window and the overlay values, and resolves
 * to a preset made from them. The dialog opens at once with a loading list, and the screens and
 * windows are read from the backend while it is visible. Input goes through one path: a control
 * changes the draft, the draft is replaced, and the dialog is redrawn from it. Submitting turns
 * draft and sources into a preset and closes the dialog with it, or marks the select if nothing is
 * chosen.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { field } from '../../../../components/field.ts'
import { icon } from '../../../../components/icon.ts'
import { Modal } from '../../../../components/modal.ts'
import { select } from '../../../../components/select.ts'
import { apiService } from '../../../../services/api-service.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { checkField } from '../../../../utils/field-check.ts'
import { showWarning } from '../../../../utils/toast.ts'
import { loadingList } from '../../cards/list-states.ts'
import {
  type CaptureDraft,
  type CaptureMode,
  type CaptureSources,
  captureDraft,
  capturePreset,
} from './capture-draft.ts'
import { dialogButtons, type NewOverlayPreset, valueFields } from './preset-values.ts'

/** Asks for an overlay preset with the colours of a screen or window. Undefined if the user cancelled. */
export async function askForCapture(): Promise<NewOverlayPreset | undefined> {
  const form = new CaptureForm()
  // Opened before reading, so the user sees the dialog while the lists load. The promise is kept
  // and returned only after the read has finished.
  const answer = form.modal.open()
  await form.read()
  return answer
}

class CaptureForm {
  /** Screens and windows to choose from. Null while they are loading. */
  #sources: CaptureSources | null = null
  /**
   * Starts without sources, which gives mode "screen", no choice and the default values, so the
   * value fields can be edited while the lists load.
   */
  #draft: CaptureDraft = captureDraft(noSources)
  /** The last member, since creating the dialog renders it at once. */
  readonly modal = new Modal<NewOverlayPreset>({ layer: 'cp-dialog-overlay', content: () => this.#view() })

  async read(): Promise<void> {
    this.#sources = await readSources()
    // Mode and choice must be worked out again from the real lists, but the values are carried
    // over, or edits made during loading would be lost.
    this.#change({ ...captureDraft(this.#sources), values: this.#draft.values })
  }

  /**
   * The merge is shallow: whoever changes `values` or `chosen` must pass the whole object,
   * including the parts that stay the same.
   */
  #change(change: Partial<CaptureDraft>): void {
    this.#draft = { ...this.#draft, ...change }
    this.modal.redraw()
  }

  #submit(event: SubmitEvent): void {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault()
    const sources = this.#sources
    // While the lists are loading there is nothing to choose from, so submitting does nothing.
    if (!sources) return
    const preset = capturePreset(this.#draft, sources)
    if (preset) {
      this.modal.close(preset)
      return
    }
    // The select is drawn only once the sources are there, which the check above ensures.
    const choice = this.modal.element.querySelector('#cp-co-source') as HTMLSelectElement
    const missing = { text: i18n.t(modes[this.#draft.mode].missing), isAnnounced: true }
    // The callback reads the draft each time it runs, so it gives null as soon as a source is
    // chosen. The message stays that of the mode in which the user submitted.
    checkField(choice, () => (capturePreset(this.#draft, sources) ? null : missing))
    choice.focus()
  }

  #view(): TemplateResult {
    const { values } = this.#draft
    return html`
      <form class="cp-dialog" novalidate @submit=${(event: SubmitEvent) => this.#submit(event)}>
        <div class="cp-dialog-title">${i18n.t('cp.coWindowCapture')}</div>
        ${this.#sources ? this.#choice(this.#sources) : loadingList(i18n.t('cp.ppLoadingFiles'))}
        ${valueFields(values, change => this.#change({ values: { ...values, ...change } }))}
        ${dialogButtons(() => this.modal.close())}
      </form>
    `
  }

  #choice(sources: CaptureSources): TemplateResult {
    const { mode, chosen } = this.#draft
    const { label, missing } = modes[mode]
    const control = select({
      id: 'cp-co-source',
      options: [{ value: '', label: `-- ${i18n.t(missing)} --` }, ...sources[mode]],
      value: chosen[mode],
      // Replaces only the current mode's choice. The other one is kept, so switching back to it
      // restores the selection.
      onChange: value => this.#change({ chosen: { ...chosen, [mode]: value } }),
    })
    // With one list empty there is nothing to switch to. The draft has already picked the other
    // mode then: no screens and one window start as "window".
    const canChoose = sources.screen.length > 0 && sources.window.length > 0
    return html`${canChoose ? this.#modeButtons(mode) : nothing}${field({ id: 'cp-co-source', label: i18n.t(label), control })}`
  }

  #modeButtons(current: CaptureMode): TemplateResult {
    const label = i18n.t('cp.coCaptureMode')
    const button = (mode: CaptureMode) => html`
      <button type="button" class=${mode === current ? 'active' : ''} aria-pressed=${mode === current}
        @click=${() => this.#change({ mode })}>${icon(modes[mode].icon)}${i18n.t(modes[mode].name)}</button>
    `
    return html`
      <div class="field">
        <span class="field-label">${label}</span>
        <div class="segmented cp-co-mode" role="group" aria-label=${label}>${button('screen')}${button('window')}</div>
      </div>
    `
  }
}

/**
 * Stands in until the lists are read. It may be declared below the class because it is read only
 * when a form is created.
 */
const noSources: CaptureSources = { screen: [], window: [] }

/**
 * Texts by mode. `missing` serves both as the select's first, empty option and as the message when
 * nothing is chosen.
 */
const modes = {
  screen: {
    icon: 'monitor',
    name: 'cp.coCaptureScreen',
    label: 'cp.coSelectScreen',
    missing: 'cp.coSelectScreen',
  },
  window: {
    icon: 'app-window',
    name: 'cp.coCaptureWindow',
    label: 'cp.coSelectWindow',
    missing: 'cp.coSelectWindowHint',
  },
} as const

/** A list that can't be read counts as empty, after a warning that says why. */
async function readSources(): Promise<CaptureSources> {
  const [screens, windows] = await Promise.all([apiService.cpCoListDisplays(), apiService.cpCoListWindows()])
  // Takes the first failure only, so two failed lists give one warning, about the screens.
  const failed = [screens, windows].find(({ success }) => !success)
  if (failed) showWarning(reasonOf(failed) || i18n.t('cp.coFailed'))
  // The values end up in the preset: a screen is identified by its id, a window by its title.
  return {
    screen: screens.success ? screens.displays.map(({ id, name }) => ({ value: id, label: name || id })) : [],
    window: windows.success ? windows.windows.map(({ title }) => ({ value: title, label: title })) : [],
  }
}
