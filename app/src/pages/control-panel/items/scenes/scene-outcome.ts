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
  const { code = '', reason = '', confirmedInstanceCount = 0, expectedInstanceCount: expected = 0 } = outcome
  if (code === 'ITEM_SCENE_ASSET_LOAD_FAILED') {
    const confirmed = Math.max(0, confirmedInstanceCount)
    return expected > 0
      ? i18n.t('cp.items.sceneFilesPartlyRead', { confirmed, expected })
      : i18n.t('cp.items.sceneFilesUnread')
  }
  const known = keys.get(code.trim()) ?? keys.get(reason.trim())
  return known ? i18n.t(known) : reasonOf(outcome) || i18n.t('cp.items.sceneSkipped')
}

/** By code or reason of the answer. */
const keys = new Map([
  ['ITEM_SCENE_LOAD_UNCONFIRMED', 'cp.items.sceneUnconfirmed'],
  ['ITEM_SCENE_TRIGGER_FAILED', 'cp.items.sceneNotStarted'],
  ['INVALID_ITEM_SCENE_PAYLOAD', 'cp.items.sceneRefused'],
  ['vts_version_unsupported', 'cp.items.sceneUntestedVersion'],
  ['toggle_item_scene_hotkey_required', 'cp.items.sceneHotkeyMissing'],
  ['toggle_item_scene_hotkey_ambiguous', 'cp.items.sceneHotkeyUnclear'],
  ['toggle_item_scene_hotkey_misconfigured', 'cp.items.sceneHotkeyUnclear'],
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
