import { clamp } from '../../../../../../shared/numbers.ts'
import { isRecord, trimmedText, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { PhysicsWindPayload } from '../../../../../bridge/control-panel.ts'
import { numberOr } from '../../workflow/values.ts'

/** Resource id of the wind. */
export const CP_PHYSICS_WIND_ID = 'physics_wind'
export const CP_PHYSICS_WIND_SETTINGS_KEY = 'backgroundPhysicsWind'

/** Settings that the user can change. */
export interface WindForce {
  /** Direction and force, from -100 to 100. */
  readonly baseWind: number
  readonly strength: number
  readonly windMultiplier: number
  /** Duration of a workflow step. */
  readonly durationSeconds: number
  /** Time between two requests. */
  readonly updateIntervalSeconds: number
  /** Time after which VTube Studio ends the wind of one request. */
  readonly overrideSeconds: number
}

export interface PhysicsWindSettings extends UnknownRecord, WindForce {
  readonly id: string
  readonly name: string
  /** Maximum number of the model's physics groups that the wind moves. */
  readonly maxGroups: number
}

export const CP_PHYSICS_WIND_DEFAULT: PhysicsWindSettings = {
  id: CP_PHYSICS_WIND_ID,
  name: '物理风效',
  ...force(45, 1.25, 10, 0.8, 1.4),
  maxGroups: 16,
}

/** Winds that workflows of earlier versions refer to by id. */
export const CP_PHYSICS_WIND_LEGACY_PRESETS: Readonly<Record<string, WindForce>> = {
  wind_breeze: force(28, 1.12, 8, 0.9, 1.4),
  wind_medium: force(55, 1.35, 10, 0.8, 1.4),
  wind_strong: force(85, 1.75, 12, 0.7, 1.3),
}

export const CP_PHYSICS_WIND_QUICK_PRESETS: readonly { readonly label: string; readonly force: WindForce }[] = [
  { label: 'cp.backgrounds.windPreset.weak', force: force(24, 1.1, 8, 0.9, 1.4) },
  { label: 'cp.backgrounds.windPreset.medium', force: force(48, 1.3, 10, 0.8, 1.4) },
  { label: 'cp.backgrounds.windPreset.strong', force: force(76, 1.65, 12, 0.65, 1.3) },
  { label: 'cp.backgrounds.windPreset.storm', force: force(100, 2, 14, 0.5, 1.1) },
]

function force(
  baseWind: number,
  strength: number,
  durationSeconds: number,
  updateIntervalSeconds: number,
  overrideSeconds: number,
): WindForce {
  return { baseWind, strength, windMultiplier: strength, durationSeconds, updateIntervalSeconds, overrideSeconds }
}

const limits = {
  baseWind: [-100, 100],
  strength: [0, 2],
  windMultiplier: [0, 2],
  durationSeconds: [0.5, 120],
  updateIntervalSeconds: [0.5, 5],
  overrideSeconds: [0.5, 5],
  maxGroups: [1, 64],
} as const satisfies Readonly<Record<string, readonly [least: number, most: number]>>

/** Returns complete wind settings: missing values get the default, others are limited to the valid range. */
export function normalizedWind(given: unknown): PhysicsWindSettings {
  const settings: UnknownRecord = isRecord(given) ? given : {}
  const value = (member: keyof typeof limits) => {
    const [least, most] = limits[member]
    const defaultValue = CP_PHYSICS_WIND_DEFAULT[member]
    return clamp(numberOr(settings[member] ?? defaultValue, defaultValue), least, most)
  }
  return {
    ...settings,
    id: CP_PHYSICS_WIND_ID,
    name: trimmedText(settings.name) || CP_PHYSICS_WIND_DEFAULT.name,
    baseWind: value('baseWind'),
    strength: value('strength'),
    windMultiplier: value('windMultiplier'),
    durationSeconds: value('durationSeconds'),
    updateIntervalSeconds: value('updateIntervalSeconds'),
    overrideSeconds: value('overrideSeconds'),
    maxGroups: Math.round(value('maxGroups')),
  }
}

/** Returns the wind with this id. Null if there is none. */
export function windNamed(id: string, settings: PhysicsWindSettings): PhysicsWindSettings | null {
  const name = id.trim()
  if (name === '' || name === CP_PHYSICS_WIND_ID) return settings
  if (!Object.hasOwn(CP_PHYSICS_WIND_LEGACY_PRESETS, name)) return null
  return { ...settings, ...CP_PHYSICS_WIND_LEGACY_PRESETS[name], id: name }
}

/** Returns the request to VTube Studio. Values of workflow steps may exceed the sliders' range. */
export function windPayload(wind: PhysicsWindSettings, changes: UnknownRecord): Required<PhysicsWindPayload> {
  const value = (member: 'baseWind' | 'strength' | 'windMultiplier' | 'overrideSeconds' | 'maxGroups') =>
    numberOr(changes[member] ?? wind[member], wind[member])
  return {
    enabled: changes.enabled !== false,
    baseWind: value('baseWind'),
    strength: value('strength'),
    windMultiplier: value('windMultiplier'),
    overrideSeconds: clamp(value('overrideSeconds'), 0.5, 5),
    maxGroups: value('maxGroups'),
  }
}

export const noWind = { enabled: false, baseWind: 0, strength: 1, windMultiplier: 1, overrideSeconds: 0.6 } as const
