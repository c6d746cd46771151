import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'

/** The result of loading an item scene. */
export interface SceneOutcome {
  readonly success: boolean
  /** Whether the user cancelled. */
  readonly cancelled?: boolean
  readonly code?: string
  readonly reason?: string
  readonly error?: string
  readonly downgradedBindingIds?: readonly string[]
  readonly downgradedBindings?: readonly unknown[]
  readonly confirmedInstanceCount?: number
  readonly expectedInstanceCount?: number
}

/** Returns the number of layers that were shown without their pins, since they were pinned to another model. */
export function downgradedLayers({ downgradedBindingIds = [], downgradedBindings = [] }: SceneOutcome): number {
  return Math.max(downgradedBindingIds.length, downgradedBindings.length)
}

/** Returns a warning about problems with a loaded scene. Empty if there are none. */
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

/** Text keys by the `code` or `reason` of the result. */
const keys = new Map([
  ['ITEM_SCENE_LOAD_UNCONFIRMED', 'cp.items.sceneUnconfirmed'],
  ['ITEM_SCENE_TRIGGER_FAILED', 'cp.items.sceneNotStarted'],
  ['INVALID_ITEM_SCENE_PAYLOAD', 'cp.items.sceneRefused'],
  ['vts_version_unsupported', 'cp.items.sceneUntestedVersion'],
  ['toggle_item_scene_hotkey_required', 'cp.items.sceneHotkeyMissing'],
  ['toggle_item_scene_hotkey_ambiguous', 'cp.items.sceneHotkeyUnclear'],
  ['toggle_item_scene_hotkey_misconfigured', 'cp.items.sceneHotkeyUnclear'],
])

/** Returns a short text for the backend's English message on why a scene can't be shown. */
export function validationSummary(validationError: string): string {
  const text = validationError.trim()
  return i18n.t(summaries.find(([pattern]) => pattern.test(text))?.[1] ?? 'cp.items.sceneInvalid')
}

/** Text keys by pattern. The first pattern that matches counts. */
const summaries: readonly (readonly [pattern: RegExp, key: string])[] = [
  [/escapes the VTS Items root/i, 'cp.items.sceneSourceOutsideItems'],
  [/unsupported Item Scene.*version/is, 'cp.items.sceneVersionUnsupported'],
  [/must contain at least one item/i, 'cp.items.sceneEmpty'],
  [/failed to read|JSON|root must be an object/i, 'cp.items.sceneFileInvalid'],
  [/missing|not found|does not exist/i, 'cp.items.sceneDependencyMissing'],
]
