import { isRecord } from '../../../../../shared/records.ts'
import { numberOr } from '../workflow/values.ts'
import type { ModelPlacement } from './placement.ts'

/** Values that are added to a camera's position, for models with another build than the camera was saved for. */
export interface BodyTypeAdjustments {
  readonly preset?: string
  /** The preset's Chinese name. */
  readonly label?: string
  readonly sizeOffset?: number
  /** Hundredths of VTube Studio's unit, in which the picture goes from -1 to 1. */
  readonly yOffset?: number
  /** Hundredths, like `yOffset`. */
  readonly xOffset?: number
  /** Degrees. */
  readonly rotationOffset?: number
}

export interface BodyTypePreset {
  readonly label: string
  readonly labelEn: string
  readonly sizeOffset: number
  readonly yOffset: number
  readonly xOffset: number
  readonly rotationOffset: number
}

/** Cameras are saved for the build `youth`. */
export const BODY_TYPE_PRESETS = {
  youth: preset('青年', 'Youth', 0, 0),
  adult: preset('成男/成女', 'Adult', 5, 3),
  teen: preset('少年少女', 'Teen', -5, -2),
  child: preset('小朋友', 'Child', -15, -8),
  chibi: preset('Q版/大头', 'Chibi', -20, 5),
} as const

export type BodyType = keyof typeof BODY_TYPE_PRESETS

function preset(label: string, labelEn: string, sizeOffset: number, yOffset: number): BodyTypePreset {
  return { label, labelEn, sizeOffset, yOffset, xOffset: 0, rotationOffset: 0 }
}

/** Returns where a model of this build stands when a model of the build `youth` stands at `placement`. */
export function fromYouth(placement: ModelPlacement, adjustments: BodyTypeAdjustments): ModelPlacement {
  return shifted(placement, adjustments, 1)
}

/** The reverse of `fromYouth`. */
export function toYouth(placement: ModelPlacement, adjustments: BodyTypeAdjustments): ModelPlacement {
  return shifted(placement, adjustments, -1)
}

function shifted(
  { positionX, positionY, rotation, size }: ModelPlacement,
  { xOffset = 0, yOffset = 0, rotationOffset = 0, sizeOffset = 0 }: BodyTypeAdjustments,
  direction: 1 | -1,
): ModelPlacement {
  return {
    positionX: positionX + (direction * xOffset) / 100,
    positionY: positionY + (direction * yOffset) / 100,
    rotation: rotation + direction * rotationOffset,
    size: size + direction * sizeOffset,
  }
}

/** Reads stored adjustments. Offsets become numbers, since a text would be appended to the size, not added. */
export function adjustmentsOf(stored: unknown): BodyTypeAdjustments | null {
  if (!isRecord(stored)) return null
  const offsets = (['sizeOffset', 'yOffset', 'xOffset', 'rotationOffset'] as const).filter(name => name in stored)
  return { ...stored, ...Object.fromEntries(offsets.map(name => [name, numberOr(stored[name], 0)])) }
}

/** Returns true if there are members, even if all of them are 0: the camera then ignores the global adjustments. */
export function hasAdjustments(adjustments: unknown): adjustments is BodyTypeAdjustments {
  return typeof adjustments === 'object' && adjustments !== null && Object.keys(adjustments).length > 0
}
