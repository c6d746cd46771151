/** A dialog or loading overlay that covers the page. Only the topmost layer and the toasts can be used. */
export interface ModalLayer {
  readonly element: HTMLDialogElement
  /** A loading overlay stays above all dialogs, even above those that open later. */
  readonly isLoading: boolean
  /** If false, other handlers of the page get the Escape key, such as a dialog that records keys. */
  readonly closesByEscape: boolean
  escape(): void
  /** Called when this layer is the topmost one again. */
  resume(): void
}

let layers: readonly ModalLayer[] = []

export function openLayer(layer: ModalLayer): void {
  if (layers.length === 0) window.addEventListener('keydown', closeByEscape, { capture: true })
  layers = layers.filter(({ element }) => element.isConnected)
  const overlays = layer.isLoading ? [] : layers.filter(({ isLoading }) => isLoading)
  // The browser stacks dialogs in the order of opening, so the overlays are closed and opened again above the new
  // layer. Closing in reverse order returns the focus correctly
  for (const { element } of overlays.toReversed()) element.close()
  removeInvisibleCaret()
  document.body.append(layer.element)
  layer.element.showModal()
  for (const { element } of overlays) {
    element.showModal()
    // The browser would focus the first toast inside, and all toasts stop their countdown while one has the focus
    element.focus()
  }
  layers = [...layers.filter(other => !overlays.includes(other)), layer, ...overlays]
  raiseUsableElement()
}

/**
 * Removes the invisible text cursor that the last click or field has left. With it, the browser searches the whole page
 * for the cursor's position in every frame. Call this before you change the page, since reading the selection forces a
 * layout.
 */
function removeInvisibleCaret(): void {
  const selection = getSelection()
  if (selection?.isCollapsed) selection.removeAllRanges()
}

export function closeLayer(layer: ModalLayer): void {
  layer.element.close()
  layers = layers.filter(other => other !== layer)
  if (layers.length === 0) window.removeEventListener('keydown', closeByEscape, { capture: true })
  raiseUsableElement()
  topLayer()?.resume()
}

function topLayer(): ModalLayer | undefined {
  return layers.findLast(({ element }) => element.isConnected)
}

/** Keeps an element above all layers, where it can still be used. It must be a popover. */
export function keepAboveLayers(element: HTMLElement): void {
  usableElement = element
  raiseUsableElement()
}

let usableElement: HTMLElement | undefined

/** Moves the usable element into the topmost dialog: a modal dialog disables everything outside itself. */
function raiseUsableElement(): void {
  if (!usableElement) return
  const parent = topLayer()?.element ?? document.body
  if (usableElement.parentElement !== parent) moveInto(usableElement, parent)
  usableElement.hidePopover()
  usableElement.showPopover()
}

/** Moves an element. With `moveBefore`, where the browser has it, the focus inside the element stays. */
function moveInto(element: HTMLElement, parent: HTMLElement): void {
  if ('moveBefore' in parent && element.isConnected) parent.moveBefore(element, parent.firstChild)
  else parent.prepend(element)
}

/**
 * Closes only the topmost layer. The browser itself would close several dialogs at once if they were opened without a
 * click.
 */
function closeByEscape(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.isComposing || document.querySelector(aboveDialogs)) return
  const top = topLayer()
  if (!top) return
  event.preventDefault()
  if (!top.closesByEscape) return
  event.stopImmediatePropagation()
  top.escape()
}

/** These handle Escape before any dialog does. `:is` ignores `:open` in older browsers, which don't know it. */
const aboveDialogs = ':is(select:open, .toast:focus)'
