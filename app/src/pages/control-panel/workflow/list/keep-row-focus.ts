import { renderBlockOf, renderNames } from '../../../../components/lazy-list.ts'

/** Draws, then gives the focus back to the row that had it, or to the open workflow if that row is gone. */
export function drawKeepingRowFocus(container: HTMLElement, draw: () => void): void {
  const focused = document.activeElement as HTMLElement | null
  const { scriptId, folderId } = container.contains(focused) ? (focused?.dataset ?? {}) : {}
  draw()
  if (!focused || !(scriptId || folderId) || document.activeElement === focused) return
  const [kind] = focused.classList
  const id = scriptId
    ? `[data-script-id="${CSS.escape(scriptId)}"]`
    : `[data-folder-id="${CSS.escape(folderId ?? '')}"]`
  renderNames()
  const row = container.querySelector(id)
  if (row) renderBlockOf(row)
  const find = (selector: string) => container.querySelector<HTMLElement>(selector)
  const next = find(`.${kind}${id}`) ?? find('.cp-wf-script-item.active')
  next?.focus({ preventScroll: true })
}
