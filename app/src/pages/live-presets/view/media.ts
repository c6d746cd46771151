import { html, type TemplateResult } from 'lit-html'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { showsFiles } from '../../control-panel/items/shown-files.ts'
import { pathToFileUrl } from '../../control-panel/workflow/audio/file-address.ts'

export interface PresetMedia {
  readonly type: 'video' | 'gif' | 'image' | 'emoji'
  readonly url: string
}

/** Returns the preset's video, animation or image, in this order. */
export function pickMedia({ resolvedPreview, resolvedCover }: LivePresetSummary): PresetMedia {
  const { video, gif, image } = resolvedPreview
  if (video) return { type: 'video', url: fileUrl(video) }
  if (gif) return { type: 'gif', url: fileUrl(gif) }
  const url = fileUrl(image || resolvedCover.absolutePath)
  return url ? { type: 'image', url } : { type: 'emoji', url: '' }
}

/** Returns the address of a file. Packages can also contain complete addresses. */
export function fileUrl(path = ''): string {
  return /^(file|https?|data|blob):/i.test(path) ? path : pathToFileUrl(path)
}

/**
 * Shows the preset's media. Each time the catalog is loaded, the files are loaded again, since the package may have
 * been replaced.
 */
export function renderMedia(preset: LivePresetSummary): TemplateResult {
  const { resolvedPreview, resolvedCover, title } = preset
  const { type, url: src } = pickMedia(preset)
  if (type === 'emoji') {
    const { emoji } = resolvedCover
    return html`<span class="live-preset-emoji">${emoji || icon('clapperboard', '🎬')}</span>`
  }
  if (type === 'video') {
    const { image } = resolvedPreview
    const files = { src, ...(image && { poster: fileUrl(image) }) }
    return html`
      <video class="live-preset-media" .muted=${true} loop playsinline preload="metadata" ${showsFiles(files, resolvedPreview)}></video>
    `
  }
  return imageView({ path: src, version: resolvedPreview, alt: title || i18n.t('livePresets.coverAlt') })
}

export interface ImageOptions {
  /** Path or address of the image. */
  readonly path: string
  /** The file is loaded again when this changes. */
  readonly version: unknown
  readonly alt: string
}

/** Shows an image. If it can't be loaded, its parent element gets the class `is-failed`. */
export function imageView({ path, version, alt }: ImageOptions): TemplateResult {
  return html`
    <img class="live-preset-media" alt=${alt} decoding="async" ${showsFiles({ src: fileUrl(path) }, version)}
      @error=${markFailure} @load=${markFailure} />
  `
}

function markFailure({ type, currentTarget }: Event): void {
  ;(currentTarget as HTMLElement).parentElement?.classList.toggle('is-failed', type === 'error')
}
