import { followPointer } from '../../utils/follow-pointer.ts'

/** A resizable sidebar. All widths are in pixels. */
export interface ResizedSidebar {
  readonly defaultWidth: number
  width(): number
  /** Changes the visible width, within the sidebar's limits. */
  show(width: number): void
  save(): void
}

const keyStep = 12

/** Resizes the sidebar when the user drags the handle, presses an arrow key or Home on it, or double-clicks it. */
export function bindResizeHandle(handle: HTMLElement, sidebar: ResizedSidebar): void {
  const changeWidth = (width: number) => {
    sidebar.show(width)
    sidebar.save()
  }
  handle.addEventListener('dblclick', () => changeWidth(sidebar.defaultWidth))
  handle.addEventListener('keydown', event => {
    const width = widthByKey(event.key, sidebar)
    if (width === null) return
    event.preventDefault()
    changeWidth(width)
  })
  handle.addEventListener('pointerdown', press => {
    if (press.button !== 0) return
    const widthBefore = sidebar.width()
    followPointer(press, handle, {
      slack: 1,
      move: event => sidebar.show(widthBefore + event.clientX - press.clientX),
      drop: () => sidebar.save(),
      cancel: () => sidebar.show(widthBefore),
    })
  })
}

function widthByKey(key: string, sidebar: ResizedSidebar): number | null {
  if (key === 'ArrowLeft') return sidebar.width() - keyStep
  if (key === 'ArrowRight') return sidebar.width() + keyStep
  return key === 'Home' ? sidebar.defaultWidth : null
}
