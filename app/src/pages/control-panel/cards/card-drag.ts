import { renderNames } from '../../../components/lazy-list.ts'
import type { CardKind } from '../tab-definitions.ts'
import { selectorOf } from './card-kind.ts'
import { type CardSpot, type Drop, dropBetween } from './drop.ts'

const scopeType = 'application/x-cp-card-reorder-scope'
const idType = 'application/x-cp-card-reorder-id'
const folderType = 'application/x-folder-id'

interface DraggedCard {
  readonly scope: string
  readonly spot: CardSpot
  readonly element: HTMLElement
}

/** The card that is dragged or was cut. All tabs share it, since only one card can be dragged at a time. */
let draggedCard: DraggedCard | null = null

export interface DropReceiver {
  hasOpenFolder(): boolean
  /** `shownIds`: ids of the visible cards in display order. */
  drop(drop: Drop, cardId: string, targetId: string, shownIds: readonly string[]): void
}

/**
 * Moves cards by mouse or by Ctrl+X and Ctrl+V, and clicks them by Enter. Listens to the element around the grids, so
 * redraws need no new listeners.
 */
export class CardDragHandler implements EventListenerObject {
  readonly #kind: CardKind
  readonly #receiver: DropReceiver
  #highlighted: HTMLElement | null = null

  constructor(kind: CardKind, receiver: DropReceiver) {
    this.#kind = kind
    this.#receiver = receiver
  }

  handleEvent(event: Event): void {
    const area = event.currentTarget as HTMLElement
    if (event instanceof KeyboardEvent) this.#handleKey(event, area)
    else if (event instanceof DragEvent) this.#handleDrag(event, area)
  }

  #handleDrag(event: DragEvent, area: HTMLElement): void {
    const card = cardAt(event.target)
    if (event.type === 'dragstart') this.#startDrag(event, card)
    else if (event.type === 'dragend') this.#endDrag()
    else if (event.type === 'dragleave')
      this.#highlight(cardAt(event.relatedTarget) === this.#highlighted ? this.#highlighted : null)
    else if (!card || !isCardDrag(event) || !this.#dropOn(card)) this.#highlight(null)
    else {
      event.preventDefault()
      if (event.type === 'drop') this.#dropCard(card, area, event)
      else this.#highlight(card)
    }
  }

  #startDrag({ dataTransfer }: DragEvent, element: HTMLElement | null): void {
    if (!this.#pickUp(element) || !dataTransfer || !draggedCard) return
    const { spot, scope } = draggedCard
    const data =
      spot.kind === 'folder'
        ? { [folderType]: spot.id }
        : { 'text/plain': spot.id, [scopeType]: scope, [idType]: spot.id }
    dataTransfer.effectAllowed = 'copyMove'
    for (const [type, value] of Object.entries(data)) dataTransfer.setData(type, value)
  }

  #pickUp(element: HTMLElement | null): boolean {
    this.#endDrag()
    const spot = element && this.#spotOf(element)
    if (!spot) return false
    draggedCard = { scope: scopeOf(this.#kind), spot, element }
    element.classList.add('cp-card-reordering')
    return true
  }

  #endDrag(): void {
    draggedCard?.element.classList.remove('cp-card-reordering')
    draggedCard = null
    this.#highlight(null)
  }

  #dropCard(target: HTMLElement, area: HTMLElement, event: Event): void {
    renderNames()
    const drop = this.#dropOn(target)
    const [card, targetSpot] = [draggedCard?.spot, this.#spotOf(target)]
    this.#endDrag()
    if (!drop || !card || !targetSpot) return
    event.stopPropagation()
    const cards = area.querySelectorAll<HTMLElement>(`.cp-card${selectorOf(this.#kind)}`)
    this.#receiver.drop(drop, card.id, targetSpot.id, [...cards].map(this.#idOf))
  }

  #dropOn(target: HTMLElement): Drop | null {
    const spot = this.#spotOf(target)
    if (!draggedCard || draggedCard.scope !== scopeOf(this.#kind) || !spot) return null
    return dropBetween(draggedCard.spot, spot, this.#receiver.hasOpenFolder())
  }

  #highlight(target: HTMLElement | null): void {
    if (target === this.#highlighted) return
    this.#highlighted?.classList.remove('cp-card-reorder-over', 'drag-over')
    target?.classList.add(isFolder(target) ? 'drag-over' : 'cp-card-reorder-over')
    this.#highlighted = target
  }

  /** Null for cards without an id, such as the card that adds new ones. */
  #spotOf(element: HTMLElement): CardSpot | null {
    const { folderId } = element.dataset
    const isInside = element.closest('.cp-grid-section-folder-inside') !== null
    if (folderId) return { kind: 'folder', id: folderId, isInside }
    const id = this.#idOf(element)
    return id ? { kind: 'item', id, isInside } : null
  }

  #idOf = (element: HTMLElement): string => element.dataset[this.#kind.idKey] ?? ''

  #handleKey(event: KeyboardEvent, area: HTMLElement): void {
    const card = event.target as HTMLElement
    if (!card.matches('article.cp-card') || event.defaultPrevented) return
    if (!this.#runShortcut(event, card, area)) return
    event.preventDefault()
    event.stopPropagation()
  }

  #runShortcut(event: KeyboardEvent, card: HTMLElement, area: HTMLElement): boolean {
    const { key, ctrlKey, metaKey, altKey } = event
    const letter = (ctrlKey || metaKey) && !altKey ? key.toLowerCase() : ''
    if (letter === 'x') return this.#pickUp(card)
    if (letter === 'v' && this.#dropOn(card)) this.#dropCard(card, area, event)
    else if (altKey && key in steps) this.#move(card, steps[key as keyof typeof steps], area, event)
    else if (key === 'Escape' && draggedCard) this.#endDrag()
    else if (letter === '' && [' ', 'Enter'].includes(key) && !event.repeat) card.click()
    else return false
    return true
  }

  #move(card: HTMLElement, step: number, area: HTMLElement, event: Event): void {
    renderNames()
    const cards = [...(card.closest('.cp-grid-section')?.querySelectorAll<HTMLElement>('.cp-card') ?? [])]
    const neighbour = cards[cards.indexOf(card) + step]
    // Next to a folder, the card is the first or last of its kind. Moving it on would put it into the folder
    if (!neighbour || isFolder(neighbour) !== isFolder(card) || !this.#pickUp(card)) return
    this.#dropCard(neighbour, area, event)
    document.activeElement?.scrollIntoView({ block: 'nearest' })
  }
}

function isFolder({ dataset }: HTMLElement): boolean {
  return dataset.folderId !== undefined
}

/** With Alt, these keys move a card by one position. */
const steps = { ArrowLeft: -1, ArrowRight: 1 }

/**
 * Whether a card is being dragged, not a file. `draggedCard` doesn't tell: it may be a card that was cut, or one that
 * has left the page.
 */
function isCardDrag({ dataTransfer }: DragEvent): boolean {
  return dataTransfer?.types.some(type => type === idType || type === folderType) ?? false
}

/** True if a card is dropped in its own grid, where the drop only changes the order. */
export function isInternalCardReorderDrop(event: DragEvent): boolean {
  // Browsers hide the data of a drag until the drop
  const scope =
    isCardDrag(event) && draggedCard?.spot.kind === 'item' ? draggedCard.scope : event.dataTransfer?.getData(scopeType)
  const grid = (event.target as Element | null)?.closest?.<HTMLElement>('[data-cp-reorder-scope]')
  return Boolean(scope) && grid?.dataset.cpReorderScope === scope
}

export function scopeOf({ tabId, idKey }: CardKind): string {
  return `${tabId}:${idKey}`
}

function cardAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element | null)?.closest?.<HTMLElement>('.cp-card') ?? null
}
