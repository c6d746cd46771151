/*
 * Draws the colour overlay panel from props alone: a toolbar that stays visible, and a body with
 * the reload banner and a grid of preset cards that is hidden while the panel is closed. It keeps
 * no state. Clicks on buttons go out through the actions, and their effect comes back as new props
 * with the next drawing. The cards have no click handler here; they carry their preset's id in
 * data attributes, and a key press on a card is turned into a click.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ColorOverlayPreset } from '../../../../../bridge/control-panel.ts'
import { emptyState } from '../../../../components/empty-state.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { ModelConfigReloadStatus } from '../../reload-status.ts'
import { reloadText } from '../../reload-text.ts'
import { shortcutButton } from '../../shortcuts/shortcut-button.ts'

export interface OverlayProps {
  readonly presets: readonly ColorOverlayPreset[]
  /** Why the last attempt to read the presets failed; empty when it succeeded. */
  readonly failure: string
  /**
   * Null when no preset is known to be shown, for example after the connection to VTube Studio is
   * lost or when its overlay matches no preset.
   */
  readonly activePresetId: string | null
  readonly isOpen: boolean
  /** Id of the preset that is being activated. Empty for none. */
  readonly awaitedId: string
  /** Whether an operation is running. */
  readonly isBusy: boolean
  /** Seconds until the next click is accepted. */
  readonly cooldownSeconds: number
  readonly reload: ModelConfigReloadStatus
  readonly actions: OverlayActions
}

/**
 * What the user can ask for. The calls return nothing, so the view can't wait for them or learn of
 * a failure; the owner has to draw again.
 */
export interface OverlayActions {
  readonly toggle: () => void
  readonly refresh: () => void
  readonly addColor: () => void
  readonly addCapture: () => void
  readonly remove: (preset: ColorOverlayPreset) => void
  readonly reload: () => void
}

export function overlayView(props: OverlayProps): TemplateResult {
  const { presets, failure, isOpen, activePresetId } = props
  // An active id that is null or no longer in the list doesn't count as lit, nor does the preset
  // that turns the overlay off.
  const isLit = presets.some(({ id }) => id === activePresetId && id !== 'builtin_off')
  // Used only for an empty list. After a failed read the owner keeps the last presets, so a
  // failure stays out of sight while there are cards.
  const none = () =>
    failure
      ? emptyState({ isError: true, message: failure })
      : emptyState({ icon: 'lightbulb', message: i18n.t('cp.coNoPresets') })
  // Keying the cards by id keeps each element with its preset when others are added or removed.
  // One key handler on the grid serves all cards.
  return html`
    <div class="cp-co-panel ${isLit ? 'is-lit' : ''}">
      ${toolbar(props)}
      <div class="cp-co-body" ?hidden=${!isOpen}>
        ${reloadBanner(props)}
        <div class="cp-co-grid" @keydown=${pressCard}>
          ${
            presets.length > 0
              ? repeat(
                  presets,
                  ({ id }) => id,
                  preset => presetCard(preset, props),
                )
              : none()
          }
        </div>
      </div>
    </div>
  `
}

/**
 * Only the button that opens the panel is disabled during an activation or cooldown; adding
 * presets and refreshing stay possible.
 */
function toolbar({ isOpen, awaitedId, cooldownSeconds, actions }: OverlayProps): TemplateResult {
  const name = i18n.t('cp.coPanelTitle')
  // Empty during the activation itself, as the countdown begins after a success. With 1200 ms left
  // the owner rounds up to 2, which gives "（2s）".
  const seconds = cooldownSeconds > 0 ? `（${cooldownSeconds}s）` : ''
  const isAtWork = awaitedId !== '' || cooldownSeconds > 0
  const refresh = i18n.t('cp.refresh')
  return html`
    <div class="cp-co-toolbar">
      <button class="cp-toolbar-btn cp-co-toggle-panel" type="button" aria-expanded=${isOpen} ?disabled=${isAtWork}
        title=${isAtWork ? `${i18n.t('cp.coAtWork')}${seconds}` : name} @click=${actions.toggle}>${icon('lightbulb', '💡')}${name}</button>
      <button class="cp-toolbar-btn cp-co-new-custom" type="button" @click=${actions.addColor}>${icon('plus', '➕')}${i18n.t('cp.coNewCustom')}</button>
      <button class="cp-toolbar-btn cp-co-capture" type="button" @click=${actions.addCapture}>${icon('app-window', '🖼')}${i18n.t('cp.coWindowCapture')}</button>
      <button class="cp-toolbar-btn btn-icon cp-co-refresh" type="button" title=${refresh} aria-label=${refresh}
        @click=${actions.refresh}>${icon('refresh-cw', '🔄')}</button>
    </div>
  `
}

/** Offers to apply changes that need a reload of the model or a restart of VTube Studio. */
function reloadBanner({ reload: { summary }, isBusy, actions }: OverlayProps): TemplateResult | typeof nothing {
  if (!summary.needsApply) return nothing
  // The mode picks hint and button text as a pair, so both speak of the same operation.
  const restarts = summary.applyMode === 'restart'
  const [hint, button] = restarts ? ['cp.coRestartHint', 'cp.coRestartBtn'] : ['cp.coReloadHint', 'cp.coReloadBtn']
  return html`
    <div class="cp-co-reload-banner">
      ${icon('triangle-alert', '⚠')}${reloadText(i18n.t(hint), restarts)}
      <button class="btn btn-sm cp-co-reload-btn" type="button" ?disabled=${isBusy} @click=${actions.reload}>${i18n.t(button)}</button>
    </div>
  `
}

/**
 * Builds one card. The resource id and type in its data attributes are the same as those that
 * overlayResource gives to workflows, so they have to change together.
 */
function presetCard(preset: ColorOverlayPreset, { activePresetId, awaitedId, actions }: OverlayProps): TemplateResult {
  const { id } = preset
  const name = id === 'builtin_off' ? i18n.t('cp.coOff') : preset.name
  const isActive = id === activePresetId
  // Presets whose id begins with "builtin_" get no delete button. An id such as "win_1" or
  // "custom_1" counts as the user's own.
  const isOwn = !id.startsWith('builtin_')
  // A card can be active and loading at once, when the preset that is already shown is activated
  // again.
  const classes = { 'is-off': id === 'builtin_off', 'is-own': isOwn, active: isActive, 'is-loading': id === awaitedId }
  const remove = i18n.t('cp.delete')
  return html`
    <article class="cp-co-preset-card ${classMap(classes)}" tabindex="0"
      draggable="true" aria-current=${isActive ? 'true' : nothing} data-preset-id=${id} data-wf-resource-id=${id}
      data-wf-resource-type="co_light">
      ${presetIcon(preset)}
      ${shortcutButton({ tabId: 'postfx', type: 'co_light', id, name })}
      <span class="cp-co-name" title=${name}>${name}</span>
      ${
        isOwn
          ? html`<button class="cp-delete-btn cp-delete-btn--corner-right is-bin cp-co-delete-btn" type="button" data-preset-id=${id}
              title=${remove} aria-label=${remove} @click=${() => actions.remove(preset)}>🗑</button>`
          : nothing
      }
    </article>
  `
}

/** Returns the preset's icon, in its own colour. */
function presetIcon({ id, is_static_color, static_color: { r, g, b, a } }: ColorOverlayPreset): TemplateResult {
  if (id === 'builtin_off') return html`<span class="cp-co-tile">${icon('circle', '⭕')}</span>`
  // A captured source has no fixed colour to show, so the tile gets a symbol instead.
  if (!is_static_color) return html`<span class="cp-co-tile is-capture">${icon('monitor', '🖼')}</span>`
  // The channels run from 0 to 1 and CSS wants 0 to 255: 1, 0.5 and 0 become "255 128 0", since
  // 127.5 is rounded up.
  const color = [r, g, b].map(part => Math.round(part * 255)).join(' ')
  // The alpha is used as it is, since CSS takes it from 0 to 1, too. It stays out of the variable,
  // which holds just the three channels.
  const style = `--co-color: ${color}; background: rgb(var(--co-color) / ${a})`
  return html`<span class="cp-co-tile" style=${style}><span class="icon" aria-hidden="true">🎨</span></span>`
}

/**
 * Makes a card work like a button for the keyboard, since browsers send no click for Enter or
 * space on an article. The target must be the card itself: a key on a button inside it bubbles up
 * here as well and must not press the card. Repeats are ignored, so holding a key clicks once.
 */
function pressCard(event: KeyboardEvent): void {
  const card = event.target as HTMLElement
  if (!card.matches('.cp-co-preset-card') || event.repeat || !['Enter', ' '].includes(event.key)) return
  // Otherwise the space key would scroll the page.
  event.preventDefault()
  card.click()
}
