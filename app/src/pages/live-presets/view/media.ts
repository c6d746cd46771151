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

/** What shows the preset best. */
export function pickMedia({ resolvedPreview, resolvedCover }: LivePresetSummary): PresetMedia {
  const { video, gif, image } = resolvedPreview
  if (video) return { type: 'video', url: fileUrl(video) }
  if (gif) return { type: 'gif', url: fileUrl(gif) }
  const url = fileUrl(image || resolvedCover.absolutePath)
  return url ? { type: 'image', url } : { type: 'emoji', url: '' }
}

/** Packages name files of this computer, and sometimes whole addresses. */
export function fileUrl(path = ''): string {
  return /^(file|https?|data|blob):/i.test(path) ? path : pathToFileUrl(path)
}

/** Each load of the catalogue opens the files anew, for a package may have been replaced. */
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
  return picture({ path: src, version: resolvedPreview, alt: title || i18n.t('livePresets.coverAlt') })
}

export interface Picture {
  /** Or an address. */
  readonly path: string
  /** The file is opened anew with another one. */
  readonly version: unknown
  readonly alt: string
}

/** Around it, `is-failed` marks that there is nothing to see. */
export function picture({ path, version, alt }: Picture): TemplateResult {
  return html`
    <img class="live-preset-media" alt=${alt} decoding="async" ${showsFiles({ src: fileUrl(path) }, version)}
      @error=${markPlace} @load=${markPlace} />
  `
}

function markPlace({ type, currentTarget }: Event): void {
  ;(currentTarget as HTMLElement).parentElement?.classList.toggle('is-failed', type === 'error')
}
