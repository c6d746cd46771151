import type { UnknownRecord } from '../../../../../shared/records.ts'
import type { Language } from '../../../config/features.ts'
import { numberOr } from '../workflow/values.ts'
import { adjustmentsOf, type BodyTypeAdjustments } from './body-types.ts'
import { type ModelPlacement, placementOf } from './placement.ts'

/** In seconds. */
export const CAMERA_DEFAULT_TIME = 0.3

export type TextsByLanguage = Readonly<Partial<Record<Language, string>>>

/** A saved camera: where the model stood. Others' packages carry it as it is, so members that are not known here stay. */
export interface CameraRecord extends UnknownRecord, ModelPlacement {
  readonly id: string
  readonly name: string
  /** Files of the expressions that are on while the model moves there. */
  readonly expressionIds: readonly string[]
  readonly timeInSeconds: number
  /** Null, or without members, for a camera that follows the adjustment for all. */
  readonly bodyTypeAdjustments: BodyTypeAdjustments | null
  /** In milliseconds. */
  readonly createdAt: number
  readonly source?: string
  readonly meta?: UnknownRecord
  readonly nameI18n?: TextsByLanguage
  /** What the users of a package are told when they save the camera for their own model. */
  readonly bindingHintI18n?: TextsByLanguage
  readonly cameraGuide?: UnknownRecord
}

/** Completes a record of any origin. */
export function normalizedCamera(data: object): CameraRecord {
  const given: UnknownRecord = { ...data }
  const { id, name, expressionIds, timeInSeconds, bodyTypeAdjustments, createdAt } = given
  return {
    ...given,
    ...placementOf(given),
    id: String(id ?? '') || newCameraId(),
    name: String(name ?? '').trim() || '导入镜头',
    expressionIds: Array.isArray(expressionIds) ? expressionIds.map(String) : [],
    timeInSeconds: numberOr(timeInSeconds, CAMERA_DEFAULT_TIME),
    bodyTypeAdjustments: adjustmentsOf(bodyTypeAdjustments),
    createdAt: numberOr(createdAt, Date.now()),
  }
}

export function newCameraId(): string {
  return `cam_${Date.now().toString(36)}${Math.random().toString(36).slice(2, 6)}`
}
