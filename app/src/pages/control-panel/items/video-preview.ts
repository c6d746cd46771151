import { html, type TemplateResult } from 'lit-html'
import { pathToFileUrl } from '../workflow/audio/file-address.ts'
import { showsFiles } from './shown-files.ts'

/** Shows the first frame of a video. `HoverPreview` plays it while the pointer is on its card. */
export function videoPreview(path: string): TemplateResult {
  return html`
    <video .muted=${true} loop playsinline preload="metadata" ${showsFiles({ src: pathToFileUrl(path) }, path)}></video>
  `
}
