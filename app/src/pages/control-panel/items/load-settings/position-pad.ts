/**
 * Position in VTube Studio's window, from -1 to 1 on both axes. The origin is the center of the window and of the pad.
 */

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

/** Returns the position of the pad's dot in percent. Positions outside the pad are shown on its edge. */
export function dotAt({ positionX, positionY }: Position): { readonly left: number; readonly top: number } {
  return { left: (withinPad(positionX) + 1) * 50, top: (1 - withinPad(positionY)) * 50 }
}

function withinPad(value: number): number {
  return Math.min(1, Math.max(-1, value))
}
