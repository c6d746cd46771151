/*
 * Draws the models page's list into one element: either the cards or a message that stands in for
 * them. The caller hands over the whole content each time, and lit-html updates what is already
 * there. Long lists are drawn in growing portions, each step setting a timer for the next. The
 * content, the number of cards drawn and that timer are the state shared between the steps, and
 * every drawing first cancels the timer, so that two chains never run side by side.
 */
import { html, render, type TemplateResult } from 'lit-html'
import { emptyState } from '../../components/empty-state.ts'
import { icon } from '../../components/icon.ts'
import { lazyBlock } from '../../components/lazy-list.ts'
import { skeletonCards } from '../../components/skeleton-cards.ts'
import { i18n } from '../../services/i18n.ts'
import { vtsProblemView } from '../../vts-away/vts-away.ts'
import { cardStates, type Stage } from './card-state.ts'
import type { Entries } from './catalog-cache.ts'
import { type CardOf, modelCard, modelSections } from './models-renderers.ts'

/**
 * `show` decides which other members exist: a reason comes with a failure alone, models and their
 * stage with a list of models.
 */
export type ListContent =
  | { readonly show: 'scanning' | 'no-folder' | 'nothing' }
  | { readonly show: 'failure'; readonly reason: string }
  | { readonly show: 'models'; readonly models: Entries; readonly stage: Stage }

/**
 * Both are handed on as bare functions, detached from their object, so an implementation must not
 * rely on `this`.
 */
export interface ListActions {
  selectFolder(): void
  refresh(): void
}

/** Enough cards to fill a window. A longer list gets as many more in each frame. */
const cardsPerFrame = 24
const frameMs = 16

export class ModelList {
  readonly #element: HTMLElement
  readonly #actions: ListActions
  #content: ListContent = { show: 'scanning' }
  #cardsDrawn = 0
  #nextCards: ReturnType<typeof setTimeout> | undefined

  constructor(element: HTMLElement, actions: ListActions) {
    this.#element = element
    this.#actions = actions
  }

  draw(content: ListContent): void {
    this.#content = content
    // A redraw keeps at least as many cards as are there already, or the list would shrink under
    // the user. With 48 cards drawn it starts at 48, not at 24.
    if (content.show === 'models') this.#drawCards(Math.max(this.#cardsDrawn, cardsPerFrame))
    else this.#drawMessage(content)
  }

  #drawCards(count: number): void {
    clearTimeout(this.#nextCards)
    if (this.#content.show !== 'models') return
    // Read anew in each step, so a later portion uses the newest content.
    const { models, stage } = this.#content
    const stateOf = cardStates(models, stage)
    const cardOf: CardOf = (entry, flags) => lazyBlock(block => modelCard(entry, flags, stateOf(entry), block), 1)
    render(modelSections(models, count, cardOf), this.#element)
    // Never more than there are models. For 30 models the steps ask for 24 and 48, and the count
    // ends at 30.
    this.#cardsDrawn = Math.min(count, models.length)
    // `requestAnimationFrame` would render them in the same frame as the first ones
    if (count < models.length) this.#nextCards = setTimeout(() => this.#drawCards(count + cardsPerFrame), frameMs)
  }

  #drawMessage(content: Exclude<ListContent, { show: 'models' }>): void {
    clearTimeout(this.#nextCards)
    // The cards are gone from the element, so the next list starts again with a first portion.
    this.#cardsDrawn = 0
    render(this.#message(content), this.#element)
  }

  #message(content: Exclude<ListContent, { show: 'models' }>): TemplateResult {
    const refresh = html`
      <button class="btn" type="button" @click=${this.#actions.refresh}>
        ${icon('refresh-cw', '🔄')}${i18n.t('models.refresh')}
      </button>
    `
    switch (content.show) {
      case 'scanning':
        return html`
          <p class="model-scanning" role="status">${i18n.t('models.scanning')}</p>
          ${skeletonCards()}
        `
      case 'no-folder':
        return vtsProblemView('missing', this.#actions.selectFolder)
      case 'nothing':
        return emptyState({ message: i18n.t('models.noModelsHint'), action: refresh })
      case 'failure':
        return emptyState({
          isError: true,
          message: i18n.t('models.loadFailed', { reason: content.reason }),
          action: refresh,
        })
    }
  }
}
