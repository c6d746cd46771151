import { clamp } from '../../../shared/numbers.ts'
import { isRecord, textOf } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import { failed } from '../../failures.ts'
import type { Action, ActionContext } from '../action.ts'
import { presetFile, presetNames, writePreset } from '../effect-presets.ts'
import { refusalText, VtsRefusal } from '../errors.ts'
import type { AnswerOf, DataOf } from '../requests.ts'
import type { CachedValue, LiveSession, Session } from '../session.ts'
import { type EffectList, effectsDetail, listEffects, storedValues, textIn } from './effect-details.ts'
import { flagOf, jsonOf, numberOf } from './payload.ts'

export interface ActiveEffects {
  /** The active preset's name; empty as soon as one value differs from the preset. */
  readonly activePreset: string
  readonly activeEffectCount: number
}

export interface PostProcessingState extends ActiveEffects {
  readonly presets: readonly string[]
  readonly postProcessingActive: boolean
}

export interface UpdatedEffects extends ActiveEffects {
  /** Tells the user which effects were skipped, if any. */
  readonly message: string | undefined
}

type Update = DataOf<'PostProcessingUpdateRequest'>
type State = Pick<AnswerOf<'PostProcessingUpdateRequest'>, 'presetIsActive' | 'activePreset' | 'activeEffectCount'>

export function effectActions(session: LiveSession) {
  /**
   * The preset whose values the launcher has sent or saved itself. VTube Studio doesn't report that as an active
   * preset.
   */
  let appliedByValues = ''
  session.onConnected(() => {
    appliedByValues = ''
  })
  session.on('PostProcessingEvent', ({ currentOnState, currentPreset }) => {
    if (currentPreset !== '' || !currentOnState) appliedByValues = ''
  })
  const shown = ({ presetIsActive, activePreset, activeEffectCount }: State): ActiveEffects => ({
    activePreset: presetIsActive ? activePreset : appliedByValues,
    activeEffectCount,
  })

  const actions: EffectActions = {
    get_pp_state: async context => {
      const [state, files] = await Promise.all([listState(context.session, true), storedNames(context)])
      return {
        success: true,
        presets: [...new Set([...state.postProcessingPresets, ...files])],
        postProcessingActive: state.postProcessingActive,
        ...shown(state),
      }
    },

    activate_pp_preset: async context => {
      const preset = textOf(context.payload.presetName)
      const fade = fadeOf(context, 0.5)
      if (preset === '') return failed(refusalText(1203))
      try {
        const state = await update(context, { ...fade, setPostProcessingPreset: true, presetToSet: preset })
        appliedByValues = ''
        return { success: true, ...shown(state) }
      } catch (error) {
        if (!(error instanceof VtsRefusal && error.errorID === presetUnreadable)) throw error
        const values = await valuesInFile(context, preset)
        if (values.length === 0) throw error
        const options = { ...fade, setAllOtherValuesToDefault: true, usingRestrictedEffects: true }
        const { state } = await updateValues(context, options, values)
        appliedByValues = preset
        return { success: true, ...shown(state) }
      }
    },

    deactivate_all_pp: async context => {
      // Set all values to their defaults instead of switching effects off: VTube Studio would bring the old values back
      // with the next preset
      const { postProcessingActive } = await listState(context.session, false)
      const state = await update(context, {
        ...fadeOf(context, 0.5),
        postProcessingOn: postProcessingActive,
        setPostProcessingValues: true,
        setAllOtherValuesToDefault: true,
        postProcessingValues: [anyDefaultValue],
      })
      appliedByValues = ''
      return { success: true, ...shown(state) }
    },

    update_pp_values: async context => {
      const { payload } = context
      const values = wantedValues(payload.valuesJson)
      if (!values) return failed(refusalText(1204))
      const options = {
        ...fadeOf(context, 0),
        setAllOtherValuesToDefault: flagOf(payload.setOthersDefault),
        usingRestrictedEffects: flagOf(payload.usingRestricted),
      }
      const { state, message } = await updateValues(context, options, values)
      appliedByValues = ''
      return { success: true, ...shown(state), message }
    },

    get_pp_effects_detail: effectsDetail,
    save_pp_preset: async context => {
      const answer = await savePreset(context)
      if (answer.success) appliedByValues = textOf(context.payload.pp_preset_name).trim()
      return answer
    },
  }
  return actions
}

interface EffectActions {
  get_pp_state: Action<PostProcessingState>
  activate_pp_preset: Action<ActiveEffects>
  deactivate_all_pp: Action<ActiveEffects>
  update_pp_values: Action<UpdatedEffects>
  get_pp_effects_detail: Action<EffectList>
  save_pp_preset: Action
}

const presetUnreadable = 1203
const restrictedRefused = 1206

/** Sent when all values go back to their defaults, since VTube Studio refuses an empty list. */
const anyDefaultValue = { configID: 'ColorGrading_Strength', configValue: '0' }

async function savePreset(context: ActionContext): Promise<Answer> {
  const { effects } = await context.installation()
  const name = textOf(context.payload.pp_preset_name).trim()
  if (!presetFile(effects, name)) {
    return failed({
      zh: '预设名称无效',
      en: 'This cannot be the name of a preset',
      ja: 'この名前はプリセットに使用できません',
    })
  }
  const { restrictedEffectsAllowed, postProcessingEffects } = await listEffects(context.session)
  const entries = postProcessingEffects.flatMap(({ configEntries }) => configEntries)
  const values = new Map(entries.map(entry => [entry.internalID, textIn(entry, 'Value')]))
  // VTube Studio reports 0 for effects that the user doesn't allow, so keep their stored values
  const unseen = restrictedEffectsAllowed ? [] : postProcessingEffects.filter(effect => effect.effectIsRestricted)
  const unseenIDs = unseen.flatMap(({ configEntries }) => configEntries.map(({ internalID }) => internalID))
  return (await writePreset(effects, name, values, new Set(unseenIDs))) ? { success: true } : failed(unknownFormat)
}

const unknownFormat = {
  zh: '无法读取此预设的文件，因此未作改动。请另存为新预设，或在 VTube Studio 中保存',
  en: 'The file of this preset cannot be read, so it was left as it is. Save under a new name, or in VTube Studio',
  ja: 'このプリセットのファイルを読み取れないため、変更していません。別の名前で保存するか、VTube Studio で保存してください',
}

type PostProcessingConfigValue = { readonly configID: string; readonly configValue: string }

/**
 * Sends values. If VTube Studio refuses them because of one restricted effect, sends them again without restricted
 * effects.
 */
async function updateValues(
  context: ActionContext,
  options: Update,
  values: readonly PostProcessingConfigValue[],
): Promise<{ state: State; message?: string }> {
  const send = (chosen: readonly PostProcessingConfigValue[]) => {
    if (chosen.length === 0 && !options.setAllOtherValuesToDefault) return update(context, options)
    const postProcessingValues = chosen.length > 0 ? chosen.map(withPlainNumber) : [anyDefaultValue]
    return update(context, { ...options, setPostProcessingValues: true, postProcessingValues })
  }
  try {
    return { state: await send(values) }
  } catch (error) {
    if (!(error instanceof VtsRefusal && error.errorID === restrictedRefused)) throw error
    const restricted = await context.session.readCached(restrictedConfigs)
    const state = await send(values.filter(({ configID }) => !restricted.has(plainID(configID))))
    return { state, message: '受限特效未启用，已跳过 (Restricted effects are not allowed and were left out)' }
  }
}

/** Writes tiny numbers such as `1.2e-7` without an exponent, which VTube Studio may not understand. */
function withPlainNumber({ configID, configValue }: PostProcessingConfigValue): PostProcessingConfigValue {
  const isTiny = /^-?[\d.]+e-\d+$/i.test(configValue)
  return { configID, configValue: isTiny ? Number(configValue).toFixed(8) : configValue }
}

const restrictedConfigs: CachedValue<ReadonlySet<string>> = {
  staleAfter: [],
  read: async session => {
    const { postProcessingEffects } = await listEffects(session)
    const entries = postProcessingEffects
      .filter(effect => effect.effectIsRestricted)
      .flatMap(effect => effect.configEntries)
    return new Set(entries.flatMap(({ enumID, internalID }) => [plainID(enumID), plainID(internalID)]))
  },
}

/** Returns the same key for all spellings that VTube Studio accepts: any case, with or without separators. */
function plainID(id: string): string {
  return id.toLowerCase().replace(/[-_]/g, '')
}

function update({ session }: ActionContext, wanted: Update): Promise<State> {
  return session.request('PostProcessingUpdateRequest', {
    postProcessingOn: true,
    setPostProcessingPreset: false,
    setPostProcessingValues: false,
    setAllOtherValuesToDefault: false,
    usingRestrictedEffects: false,
    randomizeAll: false,
    ...wanted,
  })
}

function listState(session: Session, withPresets: boolean) {
  const fillPostProcessingPresetsArray = withPresets
  return session.request('PostProcessingListRequest', {
    fillPostProcessingPresetsArray,
    fillPostProcessingEffectsArray: false,
    effectIDFilter: [],
  })
}

/**
 * Returns the presets in the Effects folder, since VTube Studio's own list lacks new ones for a while. Empty when the
 * folder can't be read.
 */
function storedNames({ installation }: ActionContext): Promise<string[]> {
  return installation()
    .then(({ effects }) => presetNames(effects))
    .catch(() => [])
}

async function valuesInFile(context: ActionContext, preset: string): Promise<PostProcessingConfigValue[]> {
  const { postProcessingEffects } = await listEffects(context.session)
  const values = await storedValues(context, preset, postProcessingEffects)
  return [...values].map(([configID, configValue]) => ({ configID, configValue }))
}

/**
 * Returns the values to set; null when `json` isn't such a list. Keeps the last value for each id: VTube Studio refuses
 * a list with duplicates.
 */
export function wantedValues(json: unknown): PostProcessingConfigValue[] | null {
  const list = jsonOf(json)
  if (!Array.isArray(list)) return null
  const values = new Map<string, PostProcessingConfigValue>()
  for (const entry of list) {
    if (!isRecord(entry) || textOf(entry.configID) === '') return null
    const value = { configID: textOf(entry.configID), configValue: String(entry.configValue ?? '') }
    values.set(plainID(value.configID), value)
  }
  return [...values.values()]
}

function fadeOf({ payload }: ActionContext, defaultSeconds: number): Update {
  return { postProcessingFadeTime: clamp(numberOf(payload.fadeTime) ?? defaultSeconds, 0, 2) }
}
