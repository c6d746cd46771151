/*
 * Expands the compact `effectTable` into full descriptions of effects and their settings when the
 * module loads. Ids and explanations are derived from the table's keys, and types, ranges and
 * defaults from its short texts. `findEffectConfig` then finds a setting by either form of its id.
 */
import { effectTable } from './effect-table.ts'

export type EffectValueType = 'float' | 'int' | 'bool' | 'color' | 'sceneItem'

export interface EffectConfig {
  readonly enumID: string
  readonly internalID: string
  readonly explanation: string
  readonly type: EffectValueType
  /** True for the setting that turns the effect on when it is above 0. */
  readonly activates: boolean
  readonly min: number
  readonly max: number
  /** Default value as text, the form that the API uses. */
  readonly defaultValue: string
  readonly hasAlpha: boolean
}

export interface Effect {
  readonly enumID: string
  readonly internalID: string
  readonly explanation: string
  readonly isRestricted: boolean
  readonly configs: readonly EffectConfig[]
}

export const effects: readonly Effect[] = Object.entries(effectTable).map(([enumID, values]) => ({
  enumID,
  internalID: snakeCase(enumID),
  explanation: inWords(enumID),
  isRestricted: enumID === 'ModelGlitch',
  configs: Object.entries(values).map(([name, kind]) => effectConfig(enumID, name, kind)),
}))

export const effectConfigs: readonly EffectConfig[] = effects.flatMap(({ configs }) => configs)

/**
 * Both forms lead to the same entry. `Custom1_TextureFile` and `custom_1-texture_file` both become
 * `custom1texturefile`, for example.
 */
const configsByPlainID = new Map(
  effectConfigs.flatMap(config => [
    [plainID(config.enumID), config],
    [plainID(config.internalID), config],
  ]),
)

/** Finds a setting by its id. Ignores letter case, "_" and "-". */
export function findEffectConfig(id: string): EffectConfig | undefined {
  return configsByPlainID.get(plainID(id))
}

export function plainID(id: string): string {
  return id.toLowerCase().replace(/[_-]/g, '')
}

/**
 * Parses a table text, which is a kind followed by its parameters. `float 0 10 5` gives the range
 * 0 to 10 and the default `5`, since the last word is the default. A `switch` becomes a float from
 * 0 to 1 that starts at 0, and `translucent` a color with alpha. Kinds without a range get 0 for
 * both limits.
 */
function effectConfig(effectID: string, name: string, description: string): EffectConfig {
  const [kind = '', ...rest] = description.split(' ')
  const isNumber = kind === 'float' || kind === 'int'
  const [min = 0, max = 0] = kind === 'switch' ? [0, 1] : isNumber ? rest.map(Number) : []
  return {
    enumID: `${effectID}_${name}`,
    internalID: `${snakeCase(effectID)}-${snakeCase(name)}`,
    explanation: inWords(name),
    type: kind === 'switch' ? 'float' : kind === 'translucent' ? 'color' : (kind as EffectValueType),
    activates: kind === 'switch',
    min,
    max,
    defaultValue: kind === 'switch' ? '0' : (rest.at(-1) ?? ''),
    hasAlpha: kind === 'translucent',
  }
}

/** Converts `Custom1TextureFile` to `custom_1_texture_file`. */
function snakeCase(name: string): string {
  // Splits before a capital or digit that follows a small letter, and before a capital that
  // follows a digit. A run of capitals stays together, so `HDRGlow` becomes `hdrglow`.
  return name.replace(/(?<=[a-z])(?=[A-Z0-9])|(?<=\d)(?=[A-Z])/g, '_').toLowerCase()
}

function inWords(name: string): string {
  const words = snakeCase(name).replaceAll('_', ' ')
  return words.charAt(0).toUpperCase() + words.slice(1)
}
