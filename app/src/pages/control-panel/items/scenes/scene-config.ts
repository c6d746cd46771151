import { isRecord, recordOf, trimmedText, type UnknownRecord } from '../../../../../../shared/records.ts'
import { sceneSlot } from '../../../../../../shared/scene-slot.ts'
import { isPortableTemplate } from './portable-template.ts'
import { type SceneVerdict, verdictOf } from './scene-verdict.ts'

/** An item scene in the form that the backend accepts. Unknown members are kept. */
export interface ItemSceneConfig extends UnknownRecord {
  readonly type: string
  /** Layers of the scene, without anything specific to one computer. */
  readonly template: UnknownRecord
  /** Path of each layer's file on this computer. */
  readonly bindings: readonly unknown[]
  /** False leaves out the layers that are pinned to a model. */
  readonly includeModelSpecific: boolean
  readonly targetModelID: string
  readonly targetModelName: string
  readonly runtimeSceneName: string
  readonly runtimeSceneGroup: string
  readonly optionalCapability: string
  /** Finds files by their paths within this computer's Items folder. */
  readonly allowSourceRelativeBindings: boolean
  /** The user's changes to single layers. */
  readonly itemOverrides: UnknownRecord | null
}

export const sceneCapability = 'vts_item_scene_1_35_10'

/**
 * Reads item scenes from workflows, packages and bundles, which store them in different forms. Returns the original
 * objects, not copies.
 */
export const ItemSceneConfigProtocol = {
  isPortableTemplate,

  /** Returns the scene in `params`. Members missing there are taken from `fallback`. Null if there is no template. */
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
    const member = (name: string, otherwise: unknown) => firstDefined(given?.[name], own[name], other[name], otherwise)
    const text = (name: string, otherwise = '') => trimmedText(member(name, otherwise))
    return {
      ...config,
      type: trimmedText(config.type) || 'itemScene',
      template,
      // The template's own bindings have no paths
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
      runtimeSceneName: text('runtimeSceneName', sceneSlot.name),
      runtimeSceneGroup: text('runtimeSceneGroup', sceneSlot.group),
      optionalCapability: text('optionalCapability', sceneCapability),
      allowSourceRelativeBindings: member('allowSourceRelativeBindings', isOlderPair) === true,
      itemOverrides: firstRecord(given?.itemOverrides, own.itemOverrides, other.itemOverrides),
    }
  },

  /**
   * Returns the scene of a workflow step. Members missing in its parameters are taken from `fallback`, then from the
   * step.
   */
  fromStep(step?: unknown, fallback?: unknown): ItemSceneConfig | null {
    const { params, meta } = recordOf(step)
    const [given, own] = [recordOf(fallback), recordOf(meta)]
    const known = ['targetModelID', 'targetModelName', 'optionalCapability'].map(name => [
      name,
      firstDefined(given[name], own[name]),
    ])
    return ItemSceneConfigProtocol.normalize(params, { ...given, ...Object.fromEntries(known) })
  },

  /** Checks a scene without VTube Studio and without its files, so this can be called before anything is unloaded. */
  validateRuntimeConfig(config?: unknown): SceneVerdict {
    return verdictOf(config)
  },
}

/** Returns the scene's configuration. Some callers pass it directly instead of inside a step's parameters. */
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

/** Returns the first value that isn't undefined. Null counts as a value: it means that there is none on purpose. */
function firstDefined(...values: readonly unknown[]): unknown {
  return values.find(value => value !== undefined)
}
