import { errorText } from '../../../../shared/results.ts'
import type { Hotkey, HotkeyList } from '../../../bridge/control-panel.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { GuideDialog } from './guide-dialog.ts'
import { pictureOf } from './launcher-models.ts'
import { waitForExpressionHotkeys } from './wait-for-hotkeys.ts'

export interface LaunchedModel {
  readonly modelName?: string
  readonly sourceType?: string
  /** False once the user has turned to something else. */
  readonly isWatched?: () => boolean
}

/** Shows the shortcuts of an encrypted model that has just come on stage. Ends when the user has closed them. */
export async function handleAfterLaunch({
  modelName = '',
  sourceType = '',
  isWatched = () => true,
}: LaunchedModel = {}): Promise<void> {
  if (sourceType !== 'encrypted' || !isWatched()) return
  try {
    const read = await waitForExpressionHotkeys()
    if (read && isWatched()) await showExpressionGuide(read.model ?? {}, read.hotkeys, modelName)
  } catch (error) {
    console.warn('[GlobalOnboarding] failed:', error)
    showWarning(errorText(error) || i18n.t('globalOnboarding.failed'))
  }
}

const expressionGuidesShowing = new Set<string>()
const expressionGuideLastShownAt = new Map<string, number>()
const pauseBetweenGuidesMs = 15_000

type Model = Partial<HotkeyList['model']>

async function showExpressionGuide(model: Model, hotkeys: readonly Hotkey[], fallbackName: string): Promise<void> {
  const key = modelKey(model, fallbackName)
  const isRecent = Date.now() - (expressionGuideLastShownAt.get(key) ?? Number.NEGATIVE_INFINITY) < pauseBetweenGuidesMs
  if (configService.isExpressionGuideDismissed(key) || expressionGuidesShowing.has(key) || isRecent) return
  expressionGuidesShowing.add(key)
  expressionGuideLastShownAt.set(key, Date.now())
  try {
    // As its card calls it, which need not be VTube Studio's name
    const name = fallbackName || model.modelName || model.vtsModelName || ''
    const answer = await new GuideDialog({ name, picture: pictureOf(fallbackName), hotkeys }).open()
    if (answer?.dismiss) configService.setExpressionGuideDismissed(key, true)
  } finally {
    expressionGuidesShowing.delete(key)
  }
}

/** VTube Studio's own id, so that different names of one model lead to one answer. */
export function modelKey({ modelID, vtsModelName, modelName }: Model, fallbackName: string): string {
  return (modelID || vtsModelName || modelName || fallbackName || 'unknown-model').trim().toLowerCase()
}
