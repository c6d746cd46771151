/*
 * Shows a single image or video in a modal window of its own. A module variable holds the last
 * viewer opened; opening another closes that one first, and closing without one does nothing.
 */
import { html } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { Modal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { showsFiles } from '../../control-panel/items/shown-files.ts'
import type { PresetMedia } from '../view/media.ts'

export interface ViewedMedia extends PresetMedia {
  readonly title: string
}

let openViewer: Modal<void> | null = null

/** Shows an image or video as large as the window. */
export function openMediaViewer({ url, type, title }: ViewedMedia): void {
  closeMediaViewer()
  const name = title || i18n.t('livePresets.mediaPreview')
  const file = showsFiles({ src: url }, url)
  openViewer = new Modal<void>({
    layer: 'modal',
    className: 'live-preset-viewer',
    // The buttons close the viewer through this argument and leave `openViewer` set, so `close`
    // can be called a second time later. The video starts muted because browsers can refuse to
    // autoplay sound.
    content: viewer => html`
      <h2 class="dialog-title visually-hidden">${name}</h2>
      <button class="btn btn-ghost btn-icon" type="button" aria-label=${i18n.t('dialog.close')}
        @click=${() => viewer.close()}>${icon('x', '×')}</button>
      ${
        type === 'video'
          ? html`<video controls autoplay .muted=${true} loop playsinline ${file}></video>`
          : html`<img alt=${name} @click=${() => viewer.close()} ${file} />`
      }
    `,
  })
  void openViewer.open()
}

export function closeMediaViewer(): void {
  openViewer?.close()
  openViewer = null
}
