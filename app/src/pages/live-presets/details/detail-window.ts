/*
 * Shows one preset's details in a modal window and keeps the open window in a module variable, so
 * that it can be closed from anywhere. The view is built from the preset and the facts passed on
 * opening. Clicks bubble up to one handler on the dialog, which finds the button, closes the
 * window and only then hands the button's action to the caller. Pictures have listeners of their
 * own, which open the media viewer while the window stays open.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { recordOf } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { icon } from '../../../components/icon.ts'
import { Modal } from '../../../components/modal.ts'
import { i18n } from '../../../services/i18n.ts'
import { hasDependencyDomain } from '../dependencies.ts'
import { publisherDisplayName } from '../publisher-name.ts'
import { fileUrl, pickMedia, renderMedia } from '../view/media.ts'
import type { CardFacts } from '../view/preset-card.ts'
import { primaryButton } from '../view/preset-state.ts'
import { livePresetAuthorNote } from './author-note.ts'
import { renderDependency } from './dependency-row.ts'
import { closeMediaViewer, openMediaViewer } from './media-viewer.ts'
import { renderNote } from './note-row.ts'
import { notesOf } from './preset-notes.ts'

let openWindow: Modal<void> | null = null

/**
 * Opens a preset's details. `act` gets the action of the button that closed the window. `facts` are not updated while
 * it is open.
 */
export function openDetail(preset: LivePresetSummary, facts: CardFacts, act: (action: string) => void): void {
  // The variable has room for one window, so an earlier one must be closed before its reference is
  // overwritten. Otherwise `closeDetail` could no longer reach it.
  closeDetail()
  const modal = new Modal<void>({
    layer: 'modal',
    className: 'live-preset-window',
    closedBy: 'click',
    content: () => detailView(preset, facts, event => followClick(event, act)),
  })
  openWindow = modal
  // Not awaited, because the user's choice reaches the caller through `act` and not through the
  // window's result.
  void modal.open()
  // Presets without a video have no such element, and then this does nothing.
  modal.element.querySelector('video')?.toggleAttribute('autoplay', true)
}

/** Closes the details, whichever page has opened them. */
export function closeDetail(): void {
  // The viewer can have been opened from this window, so it goes too, even if no details are open.
  closeMediaViewer()
  openWindow?.close()
  openWindow = null
}

function followClick({ target }: Event, act: (action: string) => void): void {
  // `closest` starts at the clicked element and climbs, so a click on the icon inside a button
  // still finds the button. The picture buttons have neither attribute, so clicking them doesn't
  // close the window.
  const button = (target as Element).closest<HTMLElement>('[data-action], [data-close-live-preset]')
  if (!button) return
  // Closing comes first, so that details which the action itself opens aren't closed again by this
  // call. The close button has no `data-action`, so for it nothing more happens.
  closeDetail()
  if (button.dataset.action) act(button.dataset.action)
}

function detailView(preset: LivePresetSummary, facts: CardFacts, followClick: (event: Event) => void): TemplateResult {
  const title = preset.title || i18n.t('livePresets.unnamed')
  const kicker = publisherDisplayName(preset, 'livePresets.officialKicker') || i18n.t('livePresets.officialKicker')
  const view = (path: string, name: string) =>
    openMediaViewer({ url: fileUrl(path), type: 'image', title: name || title })
  const needs = preset.dependencyAssets.map(renderDependency)
  const notes = notesOf(preset).map(note => renderNote(note, view))
  return html`
    <div class="dialog live-preset-detail" tabindex="-1" @click=${followClick}>
      ${renderDetailMedia(preset)}
      <div class="live-preset-detail-panel">
        <header class="live-preset-detail-head">
          <div><p class="live-preset-detail-kicker">${kicker}</p><h2 class="dialog-title">${title}</h2></div>
          <button class="btn btn-ghost btn-icon" type="button" data-close-live-preset aria-label=${i18n.t('dialog.close')}
          >${icon('x', '×')}</button>
        </header>
        <div class="live-preset-detail-tags">${tags(preset, facts)}</div>
        <section class="live-preset-about">
          <h3>${i18n.t('livePresets.authorNoteTitle')}</h3>
          <p>${livePresetAuthorNote(preset) || i18n.t('livePresets.noDescription')}</p>
        </section>
        <section class="live-preset-needs">
          <h3>${i18n.t('livePresets.dependencyList')}</h3>${list(needs, 'livePresets.noDependencies')}
        </section>
        <section class="live-preset-notes">
          <h3>${i18n.t('livePresets.notesTitle')}</h3>${list(notes, 'livePresets.noNote')}
        </section>
        <footer class="dialog-buttons">${primaryButton(facts)}${facts.problem ? nothing : furtherButtons(facts)}</footer>
      </div>
    </div>
  `
}

function renderDetailMedia(preset: LivePresetSummary): TemplateResult {
  const media = pickMedia(preset)
  // Without an address there is nothing to enlarge, so the media is shown in a plain element
  // instead of a button.
  if (!media.url) return html`<div class="live-preset-detail-media">${renderMedia(preset)}</div>`
  const title = preset.title || i18n.t('livePresets.coverAlt')
  return html`
    <button class="live-preset-detail-media" type="button" aria-label=${i18n.t('livePresets.openMediaPreview')}
      @click=${() => openMediaViewer({ ...media, title })}>${renderMedia(preset)}</button>
  `
}

function tags(preset: LivePresetSummary, { mustSaveCameras }: CardFacts): readonly (TemplateResult | typeof nothing)[] {
  const needsExpressions = Boolean(recordOf(preset.compatibility).requiresExpressionRebind)
  // Each pair holds a condition and the text key of its badge. If only the cameras must be saved,
  // the conditions are false, true, false, and the row gets just the middle badge.
  return [
    [hasDependencyDomain(preset, 'backgrounds'), 'livePresets.restartHint'] as const,
    [mustSaveCameras, 'livePresets.cameraNeedsRebind'] as const,
    [needsExpressions, 'livePresets.expressionConfirm'] as const,
  ].map(([isTrue, text]) => (isTrue ? html`<span class="badge">${i18n.t(text)}</span>` : nothing))
}

function list(rows: readonly TemplateResult[], noneText: string): TemplateResult {
  return rows.length > 0 ? html`<ul class="live-preset-list">${rows}</ul>` : html`<p>${i18n.t(noneText)}</p>`
}

/** Returns the buttons beside the main one. Hidden while the preset is being prepared. */
function furtherButtons({ isBusy, hasCameras, hasItemScenes }: CardFacts): TemplateResult | typeof nothing {
  if (isBusy) return nothing
  // The action's name goes into `data-action`, where `followClick` reads it, so these buttons need
  // no listeners. A new action must also be known to the caller's `act`.
  const button = (action: string, text: string, className = '') => html`
    <button class="btn ${className}" type="button" data-action=${action}>${i18n.t(text)}</button>
  `
  return html`
    ${hasCameras ? button('rebind-camera', 'livePresets.rebindCamera') : nothing}
    ${hasItemScenes ? button('calibrate-items', 'livePresets.calibrateItems') : nothing}
    ${button('edit', 'livePresets.importEdit', 'btn-ghost')}
  `
}
