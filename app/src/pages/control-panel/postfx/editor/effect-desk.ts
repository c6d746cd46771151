import type {
  EffectList,
  PostProcessingConfigEntry,
  PostProcessingEffect,
} from '../../../../../bridge/control-panel.ts'
import type { EffectWish } from '../effect-stage.ts'

/** All effects with their values while they are edited. Values are texts, as VTube Studio takes them. */
export interface EffectDesk {
  readonly effects: readonly PostProcessingEffect[]
  /** By config id. */
  readonly values: ReadonlyMap<string, string>
  /** The effect whose settings lie open. */
  readonly chosen: string
  readonly restrictedAllowed: boolean
}

/** VTube Studio calls each thing by two names. The readable one comes first. */
export function idOf({ enumID, internalID }: { readonly enumID: string; readonly internalID: string }): string {
  return enumID || internalID
}

/** A new effect starts from the values on stage, with everything off and no files. */
export function deskOf(
  list: EffectList,
  { isNew, chosen }: { readonly isNew: boolean; readonly chosen: string },
): EffectDesk {
  const { restrictedAllowed } = list
  const effects = isNew ? list.effects.map(effect => ({ ...effect, effectIsActive: false })) : list.effects
  const values = effects.flatMap(effect =>
    effect.configEntries.map(
      entry => [idOf(entry), isNew && fileSourceOf(effect, entry) ? '' : valueIn(entry)] as const,
    ),
  )
  const opened = effects.find(effect => idOf(effect) === chosen) ?? effects.find(isActive) ?? effects[0]
  return { effects, values: new Map(values), chosen: opened ? idOf(opened) : '', restrictedAllowed }
}

const isActive = ({ effectIsActive }: PostProcessingEffect) => effectIsActive

function valueIn(entry: PostProcessingConfigEntry): string {
  switch (entry.type) {
    case 'float':
      return String(entry.floatValue)
    case 'int':
      return String(entry.intValue)
    case 'bool':
      return String(entry.boolValue)
    case 'color':
      return entry.colorValue || 'FFFFFFFF'
    case 'sceneitem':
      return entry.sceneItemValue
    case 'string':
      return entry.stringValue
  }
}

export function withValue(desk: EffectDesk, configID: string, value: string): EffectDesk {
  const values = new Map(desk.values).set(configID, value)
  const effects = desk.effects.map(effect =>
    configID === strengthOf(effect) ? { ...effect, effectIsActive: Number(value) > 0 } : effect,
  )
  return { ...desk, values, effects }
}

/** The setting that turns an effect on and says how much of it there is. A few effects have none. */
export function strengthOf(effect: PostProcessingEffect): string {
  return `${idOf(effect)}_Strength`
}

/** To look at, not to touch, until the user allows such effects in VTube Studio. */
export function isLocked({ restrictedAllowed }: EffectDesk, { effectIsRestricted }: PostProcessingEffect): boolean {
  return effectIsRestricted && !restrictedAllowed
}

/** Null when there is nothing to send: without values, VTube Studio would set everything to its default. */
export function wishOf(desk: EffectDesk, preset: string): EffectWish | null {
  const open = desk.effects.filter(effect => !isLocked(desk, effect))
  const entries = open.flatMap(({ configEntries }) => configEntries)
  const list = kinds.flatMap(types =>
    entries
      .filter(({ type }) => types.includes(type))
      .map(entry => ({ configID: idOf(entry), configValue: desk.values.get(idOf(entry)) ?? '' })),
  )
  if (list.length === 0) return null
  return {
    valuesJson: JSON.stringify(list),
    setsOthersToDefault: open.length === desk.effects.length,
    usesRestricted: desk.restrictedAllowed,
    preset,
  }
}

/** The order in which the values are sent. */
const kinds: readonly (readonly PostProcessingConfigEntry['type'][])[] = [
  ['float', 'int'],
  ['bool'],
  ['color'],
  ['sceneitem', 'string'],
]

/** Where the file of a setting is chosen. */
export type FileSource = 'items' | 'backgrounds'

/** Null for a setting that takes no file. VTube Studio spells the ids in several ways. */
export function fileSourceOf(effect: PostProcessingEffect, entry: PostProcessingConfigEntry): FileSource | null {
  if (entry.type !== 'sceneitem' && entry.type !== 'string') return null
  const keys = [
    entry.internalID,
    entry.enumID,
    `${idOf(effect)}-${idOf(entry)}`,
    `${effect.internalID}-${entry.internalID || entry.enumID}`,
  ].map(key => key.toLowerCase().replace(/[^a-z0-9\u4e00-\u9fff]/g, ''))
  const some = (...words: readonly string[]) => keys.some(key => words.every(word => key.includes(word)))
  if (some('simpleoverlay', 'texturefile')) return 'backgrounds'
  const isItem = some('texturefile', 'customparticles') || some('texturefile', 'particleshower')
  return entry.type === 'sceneitem' || isItem ? 'items' : null
}
