import { errorText } from '../../../../../shared/results.ts'
import { showError } from '../../../utils/toast.ts'
import type { CardKind } from '../tab-definitions.ts'
import { selectorOf } from './card-kind.ts'

/** Elements that name the action of a click. */
export const ACTION_SELECTOR = '[data-cp-action]'

/** Elements whose clicks don't trigger the card around them. */
export const INTERACTIVE_SELECTOR = '[data-cp-interactive="1"], [data-no-wf-drop], button, input, select, textarea, a'

/** Handlers of clicks, by the value of `data-cp-action`. */
export interface CardActions {
  readonly tab: Readonly<Record<string, () => unknown>>
  /** Handlers of buttons on a card. */
  readonly card: Readonly<Record<string, (id: string, button: HTMLElement) => unknown>>
}

export interface CardClicks extends CardActions {
  /** Handlers of buttons on a folder, or on a card inside a folder. */
  readonly folder: Readonly<Record<string, (folderId: string, cardId: string) => unknown>>
  readonly clickCard: (id: string, element: HTMLElement) => unknown
  readonly clickFolder: (folderId: string) => unknown
}

/** Returns the handler of a click, or null if the click hits neither a button nor a card. */
export function handlerOf(target: HTMLElement, kind: CardKind, clicks: CardClicks): (() => unknown) | null {
  const button = target.closest<HTMLElement>(ACTION_SELECTOR)
  const work = button && buttonHandler(button, kind, clicks)
  if (work) return work
  const card = target.closest<HTMLElement>('.cp-card')
  if (!card || target.closest(INTERACTIVE_SELECTOR)) return null
  const { folderId, [kind.idKey]: cardId } = card.dataset
  if (folderId) return () => clicks.clickFolder(folderId)
  return cardId ? () => clicks.clickCard(cardId, card) : null
}

function buttonHandler(button: HTMLElement, kind: CardKind, clicks: CardClicks): (() => unknown) | null {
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

/** Runs a click handler, and shows the error if it fails. */
export async function runHandler(work: () => unknown): Promise<void> {
  try {
    await work()
  } catch (error) {
    console.error('[CP]', error)
    showError(errorText(error))
  }
}
