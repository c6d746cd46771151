import { readStored, writeStored } from '../services/stored-json.ts'

export const LAUNCHER_SIDEBAR_WIDTH_KEY = 'vessarine_sidebar_width_v1'

const DEFAULT_WIDTH = 220
const MIN_WIDTH = 170
const MAX_WIDTH = 420
/** What the page beside the sidebar keeps. */
const PAGE_WIDTH = 420
const KEY_STEP = 12

/** Lets the handle beside the sidebar change its width by pointer and keys. */
export function bindSidebarResize(): void {
  const sidebar = document.querySelector<HTMLElement>('.app-shell > .sidebar')
  const handle = document.querySelector<HTMLElement>('.resize-handle')
  if (!sidebar || !handle) return

  const apply = (value: number) => {
    const width = clampSidebarWidth(value, innerWidth)
    showWidth(width)
    handle.ariaValueMin = String(MIN_WIDTH)
    handle.ariaValueMax = String(maxWidth(innerWidth))
    handle.ariaValueNow = String(width)
    return width
  }
  const applyAndStore = (value: number) => writeStored(LAUNCHER_SIDEBAR_WIDTH_KEY, apply(value))

  apply(readWidth())
  handle.addEventListener('dblclick', () => applyAndStore(DEFAULT_WIDTH))
  handle.addEventListener('keydown', event => {
    const width = widthByKey(event.key, sidebar.offsetWidth)
    if (width === null) return
    event.preventDefault()
    applyAndStore(width)
  })
  handle.addEventListener('pointerdown', start => {
    if (start.button !== 0) return
    const offset = sidebar.offsetWidth - start.clientX
    const drag = new AbortController()
    const finish = (end: PointerEvent) => {
      drag.abort()
      document.body.classList.remove('is-sidebar-resizing')
      // A cancelled drag tells no position
      applyAndStore(end.type === 'pointerup' ? offset + end.clientX : sidebar.offsetWidth)
    }
    document.body.classList.add('is-sidebar-resizing')
    window.addEventListener('pointermove', move => apply(offset + move.clientX), { signal: drag.signal })
    window.addEventListener('pointerup', finish, { signal: drag.signal })
    window.addEventListener('pointercancel', finish, { signal: drag.signal })
    // The pointer may leave the window
    handle.setPointerCapture(start.pointerId)
  })
}

/** Before the first paint the window may not have its size yet, so nothing holds the width in bounds. */
export function showStoredSidebarWidth(): void {
  showWidth(readWidth())
}

function showWidth(width: number): void {
  document.documentElement.style.setProperty('--sidebar-width', `${width}px`)
}

export function clampSidebarWidth(value: number, windowWidth: number): number {
  const width = Number.isFinite(value) ? Math.round(value) : DEFAULT_WIDTH
  return Math.max(MIN_WIDTH, Math.min(maxWidth(windowWidth), width))
}

function maxWidth(windowWidth: number): number {
  return Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, windowWidth - PAGE_WIDTH))
}

function widthByKey(key: string, width: number): number | null {
  if (key === 'ArrowLeft') return width - KEY_STEP
  if (key === 'ArrowRight') return width + KEY_STEP
  return key === 'Home' ? DEFAULT_WIDTH : null
}

function readWidth(): number {
  return Number(readStored(LAUNCHER_SIDEBAR_WIDTH_KEY)) || DEFAULT_WIDTH
}
