import { html } from 'lit-html'
import { withoutMusicPaths } from '../../../../../shared/foreign-music.ts'
import { isTooLarge } from '../../../../../shared/outside-records.ts'
import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { changedPages, type WebPage, withoutWebPages } from '../../../../../shared/web-pages.ts'
import { showModal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'

/**
 * Reads the manifest from a JSON file, and the names of pages from the web that are removed from it. Rejects if the file
 * isn't a manifest or is too large.
 */
export async function manifestIn(
  file: Blob,
): Promise<{ readonly manifest: UnknownRecord; readonly webPages: readonly string[] }> {
  const manifest: unknown = JSON.parse(await file.text())
  if (isTooLarge(manifest)) throw new Error('The manifest holds more than anybody could use')
  const pages: WebPage[] = []
  const usable = withoutWebPages(recordOf(withoutMusicPaths(manifest)), pages)
  return { manifest: usable, webPages: changedPages(pages).webPages ?? [] }
}

/** Lets the user choose a JSON file with a manifest but no other files. Null if they cancel. */
export async function chooseJsonFile(): Promise<File | null> {
  // Browsers open a file dialog only shortly after a click, and the previous dialog may have taken too long
  if (navigator.userActivation.isActive) return openChooser()
  const chosen = await showModal<Promise<File | null>>({
    layer: 'cp-dialog-overlay',
    content: dialog => html`
      <div class="cp-dialog" tabindex="-1">
        <div class="cp-dialog-title">${i18n.t('cp.share.jsonTitle')}</div>
        <p>${i18n.t('cp.share.jsonMessage')}</p>
        <div class="cp-dialog-buttons">
          <button class="cp-dialog-btn cancel" type="button" @click=${() => dialog.close()}>${i18n.t('dialog.cancel')}</button>
          <button class="cp-dialog-btn primary" type="button" @click=${() => dialog.close(openChooser())}>
            ${i18n.t('cp.share.chooseJson')}
          </button>
        </div>
      </div>
    `,
  })
  return chosen ?? null
}

function openChooser(): Promise<File | null> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = 'application/json,.json'
  return new Promise(resolve => {
    input.addEventListener('change', () => resolve(input.files?.[0] ?? null))
    input.addEventListener('cancel', () => resolve(null))
    input.click()
  })
}
