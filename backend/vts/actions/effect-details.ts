/*
 * Describes VTube Studio's visual effects with either their current values or those of a stored
 * preset. The effects come from the session and the preset's values from its file; both are turned
 * into text first, so one path converts them into typed entries. The functions for listing
 * effects, reading a preset and getting a value as text also serve effects.ts when it applies or
 * saves presets. Nothing is kept between calls.
 */
import { textOf } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { failed } from '../../failures.ts'
import type { ActionContext } from '../action.ts'
import { type EffectValues, readPreset, valuesOf } from '../effect-presets.ts'
import { refusalText } from '../errors.ts'
import type { Effect, EffectConfig } from '../requests.ts'
import type { Session } from '../session.ts'

export interface EffectList {
  /** True when the user allows plugins to use effects that can make the scene unrecognisable. */
  readonly restrictedAllowed: boolean
  readonly effects: readonly PostProcessingEffect[]
}

export interface PostProcessingEffect {
  readonly enumID: string
  readonly internalID: string
  readonly explanation: string
  /**
   * For a stored preset this is worked out from the preset's values, not from what is on stage.
   */
  readonly effectIsActive: boolean
  readonly effectIsRestricted: boolean
  readonly configEntries: readonly PostProcessingConfigEntry[]
}

/** One value of an effect. A colour has 8 hexadecimal digits; the last two are its opacity. */
export type PostProcessingConfigEntry = {
  readonly enumID: string
  readonly internalID: string
  readonly explanation: string
} & (
  | { readonly type: 'float'; readonly floatValue: number; readonly floatMin: number; readonly floatMax: number }
  | { readonly type: 'int'; readonly intValue: number; readonly intMin: number; readonly intMax: number }
  | { readonly type: 'bool'; readonly boolValue: boolean }
  | { readonly type: 'color'; readonly colorValue: string }
  | { readonly type: 'sceneitem'; readonly sceneItemValue: string }
  | { readonly type: 'string'; readonly stringValue: string }
)

export async function effectsDetail(context: ActionContext): Promise<Answer<EffectList>> {
  // `stage` keeps the rest of the answer, including which preset is active, for the check below.
  const { restrictedEffectsAllowed, postProcessingEffects, ...stage } = await listEffects(context.session)
  const preset = textOf(context.payload.presetName)
  // Three outcomes: null when no preset was named, an empty map when its file gave no values, else
  // the stored values by id.
  const stored = preset === '' ? null : await storedValues(context, preset, postProcessingEffects)
  // When the preset's file can't be understood, use the current values, provided that this preset is active
  const isOnStage = stage.presetIsActive && stage.activePreset === preset
  if (stored?.size === 0 && !isOnStage) return failed(refusalText(1203))
  // An empty map is passed on as null. Otherwise each value would count as lacking, and the
  // defaults would be shown instead of the current values.
  const effects = postProcessingEffects.map(effect => describeEffect(effect, stored?.size ? stored : null))
  return { success: true, restrictedAllowed: restrictedEffectsAllowed, effects }
}

/**
 * Describes an effect with the values of a stored preset, or with the current ones if `stored` is null. Values that a
 * preset lacks are the defaults.
 */
function describeEffect(effect: Effect, stored: EffectValues | null): PostProcessingEffect {
  const entries = effect.configEntries.map(entry => {
    // `??` replaces only a missing value, so an empty text stored in the preset is kept.
    const text = stored ? (stored.get(entry.internalID) ?? textIn(entry, 'Default')) : textIn(entry, 'Value')
    // An entry marked `activationConfig` switches its effect on when above zero: '0.4' does, '0'
    // doesn't. One such entry is enough for the effect to count as active in the preset.
    return { entry, shown: describeEntry(entry, text), isOn: entry.activationConfig && Number(text) > 0 }
  })
  return {
    enumID: effect.enumID,
    internalID: effect.internalID,
    explanation: effect.explanation,
    effectIsActive: stored ? entries.some(({ isOn }) => isOn) : effect.effectIsActive,
    effectIsRestricted: effect.effectIsRestricted,
    configEntries: entries.map(({ shown }) => shown),
  }
}

/**
 * Turns the text back into the type that the entry declares. The limits come from VTube Studio's
 * answer even when the value comes from a preset.
 */
function describeEntry(entry: EffectConfig, text: string): PostProcessingConfigEntry {
  const { enumID, internalID, explanation, floatMin, floatMax, intMin, intMax } = entry
  const common = { enumID, internalID, explanation }
  switch (memberOf(entry)) {
    case 'float':
      return { ...common, type: 'float', floatValue: Number(text), floatMin, floatMax }
    case 'int':
      return { ...common, type: 'int', intValue: Number(text), intMin, intMax }
    case 'bool':
      return { ...common, type: 'bool', boolValue: text.toLowerCase() === 'true' }
    case 'color':
      return { ...common, type: 'color', colorValue: text }
    // The member prefix has a capital I, but the type sent to the panel is all lower case.
    case 'sceneItem':
      return { ...common, type: 'sceneitem', sceneItemValue: text }
    case 'string':
      return { ...common, type: 'string', stringValue: text }
  }
}

/**
 * Reads the member whose name is built from type and suffix: an entry of type 'Float' with
 * 'Default' gives `floatDefault`, so 0.5 is returned as '0.5'.
 */
export function textIn(entry: EffectConfig, which: 'Value' | 'Default'): string {
  return String(entry[`${memberOf(entry)}${which}` as const])
}

/** Returns the prefix of the members with an entry's value: `float` for `floatValue` and `floatDefault`. */
function memberOf(entry: EffectConfig): 'float' | 'int' | 'bool' | 'color' | 'sceneItem' | 'string' {
  // Case is ignored, and a type not known here is read through the string members.
  const type = entry.type.toLowerCase()
  if (type === 'float' || type === 'int' || type === 'bool' || type === 'color') return type
  return type === 'sceneitem' ? 'sceneItem' : 'string'
}

/**
 * Leaves out the preset names; `listState` in effects.ts asks for those without the effects.
 */
export function listEffects(session: Session) {
  return session.request('PostProcessingListRequest', {
    fillPostProcessingPresetsArray: false,
    fillPostProcessingEffectsArray: true,
    effectIDFilter: [],
  })
}

/**
 * Rejects when no VTube Studio folder is found. Callers must check for an empty result, which they
 * treat as an unreadable preset.
 */
export async function storedValues(
  context: ActionContext,
  preset: string,
  effects: readonly Effect[],
): Promise<EffectValues> {
  // The ids of all given effects in one flat list, so pass the complete list of effects to get the
  // whole preset.
  const ids = effects.flatMap(({ configEntries }) => configEntries.map(({ internalID }) => internalID))
  return valuesOf(await readPreset((await context.installation()).effects, preset), ids)
}
