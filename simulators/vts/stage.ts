import { type Placement, positiveAngle } from './movement.ts'

export const windowSize = { width: 1280, height: 720 }

/** Half the height of the scene in the unit of files. The origin is in the middle. */
const halfHeight = 60
const halfWidth = (halfHeight * windowSize.width) / windowSize.height

export interface StagePoint {
  readonly x: number
  readonly y: number
  readonly z: number
}

export function toStage(placement: Placement): StagePoint {
  return { x: placement.positionX * halfWidth, y: placement.positionY * halfHeight, z: 0 }
}

export function fromStage(point: StagePoint): { positionX: number; positionY: number } {
  return { positionX: point.x / halfWidth, positionY: point.y / halfHeight }
}

/** Converts an angle between files, which count counter-clockwise, and the API, which counts clockwise. */
export function turnedRound(degrees: number): number {
  return positiveAngle(-degrees)
}
