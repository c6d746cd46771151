import { isRecord, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { asText, isPortableTemplate, runtimeSlot } from './portable-template.ts'
import { type SceneVerdict, verdictOf } from './scene-verdict.ts'

/** What VTube Studio is to show, in the one shape that the backend takes. Members that only others know stay in it. */
export interface ItemSceneConfig extends UnknownRecord {
  readonly type: string
  /** The layers, independent of any computer. */
  readonly template: UnknownRecord
  /** Where the file of each layer lies here. */
  readonly bindings: readonly unknown[]
  /** False leaves out the layers that are pinned to a model. */
  readonly includeModelSpecific: boolean
  readonly targetModelID: string
  readonly targetModelName: string
  readonly runtimeSceneName: string
  readonly runtimeSceneGroup: string
  readonly optionalCapability: string
  /** The files are found by their paths within this computer's own Items folder. */
  readonly allowSourceRelativeBindings: boolean
  /** What the user has set for single layers on this computer. */
  readonly itemOverrides: UnknownRecord | null
}

export const sceneCapability = 'vts_item_scene_1_35_10'

/** Reads item scenes in every shape in which workflows, packages and shares hold them. Nothing is copied. */
export const ItemSceneConfigProtocol = {
  isPortableTemplate,

  /** Null where there is no template. */
  normalize(params?: unknown, fallback?: unknown): ItemSceneConfig | null {
    const [own, other] = [recordOf(params), recordOf(fallback)]
    const given = givenConfig(own, other)
    const isBareTemplate = isPortableTemplate(given)
    const config = isBareTemplate ? {} : recordOf(given)
    const template = isBareTemplate
      ? given
      : firstRecord(config.template, config.itemSceneTemplate, own.itemSceneTemplate, other.itemSceneTemplate)
    if (!template) return null

    const isOlderPair = isBareTemplate || (!given && isRecord(own.itemSceneTemplate))
    const member = (name: string, otherwise: unknown) => firstPresent(given?.[name], own[name], other[name], otherwise)
    const text = (name: string, otherwise = '') => asText(member(name, otherwise))
    return {
      ...config,
      type: asText(config.type) || 'itemScene',
      template,
      // A template's own bindings only describe what has to be bound
      bindings:
        firstList(
          config.bindings,
          config.itemSceneBindings,
          own.itemSceneBindings,
          other.itemSceneBindings,
          other.bindings,
        ) ?? [],
      includeModelSpecific: member('includeModelSpecific', true) !== false,
      targetModelID: text('targetModelID'),
      targetModelName: text('targetModelName'),
      runtimeSceneName: text('runtimeSceneName', runtimeSlot.name),
      runtimeSceneGroup: text('runtimeSceneGroup', runtimeSlot.group),
      optionalCapability: text('optionalCapability', sceneCapability),
      allowSourceRelativeBindings: member('allowSourceRelativeBindings', isOlderPair) === true,
      itemOverrides: firstRecord(given?.itemOverrides, own.itemOverrides, other.itemOverrides),
    }
  },

  /** As `normalize`, for a step of a workflow. What its parameters leave open is taken from the fallback, then from the step. */
  fromStep(step?: unknown, fallback?: unknown): ItemSceneConfig | null {
    const { params, meta } = recordOf(step)
    const [given, own] = [recordOf(fallback), recordOf(meta)]
    const known = ['targetModelID', 'targetModelName', 'optionalCapability'].map(name => [
      name,
      firstPresent(given[name], own[name]),
    ])
    return ItemSceneConfigProtocol.normalize(params, { ...given, ...Object.fromEntries(known) })
  },

  /** Touches neither VTube Studio nor files, so it can be asked before anything is unloaded. */
  validateRuntimeConfig(config?: unknown): SceneVerdict {
    return verdictOf(config)
  },
}

/** Some callers hand in the configuration itself in place of a step's parameters. */
function givenConfig(own: UnknownRecord, other: UnknownRecord): UnknownRecord | null {
  const isConfig = isPortableTemplate(own) || isRecord(own.template)
  return firstRecord(own.itemSceneConfig, isConfig ? own : null, other.itemSceneConfig)
}

function firstRecord(...values: readonly unknown[]): UnknownRecord | null {
  return values.find(isRecord) ?? null
}

function firstList(...values: readonly unknown[]): readonly unknown[] | undefined {
  return values.find(value => Array.isArray(value))
}

/** Null counts: somebody has said that there is nothing. */
function firstPresent(...values: readonly unknown[]): unknown {
  return values.find(value => value !== undefined)
}
