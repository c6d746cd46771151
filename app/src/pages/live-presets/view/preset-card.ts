/*
 * Builds the HTML of one preset's card from the package's own texts and from facts that the caller
 * has worked out. The card holds no state and no listeners: its buttons only carry a
 * `data-action`, and the article carries the ids by which a click is traced back to the preset. A
 * problem replaces the author's note and removes the smaller buttons, while the main button stays
 * in each case.
 */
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

/** State that a card shows beside the package's own texts. */
export interface CardFacts extends PresetState {
  /**
   * Decides whether the card offers to bind the cameras again. The tag on the cover depends on
   * `mustSaveCameras` instead.
   */
  readonly hasCameras: boolean
  /** True if the user hasn't saved the preset's cameras for their own model yet. */
  readonly mustSaveCameras: boolean
  readonly hasItemScenes: boolean
  /** Null if the preset has no special effects for the current model. */
  readonly modelEffects: 'on' | 'off' | null
  /** Label of the preset's shortcut. Empty if there is none. */
  readonly shortcut: string
  /** Key of the text that says why the preset can't be started. Empty if it can. */
  readonly problem: string
}

/**
 * Both ids are written to the article because the screen compares the two when it looks up the
 * preset of a clicked button. The cover is itself a button for the details and isn't made inert,
 * so it still works while the preset is being prepared.
 */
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
      <div class="live-preset-actions">${primaryButton(facts)}${facts.problem ? nothing : furtherActions(facts)}</div>
    </article>
  `
}

/**
 * Shows why the preset can't be started, otherwise the author's note, otherwise a standard text.
 * The limit of 72 is passed for notes only; a problem is shown in full.
 */
function note(preset: LivePresetSummary, { problem, isDamaged }: CardFacts): TemplateResult {
  const text = problem ? i18n.t(problem) : shortText(livePresetAuthorNote(preset) || i18n.t('livePresets.noNote'), 72)
  return html`<p class="live-preset-note ${isDamaged ? 'danger-text' : ''}">${text}</p>`
}

/** Shows on the cover what starting the preset requires, such as a restart of VTube Studio. */
function tags(preset: LivePresetSummary, { mustSaveCameras }: CardFacts): TemplateResult {
  // Only the folder's name is shown. A folder that has an id but no name gets no tag, although the
  // filter still lists it under its id.
  const folder = presetFolder(preset).name
  const tag = (className: string, text: string) => html`<span class="live-preset-tag ${className}">${text}</span>`
  return html`
    <span class="live-preset-tags">
      ${folder ? tag('is-folder', folder) : nothing}
      ${hasDependencyDomain(preset, 'backgrounds') ? tag('is-restart', i18n.t('livePresets.restartHint')) : nothing}
      ${mustSaveCameras ? tag('is-camera', i18n.t('livePresets.cameraRebind')) : nothing}
    </span>
  `
}

function furtherActions(facts: CardFacts): TemplateResult {
  const { isBusy, hasCameras, hasItemScenes } = facts
  // Buttons are inert while the preset is busy unless the caller says otherwise. Details pass
  // `false`, which matches `followPresetAction`: it lets `detail` through for a busy preset.
  const button = (action: string, iconView: TemplateResult, label: string, isInert = isBusy) => html`
    <button class="cp-action-btn" type="button" data-action=${action} title=${label} aria-label=${label} .inert=${isInert}>${iconView}</button>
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

/**
 * Null means that there is nothing to switch, so the button is left out rather than shown as off.
 * It is also disabled on air, where `toggleLivePresetModelEffects` would only show a warning.
 */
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
  // Joining a list avoids a dangling separator: with the shortcut `Ctrl+1` the title ends in `:
  // Ctrl+1`, without one it is just the text.
  const title = [i18n.t('workflow.shortcutTitle'), ...(shortcut ? [shortcut] : [])].join(': ')
  return html`
    <button class="cp-action-btn cp-card-shortcut-btn ${shortcut ? 'is-bound' : ''}" type="button" data-action="shortcut"
      title=${title} aria-label=${title} .inert=${isBusy}
    >${shortcut ? html`<span class="cp-card-shortcut-label">${shortcut}</span>` : icon('keyboard', '⌨')}</button>
  `
}

/** Placeholder for a card that is still loading. */
export function cardSkeleton(): TemplateResult {
  // Uses the classes of a real card so that the styles for its layout apply here too. It has no
  // ids and no `data-action`, so a click on it leads to no preset, and `aria-hidden` keeps it from
  // screen readers.
  return html`
    <article class="live-preset-card" aria-hidden="true">
      <div class="live-preset-cover skeleton"></div>
      <div class="live-preset-title-row"><div class="skeleton"></div></div>
      <div class="live-preset-actions"><div class="btn skeleton"></div></div>
    </article>
  `
}
