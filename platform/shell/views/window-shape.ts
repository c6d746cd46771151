import { clamp } from '../../../shared/numbers.ts'
import type { Rectangle } from '../types.ts'

/** Returns the areas of a rectangle with rounded corners that nothing covers. */
export function visibleAreas(rectangle: Rectangle, radius: number, covers: readonly Rectangle[]): readonly Rectangle[] {
  return covers.reduce<readonly Rectangle[]>(
    (areas, cover) => areas.flatMap(area => withoutPart(area, cover)),
    withRoundCorners(rectangle, radius),
  )
}

/** Returns one area for each line of pixels in the rounded corners, and one for the rest. */
function withRoundCorners({ left, top, width, height }: Rectangle, radius: number): Rectangle[] {
  const lines = Array.from({ length: radius }, (_, line) => {
    const inset = Math.round(radius - Math.sqrt(radius ** 2 - (radius - line - 0.5) ** 2))
    return { left: left + inset, top: top + line, width: width - 2 * inset, height: 1 }
  })
  const mirrored = lines.map(line => ({ ...line, top: 2 * top + height - 1 - line.top }))
  return [...lines, { left, top: top + radius, width, height: height - 2 * radius }, ...mirrored]
}

/** Cuts a part out of an area. Returns the pieces above, below, left and right of it. */
function withoutPart(area: Rectangle, part: Rectangle): Rectangle[] {
  const [right, bottom] = [area.left + area.width, area.top + area.height]
  const partLeft = clamp(part.left, area.left, right)
  const partRight = clamp(part.left + part.width, area.left, right)
  const partTop = clamp(part.top, area.top, bottom)
  const partBottom = clamp(part.top + part.height, area.top, bottom)
  if (partLeft === partRight || partTop === partBottom) return [area]
  const beside = { top: partTop, height: partBottom - partTop }
  return [
    { ...area, height: partTop - area.top },
    { ...area, top: partBottom, height: bottom - partBottom },
    { ...beside, left: area.left, width: partLeft - area.left },
    { ...beside, left: partRight, width: right - partRight },
  ].filter(({ width, height }) => width > 0 && height > 0)
}
