import { bringNear, nameAll } from '../../../../components/while-near.ts'

/**
 * Draws, and keeps the focus on the row where the user works, wherever it stands now. When that has gone, it goes to the
 * open workflow.
 */
export function keepingRowFocus(place: HTMLElement, draw: () => void): void {
  const focused = document.activeElement as HTMLElement | null
  const { scriptId, folderId } = place.contains(focused) ? (focused?.dataset ?? {}) : {}
  draw()
  if (!focused || !(scriptId || folderId) || document.activeElement === focused) return
  const [kind] = focused.classList
  const id = scriptId
    ? `[data-script-id="${CSS.escape(scriptId)}"]`
    : `[data-folder-id="${CSS.escape(folderId ?? '')}"]`
  nameAll()
  const row = place.querySelector(id)
  if (row) bringNear(row)
  const find = (selector: string) => place.querySelector<HTMLElement>(selector)
  const next = find(`.${kind}${id}`) ?? find('.cp-wf-script-item.active')
  next?.focus({ preventScroll: true })
}
