import { bringNear, nameAll } from '../../../components/while-near.ts'
import type { CardKind } from '../tab-definitions.ts'

/**
 * Draws, and keeps the focus where the user works: on the same button of the same card, wherever the card stands now,
 * else on the card that took its place.
 */
export function keepingFocus(place: HTMLElement, { idKey }: CardKind, draw: () => void): void {
  const focused = document.activeElement as HTMLElement | null
  const card = place.contains(focused) ? focused?.closest<HTMLElement>('.cp-card') : null
  const index = card ? cardsIn(place).indexOf(card) : -1
  draw()
  if (!focused || !card || document.activeElement === focused) return
  nameAll()
  const cards = cardsIn(place)
  const identity = ({ dataset }: HTMLElement) => dataset.wfFolderId ?? `item ${dataset[idKey]}`
  const same = cards.find(other => identity(other) === identity(card))
  if (same) bringNear(same)
  const { cpAction = '' } = focused.dataset
  const button = same?.querySelector<HTMLElement>(`[data-cp-action="${CSS.escape(cpAction)}"]`)
  const next = button ?? same ?? cards[Math.min(index, cards.length - 1)]
  next?.focus({ preventScroll: true })
}

function cardsIn(place: HTMLElement): HTMLElement[] {
  return [...place.querySelectorAll<HTMLElement>('.cp-card')]
}
