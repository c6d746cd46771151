/*
 * Builds the model and resource card samples that the component gallery shows. modelCards and
 * resourceCards each return a whole grid and leave the shared layout to a private builder,
 * modelCard or resourceCard. Cards that differ too far from that layout, such as the corrupted
 * model and the add button, are written out in place. Nothing here keeps state or handles clicks,
 * so the buttons are for looks only.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../components/icon.ts'
import { skeletonCards } from '../components/skeleton-cards.ts'

export function modelCards(): TemplateResult {
  // The corrupted card is written by hand because modelCard draws the launch and reset buttons on
  // every card, and this one has neither. One skeleton card is enough to show the loading state.
  return html`
    <div class="cards">
      ${modelCard({ name: 'Mochi', art: 'mochi', badge: html`<span class="model-type-badge encrypted">Launcher Model</span>` })}
      ${modelCard({
        name: 'Kohaku Summer Festival',
        art: 'kohaku',
        kind: 'is-live',
        badge: html`<span class="model-type-badge encrypted">Launcher Model</span>`,
      })}
      ${modelCard({ name: 'rig_test_04', badge: html`<span class="model-type-badge plain">VTS Model</span>` })}
      <article class="model-card model-corrupted">
        <div class="model-card-head">
          <div class="model-icon-wrap model-icon-placeholder"><span>!</span></div>
          <div class="model-card-main">
            <div class="model-title-row">
              <span class="model-name">aurora_v2.dat</span><span class="model-type-badge danger">Corrupted</span>
            </div>
            <div class="model-info danger-text">File corrupted<br />Please download and install it again</div>
          </div>
        </div>
      </article>
      ${skeletonCards()[0]}
    </div>
  `
}

interface ModelSample {
  readonly name: string
  /**
   * Without it the card shows the VTS placeholder. With 'mochi' the picture comes from
   * art/mochi.svg.
   */
  readonly art?: string
  /**
   * A class added to the card. modelCard also compares it with 'is-live' as a whole, so a second
   * class in the same string would lose the Model Loaded badge.
   */
  readonly kind?: string
  /**
   * A template and not a string, because lit-html would show markup in a string as plain text.
   */
  readonly badge: TemplateResult
}

function modelCard({ name, art, kind = '', badge }: ModelSample): TemplateResult {
  return html`
    <article class="model-card ${kind}">
      <div class="model-card-head">
        ${
          art
            ? html`<div class="model-icon-wrap"><img class="model-icon-img" src="art/${art}.svg" alt="" /></div>`
            : html`<div class="model-icon-wrap model-icon-placeholder"><span>VTS</span></div>`
        }
        <div class="model-card-main">
          <div class="model-title-row"><span class="model-name">${name}</span>${badge}</div>
          <div class="model-info"><span>Model: ${name}</span></div>
        </div>
        ${kind === 'is-live' ? html`<span class="badge badge-live">Model Loaded</span>` : nothing}
      </div>
      <div class="model-actions">
        <button class="btn btn-primary btn-launch" type="button"><span class="icon">▶</span> Launch</button>
        <button class="btn btn-outline-secondary btn-sm btn-reset" type="button" title="Reset"><span class="icon">↻</span> Reset</button>
      </div>
    </article>
  `
}

export function resourceCards(): TemplateResult {
  return html`
    <div class="cards">
      ${resourceCard('Angry', 'angry.exp3.json')}
      ${resourceCard('Blush', 'blush_soft.exp3.json', 'active')}
      ${resourceCard('Being dragged', 'tears.exp3.json', 'cp-card-reordering')}
      ${resourceCard('Takes this place', 'wink.exp3.json', 'cp-card-reorder-over')}
      ${resourceCard('Festival props', '6 expressions', 'cp-folder-card')}
      <button class="cp-card cp-add-card" type="button">
        ${icon('plus', '+')}
        <span class="cp-card-name">Add Item</span>
        <span class="cp-card-file">Import zip or images</span>
      </button>
    </div>
  `
}

/**
 * The state is a class name put beside cp-card. It changes no markup, so the look of each state
 * rests on the styles alone.
 */
function resourceCard(name: string, file: string, state = ''): TemplateResult {
  return html`
    <article class="cp-card ${state}" tabindex="0">
      <div class="cp-card-name">${name}</div>
      <div class="cp-card-file">${file}</div>
      <div class="cp-card-keys">
        <span class="cp-shortcut-tag">Alt</span><span class="cp-shortcut-tag plus">+</span><span class="cp-shortcut-tag">1</span>
      </div>
      <div class="cp-card-actions">
        <button class="cp-favorite-btn" type="button" title="Favorite"><span class="icon">☆</span></button>
        <button class="cp-action-btn" type="button" title="Edit Alias">${icon('pencil', '✏')}</button>
        <button class="cp-action-btn" type="button" title="Edit Shortcut">${icon('keyboard', '⌨')}</button>
      </div>
    </article>
  `
}
