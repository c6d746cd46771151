/*
 * Renders an author's note as a list entry and fills in standard texts where the author left gaps.
 * Only a note with an image gets a button, which passes the image's path and the final title to
 * the caller.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import { imageView } from '../view/media.ts'
import type { LivePresetNote } from './preset-notes.ts'

/** Shows an author's note. `view` opens the note's image in the media viewer. */
export function renderNote(note: LivePresetNote, view: (path: string, title: string) => void): TemplateResult {
  const { image } = note
  const title = titleOf(note)
  return html`
    <li class="live-preset-detail-note">
      ${
        image
          ? html`
            <button class="live-preset-note-image" type="button" aria-label=${i18n.t('livePresets.openNoteImage')}
              @click=${() => view(image, title)}>${imageView({ path: image, version: image, alt: title })}</button>
          `
          : nothing
      }
      <strong>${title}</strong><span>${textOf(note)}</span>
    </li>
  `
}

/**
 * An untitled note on camera "Cam 2" gets the confirmation text with that name in it, while one on
 * another part called "Hat" is simply titled "Hat".
 */
function titleOf({ title, target, isOfCamera }: LivePresetNote): string {
  if (title) return title
  if (!isOfCamera) return target || i18n.t('livePresets.notesTitle')
  return i18n.t('livePresets.cameraNeedsConfirm', { camera: target || i18n.t('livePresets.camera') })
}

function textOf({ text, isOfCamera }: LivePresetNote): string {
  return text || (isOfCamera ? i18n.t('livePresets.cameraNeedsConfirmBody') : '')
}
