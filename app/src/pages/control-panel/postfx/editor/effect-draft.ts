import type {
  EffectList,
  PostProcessingConfigEntry,
  PostProcessingEffect,
} from '../../../../../bridge/control-panel.ts'
import type { EffectValues } from '../effect-controller.ts'

/** All effects with their edited values. Values are texts, as VTube Studio expects. */
export interface EffectDraft {
  readonly effects: readonly PostProcessingEffect[]
  /** Values by the id of their setting. */
  readonly values: ReadonlyMap<string, string>
  /** Id of the selected effect, whose settings are shown. */
  readonly selected: string
  readonly restrictedAllowed: boolean
}

/** Returns the id of an effect or setting. VTube Studio has two ids for each; the readable one is preferred. */
export function idOf({ enumID, internalID }: { readonly enumID: string; readonly internalID: string }): string {
  return enumID || internalID
}

/** Starts the editing of effects. A new preset gets the current values, with all effects off and no files. */
export function newDraft(
  list: EffectList,
  { isNew, selected }: { readonly isNew: boolean; readonly selected: string },
): EffectDraft {
  const { restrictedAllowed } = list
  const effects = isNew ? list.effects.map(effect => ({ ...effect, effectIsActive: false })) : list.effects
  const values = effects.flatMap(effect =>
    effect.configEntries.map(
      entry => [idOf(entry), isNew && fileSourceOf(effect, entry) ? '' : valueIn(entry)] as const,
    ),
  )
  const opened = effects.find(effect => idOf(effect) === selected) ?? effects.find(isActive) ?? effects[0]
  return { effects, values: new Map(values), selected: opened ? idOf(opened) : '', restrictedAllowed }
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

export function withValue(draft: EffectDraft, configID: string, value: string): EffectDraft {
  const values = new Map(draft.values).set(configID, value)
  const effects = draft.effects.map(effect =>
    configID === strengthOf(effect) ? { ...effect, effectIsActive: Number(value) > 0 } : effect,
  )
  return { ...draft, values, effects }
}

/** Returns the id of the setting that turns an effect on and sets its strength. A few effects have none. */
export function strengthOf(effect: PostProcessingEffect): string {
  return `${idOf(effect)}_Strength`
}

/** Whether the effect can't be edited, because the user hasn't allowed restricted effects in VTube Studio. */
export function isLocked({ restrictedAllowed }: EffectDraft, { effectIsRestricted }: PostProcessingEffect): boolean {
  return effectIsRestricted && !restrictedAllowed
}

/** Returns the values to send. Null if there are none: VTube Studio would set everything to its default. */
export function valuesToSend(draft: EffectDraft, preset: string): EffectValues | null {
  const open = draft.effects.filter(effect => !isLocked(draft, effect))
  const entries = open.flatMap(({ configEntries }) => configEntries)
  const list = kinds.flatMap(types =>
    entries
      .filter(({ type }) => types.includes(type))
      .map(entry => ({ configID: idOf(entry), configValue: draft.values.get(idOf(entry)) ?? '' })),
  )
  if (list.length === 0) return null
  return {
    valuesJson: JSON.stringify(list),
    setsOthersToDefault: open.length === draft.effects.length,
    usesRestricted: draft.restrictedAllowed,
    preset,
  }
}

/** Types of settings, in the order in which their values are sent. */
const kinds: readonly (readonly PostProcessingConfigEntry['type'][])[] = [
  ['float', 'int'],
  ['bool'],
  ['color'],
  ['sceneitem', 'string'],
]

/** The tab whose files a setting accepts. */
export type FileSource = 'items' | 'backgrounds'

/** Returns which files a setting accepts, or null if it accepts none. VTube Studio spells the ids in several ways. */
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
