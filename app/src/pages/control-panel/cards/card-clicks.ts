import { errorText } from '../../../../../shared/results.ts'
import { showError } from '../../../utils/toast.ts'
import type { CardKind } from '../tab-definitions.ts'
import { selectorOf } from './card-kind.ts'

/** What names the action of a click. */
export const ACTION_SELECTOR = '[data-cp-action]'

/** What is clicked for itself and not for the card around it. */
export const INTERACTIVE_SELECTOR = '[data-cp-interactive="1"], [data-no-wf-drop], button, input, select, textarea, a'

/** What the values of `data-cp-action` do. */
export interface CardActions {
  readonly tab: Readonly<Record<string, () => unknown>>
  /** Those on cards, with the card's id. */
  readonly card: Readonly<Record<string, (id: string, button: HTMLElement) => unknown>>
}

export interface CardClicks extends CardActions {
  /** Those on folders, and on cards inside one. */
  readonly folder: Readonly<Record<string, (folderId: string, cardId: string) => unknown>>
  readonly clickCard: (id: string, element: HTMLElement) => unknown
  readonly clickFolder: (folderId: string) => unknown
}

/** What a click asks for, or null when it is for nobody here. */
export function workOfClick(target: HTMLElement, kind: CardKind, clicks: CardClicks): (() => unknown) | null {
  const button = target.closest<HTMLElement>(ACTION_SELECTOR)
  const work = button && workOfButton(button, kind, clicks)
  if (work) return work
  const card = target.closest<HTMLElement>('.cp-card')
  if (!card || target.closest(INTERACTIVE_SELECTOR)) return null
  const { folderId, [kind.idKey]: cardId } = card.dataset
  if (folderId) return () => clicks.clickFolder(folderId)
  return cardId ? () => clicks.clickCard(cardId, card) : null
}

function workOfButton(button: HTMLElement, kind: CardKind, clicks: CardClicks): (() => unknown) | null {
  const action = button.dataset.cpAction ?? ''
  const forTab = own(clicks.tab, action)
  if (forTab) return forTab
  const cardId = button.closest<HTMLElement>(selectorOf(kind))?.dataset[kind.idKey]
  const folderId = button.closest<HTMLElement>('[data-folder-id]')?.dataset.folderId
  const forFolder = own(clicks.folder, action)
  if (forFolder && folderId) return () => forFolder(folderId, cardId ?? '')
  const forCard = own(clicks.card, action)
  return forCard && cardId ? () => forCard(cardId, button) : null
}

function own<Value>(table: Readonly<Record<string, Value>>, name: string): Value | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined
}

/** No action may fail without a word. */
export async function attempt(work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error('[CP]', error)
    showError(errorText(error))
  }
}
