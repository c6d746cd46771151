import { clamp } from '../../../shared/numbers.ts'
import { isRecord } from '../../../shared/records.ts'
import { failed } from '../../failures.ts'
import type { Action } from '../action.ts'
import { refusalText, texts } from '../errors.ts'
import type { AnswerOf, DataOf } from '../requests.ts'
import type { CachedValue } from '../session.ts'
import { numberOf } from './payload.ts'

/** Sets the wind. VTube Studio drops it after `overrideSeconds`, so callers repeat the request before that. */
const physicsWind: Action = async ({ session, payload }) => {
  const physics = await session.readCached(physicsOfModel)
  if (!physics.modelLoaded) return failed(texts.noModel)
  if (!physics.modelHasPhysics) return failed(refusalText(701))
  if (!physics.physicsSwitchedOn) {
    return failed({
      zh: '该模型在 VTube Studio 中关闭了物理效果',
      en: 'Physics are switched off for this model in VTube Studio',
      ja: 'VTube Studio でこのモデルの物理演算がオフになっています',
    })
  }
  const groups = physics.physicsGroups.map(({ groupID }) => groupID)
  await session.request('SetCurrentModelPhysicsRequest', windOverrides(payload.opts, groups))
  return { success: true }
}

/**
 * The physics settings are cached, since only the user changes them: VTube Studio's answer leaves out what plugins have
 * set.
 */
const physicsOfModel: CachedValue<AnswerOf<'GetCurrentModelPhysicsRequest'>> = {
  staleAfter: ['ModelLoadedEvent', 'ModelConfigChangedEvent'],
  read: session => session.request('GetCurrentModelPhysicsRequest'),
}

/** Builds the request. VTube Studio's wind has a strength but no direction. */
export function windOverrides(opts: unknown, groupIDs: readonly string[]): DataOf<'SetCurrentModelPhysicsRequest'> {
  const wanted = isRecord(opts) ? opts : {}
  const isOn = wanted.enabled !== false
  const overrideSeconds = clamp(numberOf(wanted.overrideSeconds) ?? 2, 0.5, 5)
  const ids = groupIDs.slice(0, Math.max(numberOf(wanted.maxGroups) ?? groupIDs.length, 0))
  const baseWind = isOn ? Math.round(clamp(Math.abs(numberOf(wanted.baseWind) ?? 0), 0, 100)) : 0
  const windMultiplier = isOn ? clamp(numberOf(wanted.windMultiplier) ?? 1, 0, 2) : 1
  const strength = isOn ? clamp(numberOf(wanted.strength) ?? 1, 0, 2) : 1
  const group = (id: string, value: number) => ({ id, value, setBaseValue: false, overrideSeconds })
  return {
    windOverrides: [
      { id: '', value: baseWind, setBaseValue: true, overrideSeconds },
      ...ids.map(id => group(id, windMultiplier)),
    ],
    strengthOverrides: ids.map(id => group(id, strength)),
  }
}

export const windActions = { physics_wind: physicsWind }
