import { followPointer } from '../../utils/follow-pointer.ts'

/** The sidebar beside a handle, in pixels. */
export interface ResizedSidebar {
  readonly usualWidth: number
  width(): number
  /** Takes any width, and keeps it within bounds. */
  show(width: number): void
  save(): void
}

const keyStep = 12

/** Lets the handle change the width by pointer and keys. */
export function bindResizeHandle(handle: HTMLElement, sidebar: ResizedSidebar): void {
  const set = (width: number) => {
    sidebar.show(width)
    sidebar.save()
  }
  handle.addEventListener('dblclick', () => set(sidebar.usualWidth))
  handle.addEventListener('keydown', event => {
    const width = widthByKey(event.key, sidebar)
    if (width === null) return
    event.preventDefault()
    set(width)
  })
  handle.addEventListener('pointerdown', press => {
    if (press.button !== 0) return
    const before = sidebar.width()
    followPointer(press, handle, {
      slack: 1,
      move: event => sidebar.show(before + event.clientX - press.clientX),
      drop: () => sidebar.save(),
      cancel: () => sidebar.show(before),
    })
  })
}

function widthByKey(key: string, sidebar: ResizedSidebar): number | null {
  if (key === 'ArrowLeft') return sidebar.width() - keyStep
  if (key === 'ArrowRight') return sidebar.width() + keyStep
  return key === 'Home' ? sidebar.usualWidth : null
}
