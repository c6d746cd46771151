/*
 * Simulates the post-processing effects behind two API requests, one that lists them and one that
 * changes them. Each setting has a value from the start, kept as text under its `internalID`. An
 * update is checked completely before it changes anything, and then either loads a preset, sets
 * single values or just turns the effects on or off. All three ways end in `#switch`, which stores
 * the on state and preset name and emits the event. The list request describes the same state in
 * the API's form.
 */
import { clamp } from '../../shared/numbers.ts'
import type { UnknownRecord } from '../../shared/records.ts'
import type { Backgrounds } from './backgrounds.ts'
import {
  type Effect,
  type EffectConfig,
  type EffectValueType,
  effectConfigs,
  effects,
  findEffectConfig,
  plainID,
} from './effect-definitions.ts'
import type { EffectPresets } from './effect-presets.ts'
import type { Events } from './events.ts'
import type { ItemFiles } from './item-files.ts'
import type { Models } from './models.ts'
import { ApiError, flagIn, isBetween, numberIn, type RequestTable, recordsIn, textIn, textsIn } from './request.ts'
import type { Settings } from './settings.ts'

/** Names of value types in the API, whose letter case is inconsistent. */
const typeWords: Record<EffectValueType, string> = {
  float: 'Float',
  int: 'Int',
  bool: 'bool',
  color: 'color',
  sceneItem: 'SceneItem',
}

interface EffectsParts {
  readonly presets: EffectPresets
  readonly itemFiles: ItemFiles
  readonly backgrounds: Backgrounds
  readonly models: Models
  readonly settings: Settings
  readonly events: Events
}

/** State of the post-processing effects. */
export class Effects {
  readonly #parts: EffectsParts
  readonly #values = new Map(effectConfigs.map(config => [config.internalID, config.defaultValue]))
  #on = false
  /**
   * Set only while the effects are on and their values come from a preset. Turning them off or
   * setting single values clears it.
   */
  #preset = ''

  constructor(parts: EffectsParts) {
    this.#parts = parts
  }

  get state() {
    // Copies the values into a new object, so a caller can't change the effects through it.
    return { on: this.#on, preset: this.#preset, values: Object.fromEntries(this.#values) }
  }

  readonly requests: RequestTable = {
    PostProcessingListRequest: data => this.#list(data),
    PostProcessingUpdateRequest: data => {
      // Has to run before `#summary`, so that the answer describes the new state. When it throws,
      // no answer is built.
      this.#update(data)
      return { ...this.#summary(), postProcessingActive: this.#on }
    },
  }

  /** Loads an effect preset. False when it can't be read. */
  loadPreset(name: string, on = true): boolean {
    const values = this.#parts.presets.read(name)
    if (!values) return false
    const isAllowed = (config: EffectConfig) => !isRestricted(config) || this.#parts.settings.restrictedEffectsAllowed
    // Goes through all settings, not just those in the file. A setting that the preset leaves out,
    // or a restricted one that isn't allowed, returns to its default, so nothing remains of the
    // values before.
    for (const config of effectConfigs) {
      const value = isAllowed(config) ? values.get(config.internalID) : undefined
      this.#values.set(config.internalID, value ?? config.defaultValue)
    }
    // With `on` false the values are still loaded, but no preset counts as active.
    this.#switch(on, on ? name : '')
    return true
  }

  #update(data: UnknownRecord): void {
    // The order of the checks decides which error a request with several mistakes gets. An open
    // window comes before all others.
    if (this.#parts.models.windowOpen) throw new ApiError(1200, 'Effects cannot be changed while a window is open.')
    if (!isBetween(numberIn(data, 'postProcessingFadeTime'), 0, 2)) {
      throw new ApiError(1201, 'The fade time has to be between 0 and 2 seconds.')
    }
    const on = flagIn(data, 'postProcessingOn')
    const [setsPreset, setsValues] = [flagIn(data, 'setPostProcessingPreset'), flagIn(data, 'setPostProcessingValues')]
    if (setsPreset && setsValues) throw new ApiError(1202, 'Send a preset or values, not both.')
    if (setsPreset) {
      const name = textIn(data, 'presetToSet')
      // A preset that can't be read leaves the values, the on state and the active preset as they
      // were.
      if (!this.loadPreset(name, on)) throw new ApiError(1203, `The preset "${name}" cannot be read.`)
    } else if (setsValues) {
      // Checks all entries before the loop below stores the first one, so a single bad entry
      // leaves every value unchanged.
      const values = this.#wantedValues(data)
      for (const config of effectConfigs) {
        // A setting that the request doesn't name keeps its value, unless this flag sends it back
        // to its default.
        const other = flagIn(data, 'setAllOtherValuesToDefault') ? config.defaultValue : undefined
        // Uses `??` because an empty text can be a wanted value for a scene item, and `||` would
        // replace it.
        const value = values.get(config.internalID) ?? other
        if (value !== undefined) this.#values.set(config.internalID, value)
      }
      // The values no longer come from a preset as a whole, so its name is dropped.
      this.#switch(on, '')
    } else {
      // Neither flag was given, so only the on state changes. The values stay when the effects go
      // off, and turning them on again brings back the same effects, but without a preset name.
      this.#switch(on, on ? this.#preset : '')
    }
  }

  #wantedValues(data: UnknownRecord): Map<string, string> {
    const entries = recordsIn(data, 'postProcessingValues')
    if (entries.length === 0) throw new ApiError(1204, 'No values were given.')
    const values = new Map<string, string>()
    for (const entry of entries) {
      const config = findEffectConfig(textIn(entry, 'configID'))
      if (!config) throw new ApiError(1204, `There is no config "${textIn(entry, 'configID')}".`)
      const value = this.#readValue(config, textIn(entry, 'configValue'))
      if (value === undefined) throw new ApiError(1204, `The value of "${config.enumID}" is not valid.`)
      // Compares by `internalID`, so two spellings of the same setting in one request also count
      // as given twice.
      if (values.has(config.internalID)) throw new ApiError(1205, `"${config.enumID}" was given twice.`)
      // Needs both the flag in the request and the permission in the settings. One without the
      // other isn't enough.
      const isAllowed = flagIn(data, 'usingRestrictedEffects') && this.#parts.settings.restrictedEffectsAllowed
      if (isRestricted(config) && !isAllowed) throw new ApiError(1206, 'Restricted effects are not allowed.')
      values.set(config.internalID, value)
    }
    return values
  }

  /** Normalises a value, and limits numbers to their range. Undefined when the text doesn't fit the type. */
  #readValue(config: EffectConfig, text: string): string | undefined {
    switch (config.type) {
      case 'float':
        // Accepts plain decimals only, so `.5`, `+1` and `1e3` are refused. A number outside the
        // range is limited, not refused: with a range of 0 to 1, `2.5` is stored as `1`.
        // Converting it back to text also turns `0.50` into `0.5`.
        return /^-?\d+(\.\d+)?$/.test(text) ? String(clamp(Number(text), config.min, config.max)) : undefined
      case 'int':
        // Refuses a fraction instead of rounding it, so even `2.0` isn't valid here.
        return /^-?\d+$/.test(text) ? String(clamp(Number(text), config.min, config.max)) : undefined
      case 'bool':
        return /^(true|false)$/i.test(text) ? text.toLowerCase() : undefined
      case 'color':
        // Expects exactly eight hex digits for red, green, blue and alpha, without a `#`.
        if (!/^[0-9a-f]{8}$/i.test(text)) return undefined
        // A color without alpha support is stored as opaque, whatever alpha was sent. `12ab3480`
        // becomes `12AB34FF`.
        return config.hasAlpha ? text.toUpperCase() : `${text.slice(0, 6).toUpperCase()}FF`
      case 'sceneItem':
        return text === '' || (/\.(png|jpg)$/.test(text) && this.#hasImage(config, text)) ? text : undefined
    }
  }

  /** True when the effect's image file exists. Overlays use backgrounds, all other effects items. */
  #hasImage({ enumID }: EffectConfig, fileName: string): boolean {
    const { backgrounds, itemFiles } = this.#parts
    return enumID.startsWith('SimpleOverlay') ? backgrounds.hasFile(fileName) : Boolean(itemFiles.find(fileName))
  }

  #switch(on: boolean, preset: string): void {
    // Looks at the on state and the name, not at the values. Loading the active preset again, or
    // changing single values while no preset is active, emits nothing as long as the effects stay
    // on.
    const changed = on !== this.#on || preset !== this.#preset
    this.#on = on
    this.#preset = preset
    if (changed) this.#parts.events.emit('PostProcessingEvent', { currentOnState: on, currentPreset: preset })
  }

  #summary() {
    return {
      presetIsActive: this.#preset !== '',
      activePreset: this.#preset,
      activeEffectCount: effects.filter(effect => this.#isActive(effect)).length,
    }
  }

  #isActive(effect: Effect): boolean {
    // Depends on the values alone. An effect whose switch is at `0.4` counts as active even while
    // post-processing is off.
    return effect.configs.some(config => config.activates && Number(this.#values.get(config.internalID)) > 0)
  }

  #list(data: UnknownRecord) {
    // Brought to the same plain form as the ids below, so a filter may use either form of an
    // effect's id.
    const filter = textsIn(data, 'effectIDFilter').map(plainID)
    if (filter.length > 512) throw new ApiError(1150, 'The filter is too long.')
    const isWanted = ({ enumID }: Effect) => filter.length === 0 || filter.includes(plainID(enumID))
    const wanted = effects.filter(isWanted)
    // `presetCount` is the length of this list, so it is 0 when the request doesn't ask for the
    // presets.
    const presets = flagIn(data, 'fillPostProcessingPresetsArray') ? this.#parts.presets.list() : []
    return {
      postProcessingSupported: true,
      postProcessingActive: this.#on,
      canSendPostProcessingUpdateRequestRightNow: !this.#parts.models.windowOpen,
      restrictedEffectsAllowed: this.#parts.settings.restrictedEffectsAllowed,
      ...this.#summary(),
      presetCount: presets.length,
      effectCountBeforeFilter: effects.length,
      configCountBeforeFilter: effectConfigs.length,
      effectCountAfterFilter: wanted.length,
      configCountAfterFilter: wanted.flatMap(({ configs }) => configs).length,
      postProcessingEffects: flagIn(data, 'fillPostProcessingEffectsArray')
        ? wanted.map(effect => this.#describe(effect))
        : [],
      postProcessingPresets: presets,
    }
  }

  #describe(effect: Effect) {
    return {
      internalID: effect.internalID,
      enumID: effect.enumID,
      explanation: effect.explanation,
      effectIsActive: this.#isActive(effect),
      effectIsRestricted: effect.isRestricted,
      configEntries: effect.configs.map(config => ({
        internalID: config.internalID,
        enumID: config.enumID,
        explanation: config.explanation,
        type: typeWords[config.type],
        activationConfig: config.activates,
        ...valueMembers(config, this.#values.get(config.internalID) ?? ''),
      })),
    }
  }
}

function isRestricted(config: EffectConfig): boolean {
  // `includes` compares objects by identity. This works because `effectConfigs` holds the very
  // objects that are in `effects`, so a copied config would never count as restricted.
  return effects.some(effect => effect.isRestricted && effect.configs.includes(config))
}

/** Returns the value members of all types. Only those of the setting's type have a meaning. */
function valueMembers({ type, min, max, defaultValue, hasAlpha }: EffectConfig, value: string) {
  // Members of the other types get 0, false or empty text. For a bool setting with the value
  // `true`, `boolValue` is true while `floatValue` and `intValue` are 0.
  const [isFloat, isInt, isBool] = [type === 'float', type === 'int', type === 'bool']
  return {
    floatValue: isFloat ? Number(value) : 0,
    floatMin: isFloat ? min : 0,
    floatMax: isFloat ? max : 0,
    floatDefault: isFloat ? Number(defaultValue) : 0,
    intValue: isInt ? Number(value) : 0,
    intMin: isInt ? min : 0,
    intMax: isInt ? max : 0,
    intDefault: isInt ? Number(defaultValue) : 0,
    colorValue: type === 'color' ? value : '',
    colorDefault: type === 'color' ? defaultValue : '',
    colorHasAlpha: hasAlpha,
    boolValue: isBool && value === 'true',
    boolDefault: isBool && defaultValue === 'true',
    stringValue: '',
    stringDefault: '',
    sceneItemValue: type === 'sceneItem' ? value : '',
    sceneItemDefault: type === 'sceneItem' ? defaultValue : '',
  }
}
