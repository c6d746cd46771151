import { nameAll } from '../../../components/while-near.ts'
import type { CardKind } from '../tab-definitions.ts'
import { selectorOf } from './card-kind.ts'
import { type CardSpot, type Drop, dropOf } from './drop.ts'

const scopeType = 'application/x-cp-card-reorder-scope'
const idType = 'application/x-cp-card-reorder-id'
const folderType = 'application/x-folder-id'

interface HeldCard {
  readonly scope: string
  readonly spot: CardSpot
  readonly element: HTMLElement
}

/** There is one mouse, so at most one card of all tabs is in the air. */
let held: HeldCard | null = null

export interface DropReceiver {
  hasOpenFolder(): boolean
  /** `shownIds`: the cards as they stand on the page. */
  drop(drop: Drop, cardId: string, targetId: string, shownIds: readonly string[]): void
}

/**
 * Lets the user take cards and put them elsewhere, with the mouse or with Ctrl+X and Ctrl+V, and press them with Enter.
 * It listens at the element around the grids, whatever is drawn inside.
 */
export class CardHands implements EventListenerObject {
  readonly #kind: CardKind
  readonly #receiver: DropReceiver
  #marked: HTMLElement | null = null

  constructor(kind: CardKind, receiver: DropReceiver) {
    this.#kind = kind
    this.#receiver = receiver
  }

  handleEvent(event: Event): void {
    const area = event.currentTarget as HTMLElement
    if (event instanceof KeyboardEvent) this.#press(event, area)
    else if (event instanceof DragEvent) this.#drag(event, area)
  }

  #drag(event: DragEvent, area: HTMLElement): void {
    const card = cardAt(event.target)
    if (event.type === 'dragstart') this.#lift(event, card)
    else if (event.type === 'dragend') this.#letGo()
    else if (event.type === 'dragleave') this.#mark(cardAt(event.relatedTarget) === this.#marked ? this.#marked : null)
    else if (!card || !carriesCard(event) || !this.#dropOn(card)) this.#mark(null)
    else {
      event.preventDefault()
      if (event.type === 'drop') this.#put(card, area, event)
      else this.#mark(card)
    }
  }

  #lift({ dataTransfer }: DragEvent, element: HTMLElement | null): void {
    if (!this.#take(element) || !dataTransfer || !held) return
    const { spot, scope } = held
    const data =
      spot.kind === 'folder'
        ? { [folderType]: spot.id }
        : { 'text/plain': spot.id, [scopeType]: scope, [idType]: spot.id }
    dataTransfer.effectAllowed = 'copyMove'
    for (const [type, value] of Object.entries(data)) dataTransfer.setData(type, value)
  }

  #take(element: HTMLElement | null): boolean {
    this.#letGo()
    const spot = element && this.#spotOf(element)
    if (!spot) return false
    held = { scope: scopeOf(this.#kind), spot, element }
    element.classList.add('cp-card-reordering')
    return true
  }

  #letGo(): void {
    held?.element.classList.remove('cp-card-reordering')
    held = null
    this.#mark(null)
  }

  #put(target: HTMLElement, area: HTMLElement, event: Event): void {
    nameAll()
    const drop = this.#dropOn(target)
    const [card, place] = [held?.spot, this.#spotOf(target)]
    this.#letGo()
    if (!drop || !card || !place) return
    event.stopPropagation()
    const cards = area.querySelectorAll<HTMLElement>(`.cp-card${selectorOf(this.#kind)}`)
    this.#receiver.drop(drop, card.id, place.id, [...cards].map(this.#idOf))
  }

  #dropOn(target: HTMLElement): Drop | null {
    const spot = this.#spotOf(target)
    if (!held || held.scope !== scopeOf(this.#kind) || !spot) return null
    return dropOf(held.spot, spot, this.#receiver.hasOpenFolder())
  }

  #mark(target: HTMLElement | null): void {
    if (target === this.#marked) return
    this.#marked?.classList.remove('cp-card-reorder-over', 'drag-over')
    target?.classList.add(isFolder(target) ? 'drag-over' : 'cp-card-reorder-over')
    this.#marked = target
  }

  /** Null for cards without an id, such as the one that adds others. */
  #spotOf(element: HTMLElement): CardSpot | null {
    const { folderId } = element.dataset
    const isInside = element.closest('.cp-grid-section-folder-inside') !== null
    if (folderId) return { kind: 'folder', id: folderId, isInside }
    const id = this.#idOf(element)
    return id ? { kind: 'item', id, isInside } : null
  }

  #idOf = (element: HTMLElement): string => element.dataset[this.#kind.idKey] ?? ''

  #press(event: KeyboardEvent, area: HTMLElement): void {
    const card = event.target as HTMLElement
    if (!card.matches('article.cp-card') || event.defaultPrevented) return
    if (!this.#answer(event, card, area)) return
    event.preventDefault()
    event.stopPropagation()
  }

  #answer(event: KeyboardEvent, card: HTMLElement, area: HTMLElement): boolean {
    const { key, ctrlKey, metaKey, altKey } = event
    const letter = (ctrlKey || metaKey) && !altKey ? key.toLowerCase() : ''
    if (letter === 'x') return this.#take(card)
    if (letter === 'v' && this.#dropOn(card)) this.#put(card, area, event)
    else if (altKey && key in steps) this.#move(card, steps[key as keyof typeof steps], area, event)
    else if (key === 'Escape' && held) this.#letGo()
    else if (letter === '' && [' ', 'Enter'].includes(key) && !event.repeat) card.click()
    else return false
    return true
  }

  #move(card: HTMLElement, step: number, area: HTMLElement, event: Event): void {
    nameAll()
    const cards = [...(card.closest('.cp-grid-section')?.querySelectorAll<HTMLElement>('.cp-card') ?? [])]
    const neighbour = cards[cards.indexOf(card) + step]
    // A card beside a folder has reached the end of its kind, and must not fall into it
    if (!neighbour || isFolder(neighbour) !== isFolder(card) || !this.#take(card)) return
    this.#put(neighbour, area, event)
    document.activeElement?.scrollIntoView({ block: 'nearest' })
  }
}

function isFolder({ dataset }: HTMLElement): boolean {
  return dataset.folderId !== undefined
}

/** Alt and one of these keys move a card by one place. */
const steps = { ArrowLeft: -1, ArrowRight: 1 }

/** What is held may be a card that was cut, or one that left the page in mid-air, while something else is dragged. */
function carriesCard({ dataTransfer }: DragEvent): boolean {
  return dataTransfer?.types.some(type => type === idType || type === folderType) ?? false
}

/** True for a card that lands among those of its own grid, where it only changes the order. */
export function isInternalCardReorderDrop(event: DragEvent): boolean {
  // The data can be read only once it is dropped
  const scope = carriesCard(event) && held?.spot.kind === 'item' ? held.scope : event.dataTransfer?.getData(scopeType)
  const grid = (event.target as Element | null)?.closest?.<HTMLElement>('[data-cp-reorder-scope]')
  return Boolean(scope) && grid?.dataset.cpReorderScope === scope
}

export function scopeOf({ tabId, idKey }: CardKind): string {
  return `${tabId}:${idKey}`
}

function cardAt(target: EventTarget | null): HTMLElement | null {
  return (target as Element | null)?.closest?.<HTMLElement>('.cp-card') ?? null
}
