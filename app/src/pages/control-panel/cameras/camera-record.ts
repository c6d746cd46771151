import { trimmedText, type UnknownRecord } from '../../../../../shared/records.ts'
import type { Language } from '../../../config/features.ts'
import { numberOr } from '../workflow/values.ts'
import { adjustmentsOf, type BodyTypeAdjustments } from './body-types.ts'
import { type ModelPlacement, placementOf } from './placement.ts'

/** Seconds. */
export const CAMERA_DEFAULT_TIME = 0.3

export type TextsByLanguage = Readonly<Partial<Record<Language, string>>>

/** A saved position of the model. Packages contain these records, so unknown members are kept. */
export interface CameraRecord extends UnknownRecord, ModelPlacement {
  readonly id: string
  readonly name: string
  /** Files of the expressions that are turned on while the model moves to this camera. */
  readonly expressionIds: readonly string[]
  readonly timeInSeconds: number
  /** Null or empty if the camera uses the global adjustments. */
  readonly bodyTypeAdjustments: BodyTypeAdjustments | null
  /** Milliseconds since 1970. */
  readonly createdAt: number
  readonly source?: string
  readonly meta?: UnknownRecord
  readonly nameI18n?: TextsByLanguage
  /** Instructions for the users of a package, who save this camera for their own model. */
  readonly bindingHintI18n?: TextsByLanguage
  readonly cameraGuide?: UnknownRecord
}

/** Completes a record from storage, a package or a bundle. */
export function normalizedCamera(data: object): CameraRecord {
  const given: UnknownRecord = { ...data }
  const { id, name, expressionIds, timeInSeconds, bodyTypeAdjustments, createdAt } = given
  return {
    ...given,
    ...placementOf(given),
    id: String(id ?? '') || newCameraId(),
    name: trimmedText(name) || '导入镜头',
    expressionIds: Array.isArray(expressionIds) ? expressionIds.map(String) : [],
    timeInSeconds: numberOr(timeInSeconds, CAMERA_DEFAULT_TIME),
    bodyTypeAdjustments: adjustmentsOf(bodyTypeAdjustments),
    createdAt: numberOr(createdAt, Date.now()),
  }
}

export function newCameraId(): string {
  return `cam_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`
}
