import type { Rectangle, ViewPlace } from '../../bridge/web-views.ts'

/** What can be seen of a web view at one moment. */
export interface Sight {
  readonly place: Rectangle
  /** Of the corners that the page gives it. */
  readonly radius: number
  /** A dialog, for one, lies above the view. */
  readonly isCovered: boolean
  /** Small things above it, beside which the site can still be used. */
  readonly covers: readonly Rectangle[]
}

const smallThings = '.toast, .browser-loading, #douyin-report-done'

export function seeWebview(view: Element): Sight {
  const place = rectangleOf(view)
  const things = [...document.querySelectorAll(smallThings)].map(partInView)
  return {
    place,
    radius: Number.parseFloat(getComputedStyle(view.parentElement ?? view).borderTopLeftRadius) || 0,
    isCovered: samplesOf(place).some(([x, y]) => {
      const top = document.elementFromPoint(x, y)
      return top !== null && !view.contains(top) && !top.closest(smallThings)
    }),
    covers: things.filter(thing => thing.height > 0 && overlap(thing, place)),
  }
}

/** Where the site belongs; null where it has no room, or where its window would lie above a dialog. */
export function placeOfSite({ place, radius, isCovered, covers }: Sight): ViewPlace | null {
  if (isCovered || place.width < 1 || place.height < 1) return null
  return { ...place, radius, covers }
}

/** Many toasts scroll in their container. */
function partInView(thing: Element): Rectangle {
  const whole = rectangleOf(thing)
  const frame = rectangleOf(thing.closest('.toast-container') ?? thing)
  const top = Math.max(whole.top, frame.top)
  const bottom = Math.min(whole.top + whole.height, frame.top + frame.height)
  return { ...whole, top, height: bottom - top }
}

function rectangleOf(element: Element): Rectangle {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { left, top, width, height }
}

/** The middle, and points towards the four corners. */
function samplesOf({ left, top, width, height }: Rectangle): readonly (readonly [x: number, y: number])[] {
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
