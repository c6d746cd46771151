import { isRecord } from '../../../../../shared/records.ts'
import { numberOr } from '../workflow/values.ts'

/** What is added to a camera's placement for models of another build than the one it was saved for. */
export interface BodyTypeAdjustments {
  readonly preset?: string
  /** The preset's Chinese name. */
  readonly label?: string
  readonly sizeOffset?: number
  readonly yOffset?: number
  readonly xOffset?: number
  /** In degrees. */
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

/** Cameras are saved for the youth. */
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

/** As it was stored. A text would be put behind the model's size, not added to it. */
export function adjustmentsOf(stored: unknown): BodyTypeAdjustments | null {
  if (!isRecord(stored)) return null
  const offsets = (['sizeOffset', 'yOffset', 'xOffset', 'rotationOffset'] as const).filter(name => name in stored)
  return { ...stored, ...Object.fromEntries(offsets.map(name => [name, numberOr(stored[name], 0)])) }
}

/** One with members counts, even if they are all 0: the camera then follows no other. */
export function hasAdjustments(adjustments: unknown): adjustments is BodyTypeAdjustments {
  return typeof adjustments === 'object' && adjustments !== null && Object.keys(adjustments).length > 0
}
