import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'

/** What is read of the answer to a scene that was to be shown. */
export interface SceneOutcome {
  readonly success: boolean
  /** The user has ended it. */
  readonly cancelled?: boolean
  readonly code?: string
  readonly reason?: string
  readonly error?: string
  readonly downgradedBindingIds?: readonly string[]
  readonly downgradedBindings?: readonly unknown[]
  readonly confirmedInstanceCount?: number
  readonly expectedInstanceCount?: number
}

/** Layers that were pinned to another model, and so were shown without their pins. */
export function downgradedLayers({ downgradedBindingIds = [], downgradedBindings = [] }: SceneOutcome): number {
  return Math.max(downgradedBindingIds.length, downgradedBindings.length)
}

/** What the user must know of it; empty when all is as he wanted it. */
export function warningAbout(outcome: SceneOutcome): string {
  if (outcome.cancelled) return ''
  if (!outcome.success) return failureText(outcome)
  const count = downgradedLayers(outcome)
  return count === 0 ? '' : i18n.t('cp.items.sceneModelBindingDowngraded', { count })
}

function failureText(outcome: SceneOutcome): string {
  const { code = '', reason = '' } = outcome
  if (code === 'ITEM_SCENE_ASSET_LOAD_FAILED') return incompleteText(outcome)
  const known = textByCode.get(code.trim()) ?? textByReason.get(reason.trim())
  return known ?? (reasonOf(outcome) || '当前 VTube Studio 暂时无法加载此挂件场景，已安全跳过。')
}

function incompleteText({ confirmedInstanceCount = 0, expectedInstanceCount = 0 }: SceneOutcome): string {
  const counts = `（已加载 ${Math.max(0, confirmedInstanceCount)}/${expectedInstanceCount}）`
  const advice = '启动器已恢复之前的场景；请重新安装该直播预设，并检查 VTube Studio 的 Items 目录是否具有读取权限。'
  return `挂件场景素材未能被 VTube Studio 完整读取${expectedInstanceCount > 0 ? counts : ''}。${advice}`
}

const textByCode = new Map([
  [
    'ITEM_SCENE_LOAD_UNCONFIRMED',
    'VTube Studio 已接收挂件场景快捷键，但在限定等待时间内仍未检测到完整场景；启动器已尝试恢复之前的场景。',
  ],
  ['ITEM_SCENE_TRIGGER_FAILED', 'VTube Studio 未能触发挂件场景；启动器已尝试恢复之前的场景，请稍后重试。'],
  [
    'INVALID_ITEM_SCENE_PAYLOAD',
    '挂件场景配置无效，已安全停止且不会继续替换当前场景；请重新拖入或重新下载该直播预设。',
  ],
])

const severalHotkeys =
  '当前模型的挂件场景快捷键重复或绑定错误，请只保留一个指向 TVR_LIVE_PRESET_ADVANC 的挂件场景快捷键。'

const textByReason = new Map([
  ['vts_version_unsupported', '当前 VTube Studio 版本尚未通过挂件场景兼容测试，已安全跳过，其他预设功能仍可使用。'],
  [
    'toggle_item_scene_hotkey_required',
    '当前模型缺少挂件场景运行快捷键。启用直播预设时启动器会尝试自动创建；若仍失败，请按提示手动创建一次。',
  ],
  ['toggle_item_scene_hotkey_ambiguous', severalHotkeys],
  ['toggle_item_scene_hotkey_misconfigured', severalHotkeys],
])

/** Why a saved scene cannot be shown, in a few words. The backend says it in English. */
export function validationSummary(validationError: string): string {
  const text = validationError.trim()
  return i18n.t(summaries.find(([pattern]) => pattern.test(text))?.[1] ?? 'cp.items.sceneInvalid')
}

/** A text can fit several of them: the first one counts. */
const summaries: readonly (readonly [pattern: RegExp, key: string])[] = [
  [/escapes the VTS Items root/i, 'cp.items.sceneSourceOutsideItems'],
  [/unsupported Item Scene.*version/is, 'cp.items.sceneVersionUnsupported'],
  [/must contain at least one item/i, 'cp.items.sceneEmpty'],
  [/failed to read|JSON|root must be an object/i, 'cp.items.sceneFileInvalid'],
  [/missing|not found|does not exist/i, 'cp.items.sceneDependencyMissing'],
]
