import { html, nothing, type TemplateResult } from 'lit-html'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import { hasDependencyDomain } from '../dependencies.ts'
import { livePresetAuthorNote } from '../details/author-note.ts'
import { publisherDisplayName } from '../publisher-name.ts'
import { presetFolder } from './folders.ts'
import { renderMedia } from './media.ts'
import { type PresetState, primaryButton } from './preset-state.ts'
import { shortText } from './short-text.ts'

/** What a card tells beside the package's own words. */
export interface CardFacts extends PresetState {
  readonly hasCameras: boolean
  /** The user has not saved yet where his own model stands in them. */
  readonly mustPlaceModel: boolean
  readonly hasItemScenes: boolean
  /** Null where the preset does nothing special for the model on stage. */
  readonly modelEffects: 'on' | 'off' | null
  /** Names the key that starts the preset; empty without one. */
  readonly shortcut: string
  /** Text that says why it can only be ended or fetched again; empty for a whole one. */
  readonly trouble: string
}

export function renderCard(preset: LivePresetSummary, facts: CardFacts): TemplateResult {
  const { isBusy, isOnAir } = facts
  const title = preset.title || i18n.t('livePresets.unnamed')
  const publisher = publisherDisplayName(preset)
  return html`
    <article class="live-preset-card ${isOnAir ? 'is-active' : ''} ${isBusy ? 'is-busy' : ''}" aria-busy=${isBusy}
      data-live-preset-id=${preset.livePresetId} data-package-id=${preset.packageId}>
      <button class="live-preset-cover" type="button" data-action="detail" aria-label=${i18n.t('livePresets.coverAria')}>
        ${renderMedia(preset)}${isBusy ? html`<span class="spinner"></span>` : nothing}${tags(preset, facts)}
      </button>
      <div class="live-preset-title-row">
        <div class="live-preset-title" title=${title}>${title}</div>
        ${isOnAir ? html`<span class="badge badge-live">${i18n.t('livePresets.activeBadge')}</span>` : nothing}
      </div>
      ${publisher ? html`<p class="live-preset-publisher">${publisher}</p>` : nothing}
      ${note(preset, facts)}
      <div class="live-preset-actions">${primaryButton(facts)}${facts.trouble ? nothing : furtherActions(facts)}</div>
    </article>
  `
}

function note(preset: LivePresetSummary, { trouble, isDamaged }: CardFacts): TemplateResult {
  const text = trouble ? i18n.t(trouble) : shortText(livePresetAuthorNote(preset) || i18n.t('livePresets.noNote'), 72)
  return html`<p class="live-preset-note ${isDamaged ? 'danger-text' : ''}">${text}</p>`
}

/** What a click may cost is read before the click. */
function tags(preset: LivePresetSummary, { mustPlaceModel }: CardFacts): TemplateResult {
  const folder = presetFolder(preset).name
  const tag = (className: string, text: string) => html`<span class="live-preset-tag ${className}">${text}</span>`
  return html`
    <span class="live-preset-tags">
      ${folder ? tag('is-folder', folder) : nothing}
      ${hasDependencyDomain(preset, 'backgrounds') ? tag('is-restart', i18n.t('livePresets.restartHint')) : nothing}
      ${mustPlaceModel ? tag('is-camera', i18n.t('livePresets.cameraRebind')) : nothing}
    </span>
  `
}

function furtherActions(facts: CardFacts): TemplateResult {
  const { isBusy, hasCameras, hasItemScenes } = facts
  const button = (action: string, sign: TemplateResult, label: string, rests = isBusy) => html`
    <button class="cp-action-btn" type="button" data-action=${action} title=${label} aria-label=${label} .inert=${rests}>${sign}</button>
  `
  return html`
    ${hasCameras ? button('rebind-camera', icon('person-standing', '📷'), i18n.t('livePresets.rebindCamera')) : nothing}
    ${hasItemScenes ? button('calibrate-items', icon('puzzle', '🧩'), i18n.t('livePresets.calibrateItems')) : nothing}
    ${modelEffectsButton(facts)}
    ${shortcutButton(facts)}
    ${button('detail', icon('info', 'ℹ'), i18n.t('livePresets.detail'), false)}
    ${button('edit', icon('pencil', '✏️'), i18n.t('livePresets.importEdit'))}
  `
}

function modelEffectsButton({ modelEffects, isBusy, isOnAir }: CardFacts): TemplateResult | typeof nothing {
  if (modelEffects === null) return nothing
  const isOn = modelEffects === 'on'
  const label = i18n.t(isOn ? 'livePresets.modelEffectsOn' : 'livePresets.modelEffectsOff')
  const title = `${label}\n${i18n.t('livePresets.modelEffectsHint')}`
  return html`
    <button class="cp-action-btn" type="button" data-action="toggle-model-effects" title=${title} aria-label=${label}
      aria-pressed=${isOn} ?disabled=${isBusy || isOnAir}>${icon('palette', '🎨')}</button>
  `
}

function shortcutButton({ shortcut, isBusy }: CardFacts): TemplateResult {
  const title = [i18n.t('workflow.shortcutTitle'), ...(shortcut ? [shortcut] : [])].join(': ')
  return html`
    <button class="cp-action-btn cp-card-shortcut-btn ${shortcut ? 'is-bound' : ''}" type="button" data-action="shortcut"
      title=${title} aria-label=${title} .inert=${isBusy}
    >${shortcut ? html`<span class="cp-card-shortcut-label">${shortcut}</span>` : icon('keyboard', '⌨')}</button>
  `
}

/** In the place of a card that is still to come. */
export function cardSkeleton(): TemplateResult {
  return html`
    <article class="live-preset-card" aria-hidden="true">
      <div class="live-preset-cover skeleton"></div>
      <div class="live-preset-title-row"><div class="skeleton"></div></div>
      <div class="live-preset-actions"><div class="btn skeleton"></div></div>
    </article>
  `
}
