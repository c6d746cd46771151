/*
 * Moves the loaded model when a plugin asks, and converts placements to and from the model's file.
 * A request passes its checks first, is then turned into a complete target placement, and goes to
 * the model's `Movement`. The two file conversions undo each other and have to be changed
 * together.
 */
import { clamp } from '../../shared/numbers.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { ModelFile } from './model-file.ts'
import type { Models } from './models.ts'
import { Movement, type Placement, shorterTurn } from './movement.ts'
import { ApiError, flagIn, isBetween, numberIn, type RequestTable } from './request.ts'
import { fromStage, toStage } from './stage.ts'

/**
 * Largest distance from 0 in either direction. The keys also decide which members `givenValues`
 * reads.
 */
const limits: Placement = { positionX: 1000, positionY: 1000, rotation: 360, size: 100 }

export function positionRequests(models: Models): RequestTable {
  return {
    MoveModelRequest(data) {
      if (!models.current) throw new ApiError(300, 'No model is loaded.')
      // Only a missing member gives 301; null passes and then counts as 0 or false.
      if (data.timeInSeconds === undefined || data.valuesAreRelativeToModel === undefined) {
        throw new ApiError(301, 'timeInSeconds and valuesAreRelativeToModel are required.')
      }
      const seconds = numberIn(data, 'timeInSeconds')
      const given = givenValues(data)
      if (!isBetween(seconds, 0, 2) || !isInRange(given)) throw new ApiError(302, 'A value is out of range.')
      const { movement } = models.current
      const relative = flagIn(data, 'valuesAreRelativeToModel')
      movement.moveTo(relative ? movedBy(movement.now, given) : movedTo(movement.now, given), seconds)
      return {}
    },
  }
}

function givenValues(data: UnknownRecord): Partial<Placement> {
  // Values left out stay out, so that the model keeps them instead of moving to 0.
  const given = Object.keys(limits).filter(name => data[name] !== undefined && data[name] !== null)
  return Object.fromEntries(given.map(name => [name, numberIn(data, name)]))
}

function isInRange(values: Partial<Placement>): boolean {
  return Object.entries(values).every(([name, value]) => Math.abs(value) <= limits[name as keyof Placement])
}

function movedTo(present: Placement, target: Partial<Placement>): Placement {
  const rotation = shorterTurn(present.rotation, target.rotation ?? present.rotation)
  return { ...present, ...target, rotation }
}

function movedBy(present: Placement, change: Partial<Placement>): Placement {
  // `isInRange` has checked only the change, so the sum is limited here: 900 + 300 becomes 1000.
  // The rotation is not limited: 350 + 20 gives 370.
  const moved = (name: 'positionX' | 'positionY' | 'size') =>
    clamp(present[name] + (change[name] ?? 0), -limits[name], limits[name])
  return {
    positionX: moved('positionX'),
    positionY: moved('positionY'),
    size: moved('size'),
    rotation: present.rotation + (change.rotation ?? 0),
  }
}

/** Converts a position to the format of the model's file, with a quaternion as rotation and a scale as size. */
export function placementForFile(placement: Placement): ModelFile['SavedModelPosition'] {
  // A quaternion holds half the angle, hence 360 instead of 180, and the file turns the other way.
  // A rotation of 90 gives z ≈ -0.707 and w ≈ 0.707.
  const halfAngle = (-placement.rotation * Math.PI) / 360
  // Size 0 is scale 1, 100 is 2, and -50 is 0.5.
  const scale = placement.size / 100 + 1
  return {
    Position: toStage(placement),
    Rotation: { x: 0, y: 0, z: Math.sin(halfAngle), w: Math.cos(halfAngle) },
    Scale: { x: scale, y: scale, z: 1 },
  }
}

export function movementFromFile(saved: ModelFile['SavedModelPosition']): Movement {
  // Reverses `placementForFile`: z ≈ -0.707 and w ≈ 0.707 give 90 again.
  const rotation = (Math.atan2(saved.Rotation.z, saved.Rotation.w) * -360) / Math.PI
  return new Movement({ ...fromStage(saved.Position), rotation, size: (saved.Scale.x - 1) * 100 })
}
