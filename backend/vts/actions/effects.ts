import { clamp } from '../../../shared/numbers.ts'
import { isRecord, textOf } from '../../../shared/records.ts'
import type { Answer } from '../../../shared/results.ts'
import type { Action, ActionContext } from '../action.ts'
import { presetFile, presetNames, writePreset } from '../effect-presets.ts'
import { failed, refusalText, VtsRefusal } from '../errors.ts'
import type { AnswerOf, DataOf } from '../requests.ts'
import type { LiveSession, Memory, Session } from '../session.ts'
import { type EffectList, effectsDetail, listEffects, storedValues, textIn } from './effect-details.ts'
import { flagOf, jsonOf, numberOf } from './payload.ts'

export interface ActiveEffects {
  /** Empty as soon as a single value differs from every preset. */
  readonly activePreset: string
  readonly activeEffectCount: number
}

export interface PostProcessingState extends ActiveEffects {
  readonly presets: readonly string[]
  readonly postProcessingActive: boolean
}

export interface UpdatedEffects extends ActiveEffects {
  /** What was left out, if anything. */
  readonly message: string | undefined
}

type Update = DataOf<'PostProcessingUpdateRequest'>
type State = Pick<AnswerOf<'PostProcessingUpdateRequest'>, 'presetIsActive' | 'activePreset' | 'activeEffectCount'>

/** Values are held apart from presets: the name of the active one is gone as soon as a single value changes. */
export function effectActions(session: LiveSession) {
  /** The preset whose values we have sent or saved: VTube Studio does not tell that they are on stage. */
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
      // Switched off instead, the system would keep its values and bring them back with the next preset.
      const { postProcessingActive } = await listState(context.session, false)
      const state = await update(context, {
        ...fadeOf(context, 0.5),
        postProcessingOn: postProcessingActive,
        setPostProcessingValues: true,
        setAllOtherValuesToDefault: true,
        postProcessingValues: [nothingOn],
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

/** For when all values go back to their defaults: the list may not be empty. */
const nothingOn = { configID: 'ColorGrading_Strength', configValue: '0' }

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
  // VTube Studio tells 0 for what it does not allow
  const unseen = restrictedEffectsAllowed ? [] : postProcessingEffects.filter(effect => effect.effectIsRestricted)
  const unseenIDs = unseen.flatMap(({ configEntries }) => configEntries.map(({ internalID }) => internalID))
  return (await writePreset(effects, name, values, new Set(unseenIDs))) ? { success: true } : failed(shapeUnknown)
}

const shapeUnknown = {
  zh: '无法读取此预设的文件，因此未作改动。请另存为新预设，或在 VTube Studio 中保存',
  en: 'The file of this preset cannot be read, so it was left as it is. Save under a new name, or in VTube Studio',
  ja: 'このプリセットのファイルを読み取れないため、変更していません。別の名前で保存するか、VTube Studio で保存してください',
}

type PostProcessingConfigValue = { readonly configID: string; readonly configValue: string }

/** One forbidden effect rejects the whole request, so its values are left out and the rest is sent again. */
async function updateValues(
  context: ActionContext,
  options: Update,
  values: readonly PostProcessingConfigValue[],
): Promise<{ state: State; message?: string }> {
  const send = (chosen: readonly PostProcessingConfigValue[]) => {
    if (chosen.length === 0 && !options.setAllOtherValuesToDefault) return update(context, options)
    const postProcessingValues = chosen.length > 0 ? chosen.map(withPlainNumber) : [nothingOn]
    return update(context, { ...options, setPostProcessingValues: true, postProcessingValues })
  }
  try {
    return { state: await send(values) }
  } catch (error) {
    if (!(error instanceof VtsRefusal && error.errorID === restrictedRefused)) throw error
    const restricted = await context.session.recall(restrictedConfigs)
    const state = await send(values.filter(({ configID }) => !restricted.has(plainID(configID))))
    return { state, message: '受限特效未启用，已跳过 (Restricted effects are not allowed and were left out)' }
  }
}

/** Tiny numbers arrive as `1.2e-7`, which VTube Studio may not read. */
function withPlainNumber({ configID, configValue }: PostProcessingConfigValue): PostProcessingConfigValue {
  const isTiny = /^-?[\d.]+e-\d+$/i.test(configValue)
  return { configID, configValue: isTiny ? Number(configValue).toFixed(8) : configValue }
}

const restrictedConfigs: Memory<ReadonlySet<string>> = {
  staleAfter: [],
  read: async session => {
    const { postProcessingEffects } = await listEffects(session)
    const entries = postProcessingEffects
      .filter(effect => effect.effectIsRestricted)
      .flatMap(effect => effect.configEntries)
    return new Set(entries.flatMap(({ enumID, internalID }) => [plainID(enumID), plainID(internalID)]))
  },
}

/** VTube Studio takes ids in any case and with or without separators. */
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

/** Without a folder there is still VTube Studio's own list. */
async function storedNames({ installation }: ActionContext): Promise<string[]> {
  const folder = await installation().catch(() => null)
  return folder ? presetNames(folder.effects) : []
}

async function valuesInFile(context: ActionContext, preset: string): Promise<PostProcessingConfigValue[]> {
  const { postProcessingEffects } = await listEffects(context.session)
  const values = await storedValues(context, preset, postProcessingEffects)
  return [...values].map(([configID, configValue]) => ({ configID, configValue }))
}

/** Null when it is no list of values. The last value given for an id counts; a double one is refused as a whole. */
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

function fadeOf({ payload }: ActionContext, usual: number): Update {
  return { postProcessingFadeTime: clamp(numberOf(payload.fadeTime) ?? usual, 0, 2) }
}
