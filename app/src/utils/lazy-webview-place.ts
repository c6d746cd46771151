import type { Rectangle, ViewPlace } from '../../bridge/web-views.ts'

/** What can be seen of a web view at one moment. */
export interface Sight {
  readonly place: Rectangle
  /** Of the corners that the page gives it. */
  readonly radius: number
  /** Where the launcher's window stands, and its size. */
  readonly window: string
  /** A dialog, for one, lies above the view. */
  readonly isCovered: boolean
  /** Small things above it, beside which the site can still be used. */
  readonly covers: readonly Rectangle[]
}

const smallThings = '.toast, .browser-loading'

export function seeWebview(view: Element): Sight {
  const place = rectangleOf(view)
  const things = [...document.querySelectorAll(smallThings)].map(rectangleOf)
  return {
    place,
    radius: Number.parseFloat(getComputedStyle(view.parentElement ?? view).borderTopLeftRadius) || 0,
    window: [screenX, screenY, outerWidth, outerHeight].join(' '),
    isCovered: samplesOf(place).some(([x, y]) => {
      const top = document.elementFromPoint(x, y)
      return top !== null && !view.contains(top) && !top.closest(smallThings)
    }),
    covers: things.filter(thing => overlap(thing, place)),
  }
}

/**
 * Where the site belongs now, or null: its window cannot lie below a dialog, and while the launcher's window is dragged it
 * could not keep up. The picture of the site can do both.
 */
export function placeOfSite(now: Sight, before: Sight | null): ViewPlace | null {
  const { place, radius, covers } = now
  const isMoving = before !== null && (before.window !== now.window || !isSame(before.place, place))
  if (now.isCovered || isMoving || place.width < 1 || place.height < 1) return null
  return { ...place, radius, covers }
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

function isSame(one: Rectangle, other: Rectangle): boolean {
  return one.left === other.left && one.top === other.top && one.width === other.width && one.height === other.height
}
