/*
 * Shows a form with one checkbox for the main switch and one for each cleanup action, filled from
 * the stored settings. Saving and cleaning at once both read the boxes back from the form and
 * store them before going on; cancelling stores nothing. Cleaning keeps the dialog open until the
 * passed function has finished.
 */
import { html, type TemplateResult } from 'lit-html'
import { type Modal, showModal } from '../../../../components/modal.ts'
import { i18n } from '../../../../services/i18n.ts'
import {
  cleanupActions,
  cleanupSettings,
  labelOf,
  type PlaybackCleanupSettings,
  saveCleanupSettings,
} from './cleanup-settings.ts'
import './playback-cleanup.css'

type CleanUp = (settings: PlaybackCleanupSettings) => Promise<unknown>

/**
 * Lets the user change the cleanup settings. `cleanNow` clears the scene at once with what is ticked, after it was
 * saved.
 */
export async function askForCleanupSettings(cleanNow: CleanUp): Promise<void> {
  // Read once, so the `checked` bindings keep their values on a redraw. lit-html skips unchanged
  // bindings and leaves the user's ticks alone.
  const stored = cleanupSettings()
  let isBusy = false
  await showModal<void>({
    layer: 'cp-dialog-overlay',
    content: dialog => html`
      <form class="cp-dialog" tabindex="-1" @submit=${(event: SubmitEvent) => saveAndClose(event, dialog)}>
        <div class="cp-dialog-title">${i18n.t('cp.playbackCleanup.dialogTitle')}</div>
        ${checkBox('enabled', i18n.t('cp.playbackCleanup.enabledLabel'), stored.enabled)}
        <div class="cp-playback-cleanup-list">
          ${cleanupActions.map(action => checkBox(action, labelOf(action), stored[action]))}
        </div>
        <div class="cp-dialog-buttons">
          <button class="cp-dialog-btn cp-dialog-clear btn-live" type="button" ?disabled=${isBusy}
            @click=${(event: MouseEvent) => clean(event, dialog)}>${i18n.t('cp.playbackCleanup.cleanNow')}</button>
          <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('dialog.cancel')}</button>
          <button class="cp-dialog-btn primary" type="submit">${i18n.t('dialog.save')}</button>
        </div>
      </form>
    `,
  })

  async function clean({ currentTarget }: MouseEvent, dialog: Modal<void>): Promise<void> {
    // Must run before the first `await`, because the browser resets `currentTarget` once the event
    // has been dispatched.
    const settings = saveCleanupSettings(ticked((currentTarget as HTMLButtonElement).form))
    isBusy = true
    // `isBusy` is a plain variable, so only a redraw disables the button against a second click.
    dialog.redraw()
    await cleanNow(settings)
    dialog.close()
  }
}

function saveAndClose(event: SubmitEvent, dialog: Modal<void>): void {
  // Otherwise the browser would submit the form itself and load a page.
  event.preventDefault()
  saveCleanupSettings(ticked(event.currentTarget as HTMLFormElement))
  dialog.close()
}

function ticked(form: HTMLFormElement | null): object {
  const boxes = [...(form?.querySelectorAll<HTMLInputElement>('input[type=checkbox]') ?? [])]
  // Unticked boxes are included as false. This matters because `normalizedCleanup` takes a missing
  // `enabled`, `items` or `postfx` as true: without `items: false`, an unticked box would be
  // stored as ticked.
  return Object.fromEntries(boxes.map(({ name, checked }) => [name, checked]))
}

function checkBox(name: string, label: string, isTicked: boolean): TemplateResult {
  return html`<label class="checkbox"><input type="checkbox" name=${name} ?checked=${isTicked} />${label}</label>`
}
