/*
 * Lets the user change the width of the sidebar by dragging its handle or with the keyboard. Each
 * change goes through the view settings, which hold the width, and then redraws the frame. A drag
 * only redraws while it moves, and stores the width once it ends.
 */
import { readSidebarWidth, sidebarWidth, type ViewSettings } from './view-settings.ts'

const keyStep = 12

/** The handle between the sidebar and the tab. */
export function bindSidebarResize(root: HTMLElement, view: ViewSettings, draw: () => void): void {
  // The frame must be drawn before this is called, since without the handle nothing is bound.
  const handle = root.querySelector<HTMLElement>('#cp-sidebar-resize')
  if (!handle) return
  const show = (width: number) => {
    view.sidebarWidth = readSidebarWidth(width)
    draw()
  }
  const save = (width: number) => {
    show(width)
    view.saveSidebarWidth()
  }

  handle.addEventListener('dblclick', () => save(sidebarWidth.usual))

  handle.addEventListener('keydown', event => {
    const width = widthByKey(event.key, view.sidebarWidth)
    if (width === null) return
    event.preventDefault()
    save(width)
  })

  handle.addEventListener('pointerdown', start => {
    if (start.button !== 0) return
    start.preventDefault()
    const widthBefore = view.sidebarWidth
    // Measured from the start of the drag, not from the last move: 180 px grabbed at 300 and moved
    // to 340 gives 220.
    const widthAt = (event: PointerEvent) => widthBefore + event.clientX - start.clientX
    // One abort removes all three listeners from the document.
    const drag = new AbortController()
    const body = handle.parentElement
    const finish = (end: PointerEvent) => {
      drag.abort()
      body?.classList.remove('is-sidebar-resizing')
      // A cancelled drag tells no position
      save(end.type === 'pointerup' ? widthAt(end) : widthBefore)
    }
    body?.classList.add('is-sidebar-resizing')
    document.addEventListener('pointermove', move => show(widthAt(move)), { signal: drag.signal })
    document.addEventListener('pointerup', finish, { signal: drag.signal })
    document.addEventListener('pointercancel', finish, { signal: drag.signal })
    // The pointer may leave the window
    handle.setPointerCapture(start.pointerId)
  })
}

function widthByKey(key: string, width: number): number | null {
  if (key === 'ArrowLeft') return width - keyStep
  if (key === 'ArrowRight') return width + keyStep
  return key === 'Home' ? sidebarWidth.usual : null
}
