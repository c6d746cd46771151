import type { Rectangle, ViewPlace } from '../../bridge/web-views.ts'

/** Position of a web view, and what covers it. */
export interface WebviewLayout {
  readonly bounds: Rectangle
  /** Corner radius in pixels. */
  readonly radius: number
  /** True when something large, such as a dialog, covers the view. */
  readonly isCovered: boolean
  /** Small elements above the view, such as toasts. The rest of the site stays usable. */
  readonly covers: readonly Rectangle[]
}

const smallOverlays = '.toast, .browser-loading, #douyin-report-done'

export function measureWebview(view: Element): WebviewLayout {
  const bounds = rectangleOf(view)
  const overlays = [...document.querySelectorAll(smallOverlays)].map(visiblePart)
  return {
    bounds,
    radius: Number.parseFloat(getComputedStyle(view.parentElement ?? view).borderTopLeftRadius) || 0,
    isCovered: samplePoints(bounds).some(([x, y]) => {
      const top = document.elementFromPoint(x, y)
      return top !== null && !view.contains(top) && !top.closest(smallOverlays)
    }),
    covers: overlays.filter(overlay => overlay.height > 0 && overlap(overlay, bounds)),
  }
}

/** Returns where to put the site's window. Null when there is no space for it, or when it would cover a dialog. */
export function siteWindowBounds({ bounds, radius, isCovered, covers }: WebviewLayout): ViewPlace | null {
  if (isCovered || bounds.width < 1 || bounds.height < 1) return null
  return { ...bounds, radius, covers }
}

/** Returns the visible part of an element. Toasts can be scrolled out of their container. */
function visiblePart(overlay: Element): Rectangle {
  const bounds = rectangleOf(overlay)
  const container = rectangleOf(overlay.closest('.toast-container') ?? overlay)
  const top = Math.max(bounds.top, container.top)
  const bottom = Math.min(bounds.top + bounds.height, container.top + container.height)
  return { ...bounds, top, height: bottom - top }
}

function rectangleOf(element: Element): Rectangle {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { left, top, width, height }
}

/** Returns the centre and four points near the corners. */
function samplePoints({ left, top, width, height }: Rectangle): readonly (readonly [x: number, y: number])[] {
  const parts = [
    [0.5, 0.5],
    [0.2, 0.2],
    [0.8, 0.2],
    [0.2, 0.8],
    [0.8, 0.8],
  ] as const
  return parts.map(([x, y]) => [left + width * x, top + height * y])
}

function overlap(one: Rectangle, other: Rectangle): boolean {
  const isBeside = one.left >= other.left + other.width || other.left >= one.left + one.width
  const isBelow = one.top >= other.top + other.height || other.top >= one.top + one.height
  return !isBeside && !isBelow
}
