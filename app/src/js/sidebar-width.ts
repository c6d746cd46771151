/*
 * Keeps the sidebar's width in the CSS variable `--sidebar-width` and in storage. The stored width
 * is shown unlimited at first; binding the handle later shows it again, now limited to the window.
 */
import { bindResizeHandle } from '../components/sidebar/resize-handle.ts'
import { readStored, writeStored } from '../services/stored-json.ts'

export const LAUNCHER_SIDEBAR_WIDTH_KEY = 'vessarine_sidebar_width_v1'

const DEFAULT_WIDTH = 220
const MIN_WIDTH = 170
const MAX_WIDTH = 420
/** Minimum width of the page beside the sidebar. */
const PAGE_WIDTH = 420

export function bindSidebarResize(): void {
  const sidebar = document.querySelector<HTMLElement>('.app-shell > .sidebar')
  const handle = document.querySelector<HTMLElement>('.resize-handle')
  if (!sidebar || !handle) return

  const show = (value: number) => {
    const width = clampSidebarWidth(value, innerWidth)
    showWidth(width)
    handle.ariaValueMin = String(MIN_WIDTH)
    handle.ariaValueMax = String(maxWidth(innerWidth))
    handle.ariaValueNow = String(width)
  }
  show(readWidth())
  bindResizeHandle(handle, {
    defaultWidth: DEFAULT_WIDTH,
    // Measured on the element, so a drag starts from the width on screen, not from the stored one.
    width: () => sidebar.offsetWidth,
    show,
    save: () => writeStored(LAUNCHER_SIDEBAR_WIDTH_KEY, sidebar.offsetWidth),
  })
}

/** Doesn't limit the width: before the first paint the window may not have its size yet. */
export function showStoredSidebarWidth(): void {
  showWidth(readWidth())
}

function showWidth(width: number): void {
  document.documentElement.style.setProperty('--sidebar-width', `${width}px`)
}

export function clampSidebarWidth(value: number, windowWidth: number): number {
  // NaN would pass through `Math.min` and `Math.max` and make the CSS value invalid.
  const width = Number.isFinite(value) ? Math.round(value) : DEFAULT_WIDTH
  return Math.max(MIN_WIDTH, Math.min(maxWidth(windowWidth), width))
}

function maxWidth(windowWidth: number): number {
  // The minimum wins over the page's share: 500 − 420 = 80 becomes 170.
  return Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, windowWidth - PAGE_WIDTH))
}

function readWidth(): number {
  // A missing, zero or non-numeric value gives the default.
  return Number(readStored(LAUNCHER_SIDEBAR_WIDTH_KEY)) || DEFAULT_WIDTH
}
