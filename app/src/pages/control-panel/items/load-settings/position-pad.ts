/** The pad shows VTube Studio's picture from -1 to 1 on both axes, with the middle of the stage in its own. */

export interface Position {
  readonly positionX: number
  readonly positionY: number
}

type Rectangle = Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>

export function positionAt(x: number, y: number, { left, top, width, height }: Rectangle): Position {
  return {
    positionX: withinPad((2 * (x - left)) / Math.max(1, width) - 1),
    positionY: withinPad(1 - (2 * (y - top)) / Math.max(1, height)),
  }
}

/** Where the dot stands, in percent. What lies outside of the pad is shown on its edge. */
export function dotAt({ positionX, positionY }: Position): { readonly left: number; readonly top: number } {
  return { left: (withinPad(positionX) + 1) * 50, top: (1 - withinPad(positionY)) * 50 }
}

function withinPad(value: number): number {
  return Math.min(1, Math.max(-1, value))
}
