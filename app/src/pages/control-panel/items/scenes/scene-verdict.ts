/*
 * Decides whether a scene configuration can be used, and gives the reason if not. `partsOf` first
 * extracts what the checks need from a value of unknown shape, then the checks run in order until
 * one fails. Its text becomes the reason, so a scene with several problems reports only the first.
 */
import { isRecord, recordOf, trimmedText, type UnknownRecord, valuesIn } from '../../../../../../shared/records.ts'
import { sceneSlot } from '../../../../../../shared/scene-slot.ts'
import { isPortableTemplate } from './portable-template.ts'

export interface SceneVerdict {
  readonly valid: boolean
  /** Why the scene can't be shown. Empty if it can. */
  readonly reason: string
}

/** Checks whether a scene is complete and consistent. The backend checks its files. */
export function verdictOf(config: unknown): SceneVerdict {
  const parts = partsOf(config)
  // `find` stops at the first unmet check. A config that isn't a record yields the first text, and
  // if each check is met the result is undefined, which becomes an empty reason.
  const reason = checks.find(([, isMet]) => !isMet(parts))?.[0] ?? ''
  return { valid: reason === '', reason }
}

/**
 * Runs before any check, so it can't rely on the shape of its input. Layers that aren't an array
 * count as 0, and unusable ids become null, which the checks then report.
 */
function partsOf(config: unknown) {
  const given = recordOf(config)
  const template = recordOf(given.template)
  const layers = recordOf(template.scene).Items
  // Only undefined and null mean that there are no overrides. Another value, even a malformed one,
  // goes on to the checks instead of being ignored.
  const hasOverrides = given.itemOverrides !== undefined && given.itemOverrides !== null
  return {
    config,
    given,
    template,
    layerCount: Array.isArray(layers) ? layers.length : 0,
    described: idsIn(template.bindings),
    bound: idsIn(given.bindings),
    overrides: hasOverrides ? recordOf(given.itemOverrides) : null,
  }
}

/**
 * Derived from `partsOf`, so a member added there is at once available to the checks.
 */
type Parts = ReturnType<typeof partsOf>

/** The checks in their order. Each relies on those before it. */
const checks: readonly (readonly [reason: string, isMet: (parts: Parts) => boolean])[] = [
  ['Item Scene 配置缺失', ({ config }) => isRecord(config)],
  ['Item Scene 模板格式或 schema 不受支持', ({ template }) => isPortableTemplate(template)],
  ['Item Scene 模板版本不受支持', ({ template }) => Number(template.schemaVersion) === 1],
  [
    'Item Scene 仅支持 VTube Studio 1.35.10 模板',
    ({ template }) => trimmedText(template.sourceVtsVersion) === '1.35.10',
  ],
  ['Item Scene 模板没有可加载的挂件层', ({ layerCount }) => layerCount > 0],
  ['Item Scene 模板绑定数量与挂件层不一致', ({ template, layerCount }) => lengthOf(template.bindings) === layerCount],
  ['Item Scene 运行时 bindings 必须是数组', ({ given }) => Array.isArray(given.bindings)],
  ['Item Scene 模板包含缺失或重复的 bindingId', ({ described }) => described !== null],
  ['Item Scene 运行时绑定包含缺失或重复的 bindingId', ({ bound }) => bound !== null],
  [
    'Item Scene 模板与运行时绑定不匹配',
    ({ described, bound }) => described?.symmetricDifference(bound ?? new Set()).size === 0,
  ],
  [
    'Item Scene 必须使用启动器固定运行槽',
    ({ given }) => given.runtimeSceneName === sceneSlot.name && given.runtimeSceneGroup === sceneSlot.group,
  ],
  [
    '挂件位置校准与当前 Item Scene 不匹配',
    ({ overrides, template }) => !overrides || areOverridesOf(template, overrides),
  ],
  [
    '挂件位置校准包含无效或重复的挂件层',
    ({ overrides, described }) => !overrides || idsIn(overrides.items)?.isSubsetOf(described ?? new Set()) === true,
  ],
]

/**
 * Compared exactly, so overrides with another schema are rejected.
 */
export const overridesSchema = 'tvr_item_scene_calibration_v1'

/** Whether the user's changes to layers belong to this scene. */
export function areOverridesOf(
  template: { readonly templateSha256?: unknown },
  { schema, sourceTemplateSha256, items }: UnknownRecord,
): boolean {
  // The hash ties overrides to one version of the template: those made for a template with another
  // hash don't match. The items need only be an array here, as a later check looks at their ids.
  return (
    schema === overridesSchema &&
    trimmedText(sourceTemplateSha256) === trimmedText(template.templateSha256) &&
    Array.isArray(items)
  )
}

/** Returns the ids of bindings. Null if one is missing or occurs twice. */
function idsIn(bindings: unknown): ReadonlySet<string> | null {
  const list = valuesIn(bindings)
  // A missing id becomes an empty string, and duplicates collapse in the set. The ids "a" and " a"
  // are equal after trimming, so two entries leave a set of one and the result is null. An empty
  // list gives an empty set, not null.
  const ids = new Set(list.map(binding => (isRecord(binding) ? trimmedText(binding.bindingId) : '')))
  return ids.size === list.length && !ids.has('') ? ids : null
}

function lengthOf(list: unknown): number {
  // -1 can't equal a layer count, so bindings that aren't an array fail the comparison.
  return Array.isArray(list) ? list.length : -1
}
