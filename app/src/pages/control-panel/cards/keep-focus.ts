import { renderBlockOf, renderNames } from '../../../components/lazy-list.ts'
import type { CardKind } from '../tab-definitions.ts'

/**
 * Redraws, and keeps the focus on the same button of the same card, even if the card has moved. If the card was
 * removed, the card now at its position gets the focus.
 */
export function keepingFocus(container: HTMLElement, { idKey }: CardKind, draw: () => void): void {
  const focused = document.activeElement as HTMLElement | null
  const card = container.contains(focused) ? focused?.closest<HTMLElement>('.cp-card') : null
  const index = card ? cardsIn(container).indexOf(card) : -1
  draw()
  if (!focused || !card || document.activeElement === focused) return
  renderNames()
  const cards = cardsIn(container)
  const identity = ({ dataset }: HTMLElement) => dataset.wfFolderId ?? `item ${dataset[idKey]}`
  const same = cards.find(other => identity(other) === identity(card))
  if (same) renderBlockOf(same)
  const { cpAction = '' } = focused.dataset
  const button = same?.querySelector<HTMLElement>(`[data-cp-action="${CSS.escape(cpAction)}"]`)
  const next = button ?? same ?? cards[Math.min(index, cards.length - 1)]
  next?.focus({ preventScroll: true })
}

function cardsIn(container: HTMLElement): HTMLElement[] {
  return [...container.querySelectorAll<HTMLElement>('.cp-card')]
}
