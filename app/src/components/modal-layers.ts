/** Everything that covers the page. Only the topmost layer can be used, and the toasts. */
export interface ModalLayer {
  readonly element: HTMLDialogElement
  /** A loading overlay lies above every dialog, also above one that opens later. */
  readonly isLoading: boolean
  /** The user has pressed Escape. */
  escape(): void
  /** What lay above it has gone. */
  resume(): void
}

let layers: readonly ModalLayer[] = []

export function openLayer(layer: ModalLayer): void {
  if (layers.length === 0) window.addEventListener('keydown', takeEscape, { capture: true })
  layers = layers.filter(({ element }) => element.isConnected)
  const above = layer.isLoading ? [] : layers.filter(({ isLoading }) => isLoading)
  // The browser stacks in the order of opening, and gives the focus back in the opposite one
  for (const { element } of above.toReversed()) element.close()
  forgetUnseenCaret()
  document.body.append(layer.element)
  layer.element.showModal()
  for (const { element } of above) {
    element.showModal()
    // The browser would give the focus to the first message in it, and all messages wait for their reader
    element.focus()
  }
  layers = [...layers.filter(other => !above.includes(other)), layer, ...above]
  raiseAlwaysUsable()
}

/**
 * The last click or field has left one. At each picture, the browser would go through the page for a place to show it. To
 * tell where it is, the browser lays the page out: ask before anything has changed.
 */
function forgetUnseenCaret(): void {
  const selection = getSelection()
  if (selection?.isCollapsed) selection.removeAllRanges()
}

export function closeLayer(layer: ModalLayer): void {
  layer.element.close()
  layers = layers.filter(other => other !== layer)
  if (layers.length === 0) window.removeEventListener('keydown', takeEscape, { capture: true })
  raiseAlwaysUsable()
  topLayer()?.resume()
}

function topLayer(): ModalLayer | undefined {
  return layers.findLast(({ element }) => element.isConnected)
}

/** The element lies above everything and can be used there, whatever layer opens or closes. It must be a popover. */
export function keepUsable(element: HTMLElement): void {
  alwaysUsable = element
  raiseAlwaysUsable()
}

let alwaysUsable: HTMLElement | undefined

/** A modal dialog makes all that is not inside it unusable, so the element moves into the topmost one. */
function raiseAlwaysUsable(): void {
  if (!alwaysUsable) return
  const place = topLayer()?.element ?? document.body
  if (alwaysUsable.parentElement !== place) move(alwaysUsable, place)
  alwaysUsable.hidePopover()
  alwaysUsable.showPopover()
}

/** What has the focus in it keeps that, in browsers that can do so. */
function move(element: HTMLElement, place: HTMLElement): void {
  if ('moveBefore' in place && element.isConnected) place.moveBefore(element, place.firstChild)
  else place.prepend(element)
}

/** The browser's own handling would close several dialogs at a time when they were opened without a click. */
function takeEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.isComposing || document.querySelector(aboveDialogs)) return
  const top = topLayer()
  if (!top) return
  event.preventDefault()
  event.stopImmediatePropagation()
  top.escape()
}

/** What takes the Escape key first. Older browsers do not know `:open`, and only `:is` forgives that. */
const aboveDialogs = ':is(select:open, .toast:focus)'
