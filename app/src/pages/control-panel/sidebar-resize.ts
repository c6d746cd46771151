import { sidebarWidth } from './view-settings.ts'

const keyStep = 12

/** The sidebar as its handle sees it. */
export interface ResizableSidebar {
  readonly isCollapsed: boolean
  /** As it is drawn, in pixels. */
  readonly width: number
  /** Draws the width, held in its bounds. */
  show(width: number): void
  /** Draws and stores it. */
  save(width: number): void
}

export function bindSidebarResize(handle: HTMLElement, sidebar: ResizableSidebar): void {
  handle.addEventListener('dblclick', () => sidebar.save(sidebarWidth.usual))

  handle.addEventListener('keydown', event => {
    const width = widthByKey(event.key, sidebar.width)
    if (width === null || sidebar.isCollapsed) return
    event.preventDefault()
    sidebar.save(width)
  })

  handle.addEventListener('pointerdown', start => {
    if (start.button !== 0 || sidebar.isCollapsed) return
    start.preventDefault()
    const offset = sidebar.width - start.clientX
    const drag = new AbortController()
    const body = handle.parentElement
    const finish = (end: PointerEvent) => {
      drag.abort()
      body?.classList.remove('is-sidebar-resizing')
      // A cancelled drag tells no position
      sidebar.save(end.type === 'pointerup' ? offset + end.clientX : offset + start.clientX)
    }
    body?.classList.add('is-sidebar-resizing')
    document.addEventListener('pointermove', move => sidebar.show(offset + move.clientX), { signal: drag.signal })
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
