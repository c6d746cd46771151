import { html, type TemplateResult } from 'lit-html'
import { pathToFileUrl } from '../workflow/audio/file-address.ts'
import { showsFiles } from './shown-files.ts'

/** The first frame of a film. It plays while the pointer is on its card. */
export function videoPicture(path: string): TemplateResult {
  return html`
    <video .muted=${true} loop playsinline preload="metadata" ${showsFiles({ src: pathToFileUrl(path) }, path)}></video>
  `
}
