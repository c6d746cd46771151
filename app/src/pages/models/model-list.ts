import { html, nothing, render, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import type { ModelCatalogEntry } from '../../../bridge/models.ts'
import { emptyState } from '../../components/empty-state.ts'
import { icon } from '../../components/icon.ts'
import { i18n } from '../../services/i18n.ts'
import { cardToCome, modelCard } from './model-cards.ts'

export type ListContent =
  | { readonly show: 'scanning' | 'no-folder' | 'nothing' }
  | { readonly show: 'failure'; readonly reason: string }
  | { readonly show: 'models'; readonly models: readonly ModelCatalogEntry[]; readonly live?: ModelCatalogEntry }

export interface ListActions {
  selectFolder(): void
  refresh(): void
}

/** A window full of cards is drawn in one frame, and of a long list so many more in each that follows. */
const cardsPerFrame = 24

export class ModelList {
  readonly #element: HTMLElement
  readonly #actions: ListActions
  #content: ListContent = { show: 'scanning' }
  #cardsDrawn = 0
  #nextFrame = 0

  constructor(element: HTMLElement, actions: ListActions) {
    this.#element = element
    this.#actions = actions
  }

  draw(content: ListContent): void {
    this.#content = content
    if (content.show === 'models') this.#drawCards(Math.max(this.#cardsDrawn, cardsPerFrame))
    else this.#drawMessage(content)
  }

  #drawCards(count: number): void {
    cancelAnimationFrame(this.#nextFrame)
    if (this.#content.show !== 'models') return
    const { models, live } = this.#content
    const encrypted = models.filter(entry => entry.source_type !== 'plain')
    const plain = models.filter(entry => entry.source_type === 'plain')
    const section = (title: string, kind: string, entries: readonly ModelCatalogEntry[]) =>
      entries.length === 0
        ? nothing
        : html`
            <h2 class="model-section-title ${kind}"><span>${title}</span></h2>
            ${repeat(
              entries,
              entry => entry.path || entry,
              entry => modelCard(entry, entry === live),
            )}
          `
    render(
      html`
        ${section(i18n.t('models.encryptedSection'), 'primary', encrypted.slice(0, count))}
        ${section(i18n.t('models.vtsSection'), 'secondary', plain.slice(0, Math.max(0, count - encrypted.length)))}
      `,
      this.#element,
    )
    this.#cardsDrawn = Math.min(count, models.length)
    if (count < models.length) this.#nextFrame = requestAnimationFrame(() => this.#drawCards(count + cardsPerFrame))
  }

  #drawMessage(content: Exclude<ListContent, { show: 'models' }>): void {
    cancelAnimationFrame(this.#nextFrame)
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
          <h2 class="model-section-title" role="status"><span>${i18n.t('models.scanning')}</span></h2>
          ${Array.from({ length: 6 }, cardToCome)}
        `
      case 'no-folder':
        return emptyState({
          icon: 'folder-search',
          message: i18n.t('models.pleaseSetVts'),
          action: html`
            <button class="btn" type="button" @click=${this.#actions.selectFolder}>
              ${icon('folder-open', '📂')}${i18n.t('models.selectVts')}
            </button>
          `,
        })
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
