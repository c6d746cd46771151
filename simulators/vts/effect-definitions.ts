export type EffectValueType = 'float' | 'int' | 'bool' | 'color' | 'sceneItem'

export interface EffectConfig {
  readonly enumID: string
  readonly internalID: string
  readonly explanation: string
  readonly type: EffectValueType
  /** Above 0, the effect is on. */
  readonly activates: boolean
  readonly min: number
  readonly max: number
  /** Values are kept as the texts that the API takes. */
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

type Row =
  | readonly [name: string, explanation: string, type: 'float' | 'int', min: number, max: number, defaultValue: number]
  | readonly [
      name: string,
      explanation: string,
      type: 'switch' | 'bool' | 'color' | 'alphaColor' | 'sceneItem',
      string?,
    ]

/** Four of the many effects, chosen so that every type of value and a restricted effect are among them. */
export const effects: readonly Effect[] = [
  effect('ColorGrading', 'Color grading', [
    ['Strength', 'Effect on/off', 'switch'],
    ['HueShift', 'Hue shift', 'float', -180, 180, 0],
    ['Saturation', 'Saturation', 'float', -100, 100, 0],
    ['Brightness', 'Brightness', 'float', -100, 100, 0],
    ['Contrast', 'Contrast', 'float', -100, 100, 0],
    ['ColorFilter', 'Color filter', 'color', 'FFFFFFFF'],
    ['WhitebalanceTemperature', 'Whitebalance temperature', 'float', -100, 100, 0],
    ['WhitebalanceTint', 'Whitebalance tint', 'float', -100, 100, 0],
    ['Invert', 'Invert color', 'float', 0, 1, 0],
  ]),
  effect('Bloom', 'Bloom', [
    ['Strength', 'Effect on/off', 'switch'],
    ['ModelColorDarken', 'Model color darken', 'float', 0, 1, 0.5],
    ['BackgroundColorDarken', 'Background color darken', 'float', 0, 1, 0],
    ['MainThreshold', 'Bloom threshold', 'float', 0, 1, 0.4],
    ['MainIntensity', 'Bloom intensity', 'float', 0, 1, 0.3],
    ['MainColorTint', 'Bloom tint color', 'color', '62159BFF'],
    ['StreakThreshold', 'Light streak threshold', 'float', 0, 1, 0.4],
    ['StreakIntensity', 'Light streak intensity', 'float', 0, 1, 0.3],
    ['StreakColorTint', 'Light streak tint color', 'color', '870B8FFF'],
    ['StreakVertical', 'Light streak vertical', 'bool', 'false'],
    ['MicIncreasesBloom', 'Microphone volume boosts strength', 'float', 0, 1, 0],
    ['Quality', 'Bloom quality', 'int', 0, 10, 7],
  ]),
  effect('SimpleOverlay', 'Simple overlay', [
    ['Strength', 'Effect on/off', 'switch'],
    ['TextureFile', 'Overlay image file', 'sceneItem', ''],
    ['ZoomIn', 'Zoom in', 'float', 0, 1, 0.35],
    ['TrackingX', 'Move from X tracking', 'float', -2, 2, -0.5],
    ['TrackingY', 'Move from Y tracking', 'float', -2, 2, -0.5],
    ['TrackingSmoothing', 'Tracking movement smoothing', 'float', 0, 1, 0.3],
    ['RandomMovementX', 'Move X randomly', 'float', 0, 2, 0.4],
    ['RandomMovementY', 'Move Y randomly', 'float', 0, 2, 0.4],
    ['RandomMovementRotation', 'Rotate randomly', 'float', 0, 2, 0.1],
    ['RandomMovementSpeed', 'Random movement speed', 'float', 0.01, 2, 0.2],
    ['TintColor', 'Tint color', 'alphaColor', 'FFFFFFFF'],
  ]),
  effect(
    'ModelGlitch',
    'Model glitch',
    [
      ['StrengthExplode', 'Explode model parts', 'switch'],
      ['StrengthWiggle', 'Wiggle model parts', 'switch'],
      ['StrengthPulse', 'Pulsate model parts', 'switch'],
      ['StrengthLiquify', 'Liquify model parts', 'switch'],
    ],
    true,
  ),
]

export const effectConfigs: readonly EffectConfig[] = effects.flatMap(({ configs }) => configs)

const configsByPlainID = new Map(
  effectConfigs.flatMap(config => [
    [plainID(config.enumID), config],
    [plainID(config.internalID), config],
  ]),
)

/** Takes an id in any case, with or without "_" and "-". */
export function findEffectConfig(id: string): EffectConfig | undefined {
  return configsByPlainID.get(plainID(id))
}

export function plainID(id: string): string {
  return id.toLowerCase().replace(/[_-]/g, '')
}

function effect(enumID: string, explanation: string, rows: readonly Row[], isRestricted = false): Effect {
  const internalID = snakeCase(enumID)
  const configs = rows.map(([name, text, kind, ...rest]): EffectConfig => {
    const isNumber = kind === 'float' || kind === 'int'
    const [min = 0, max = 0] = kind === 'switch' ? [0, 1] : isNumber ? (rest as number[]) : []
    return {
      enumID: `${enumID}_${name}`,
      internalID: `${internalID}-${snakeCase(name)}`,
      explanation: text,
      type: kind === 'switch' ? 'float' : kind === 'alphaColor' ? 'color' : kind,
      activates: kind === 'switch',
      min,
      max,
      defaultValue: kind === 'switch' ? '0' : String(rest.at(-1) ?? ''),
      hasAlpha: kind === 'alphaColor',
    }
  })
  return { enumID, internalID, explanation, isRestricted, configs }
}

function snakeCase(name: string): string {
  return name.replace(/(?<=[a-z])(?=[A-Z])/g, '_').toLowerCase()
}
