import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'
import { emptyState } from '../../../../components/empty-state.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { ModelConfigReloadStatus } from '../../reload-status.ts'
import { shortcutButton } from '../../shortcuts/shortcut-button.ts'

export interface OverlayPicture {
  readonly presets: readonly ColorOverlayPreset[]
  readonly activePresetId: string | null
  readonly isOpen: boolean
  /** The preset that VTube Studio is being asked for; empty for none. */
  readonly awaitedId: string
  /** Something is changed, kept or deleted. */
  readonly isBusy: boolean
  /** Until the next click counts. */
  readonly cooldownSeconds: number
  readonly reload: ModelConfigReloadStatus
  readonly hands: OverlayHands
}

export interface OverlayHands {
  readonly toggle: () => void
  readonly refresh: () => void
  readonly addColor: () => void
  readonly addCapture: () => void
  readonly remove: (preset: ColorOverlayPreset) => void
  readonly reload: () => void
}

export function overlayView(picture: OverlayPicture): TemplateResult {
  const { presets, isOpen, activePresetId } = picture
  const isLit = presets.some(({ id }) => id === activePresetId && id !== 'builtin_off')
  const none = () => emptyState({ icon: 'lightbulb', message: i18n.t('cp.coNoPresets') })
  return html`
    <div class="cp-co-panel ${isLit ? 'is-lit' : ''}">
      ${toolbar(picture)}
      <div class="cp-co-body" ?hidden=${!isOpen}>
        ${reloadBanner(picture)}
        <div class="cp-co-grid" @keydown=${pressCard}>
          ${
            presets.length > 0
              ? repeat(
                  presets,
                  ({ id }) => id,
                  preset => presetCard(preset, picture),
                )
              : none()
          }
        </div>
      </div>
    </div>
  `
}

function toolbar({ isOpen, awaitedId, cooldownSeconds, hands }: OverlayPicture): TemplateResult {
  const name = i18n.t('cp.coPanelTitle')
  const seconds = cooldownSeconds > 0 ? `（${cooldownSeconds}s）` : ''
  const isAtWork = awaitedId !== '' || cooldownSeconds > 0
  const refresh = i18n.t('cp.refresh')
  return html`
    <div class="cp-co-toolbar">
      <button class="cp-toolbar-btn cp-co-toggle-panel" type="button" aria-expanded=${isOpen} ?disabled=${isAtWork}
        title=${isAtWork ? `${i18n.t('cp.coAtWork')}${seconds}` : name} @click=${hands.toggle}>${icon('lightbulb', '💡')}${name}</button>
      <button class="cp-toolbar-btn cp-co-new-custom" type="button" @click=${hands.addColor}>${icon('plus', '➕')}${i18n.t('cp.coNewCustom')}</button>
      <button class="cp-toolbar-btn cp-co-capture" type="button" @click=${hands.addCapture}>${icon('app-window', '🖼')}${i18n.t('cp.coWindowCapture')}</button>
      <button class="cp-toolbar-btn btn-icon cp-co-refresh" type="button" title=${refresh} aria-label=${refresh}
        @click=${hands.refresh}>${icon('refresh-cw', '🔄')}</button>
    </div>
  `
}

/** Some changes need VTube Studio to start anew, which viewers see. */
function reloadBanner({ reload: { summary }, isBusy, hands }: OverlayPicture): TemplateResult | typeof nothing {
  if (!summary.needsApply) return nothing
  const [hint, button] =
    summary.applyMode === 'restart' ? ['cp.coRestartHint', 'cp.coRestartBtn'] : ['cp.coReloadHint', 'cp.coReloadBtn']
  return html`
    <div class="cp-co-reload-banner">
      ${icon('triangle-alert', '⚠')}<span>${i18n.t(hint)}</span>
      <button class="btn btn-sm cp-co-reload-btn" type="button" ?disabled=${isBusy} @click=${hands.reload}>${i18n.t(button)}</button>
    </div>
  `
}

function presetCard(preset: ColorOverlayPreset, { activePresetId, awaitedId, hands }: OverlayPicture): TemplateResult {
  const { id } = preset
  const name = id === 'builtin_off' ? i18n.t('cp.coOff') : preset.name
  const isActive = id === activePresetId
  const isOwn = !id.startsWith('builtin_')
  const classes = { 'is-off': id === 'builtin_off', 'is-own': isOwn, active: isActive, 'is-loading': id === awaitedId }
  const remove = i18n.t('cp.delete')
  return html`
    <article class="cp-co-preset-card ${classMap(classes)}" tabindex="0"
      draggable="true" aria-current=${isActive ? 'true' : nothing} data-preset-id=${id} data-wf-resource-id=${id}
      data-wf-resource-type="co_light">
      ${lamp(preset)}
      ${shortcutButton({ tabId: 'postfx', type: 'co_light', id, name })}
      <span class="cp-co-name" title=${name}>${name}</span>
      ${
        isOwn
          ? html`<button class="cp-delete-btn cp-delete-btn--corner-right cp-co-delete-btn" type="button" data-preset-id=${id}
              title=${remove} aria-label=${remove} @click=${() => hands.remove(preset)}>×</button>`
          : nothing
      }
    </article>
  `
}

/** In the light that it casts. */
function lamp({ id, is_static_color, static_color: { r, g, b, a } }: ColorOverlayPreset): TemplateResult {
  if (id === 'builtin_off') return html`<span class="cp-co-tile">${icon('circle', '⭕')}</span>`
  if (!is_static_color) return html`<span class="cp-co-tile is-capture">${icon('monitor', '🖼')}</span>`
  const color = [r, g, b].map(part => Math.round(part * 255)).join(' ')
  const style = `--co-color: ${color}; background: rgb(var(--co-color) / ${a})`
  return html`<span class="cp-co-tile" style=${style}><span class="icon" aria-hidden="true">🎨</span></span>`
}

function pressCard(event: KeyboardEvent): void {
  const card = event.target as HTMLElement
  if (!card.matches('.cp-co-preset-card') || event.repeat || !['Enter', ' '].includes(event.key)) return
  event.preventDefault()
  card.click()
}
