import { errorText } from '../../../../shared/results.ts'
import type { Hotkey, HotkeyList } from '../../../bridge/control-panel.ts'
import { configService } from '../../services/config-service.ts'
import { i18n } from '../../services/i18n.ts'
import { showWarning } from '../../utils/toast.ts'
import { GuideDialog } from './guide-dialog.ts'
import { modelImageOf } from './launcher-models.ts'
import { waitForExpressionHotkeys } from './wait-for-hotkeys.ts'

export interface LaunchedModel {
  readonly modelName?: string
  readonly sourceType?: string
  /** False once the user has left the page on which the launch began. */
  readonly isWatched?: () => boolean
}

/** Shows the shortcuts of an encrypted model that was just loaded, and waits until the user closes them. */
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
    // The card's name, which can differ from VTube Studio's
    const name = fallbackName || model.modelName || model.vtsModelName || ''
    const answer = await new GuideDialog({ name, image: modelImageOf(fallbackName), hotkeys }).open()
    if (answer?.dismiss) configService.setExpressionGuideDismissed(key, true)
  } finally {
    expressionGuidesShowing.delete(key)
  }
}

/** Identifies a model for "don't show again". VTube Studio's id comes first, since a model can have several names. */
export function modelKey({ modelID, vtsModelName, modelName }: Model, fallbackName: string): string {
  return (modelID || vtsModelName || modelName || fallbackName || 'unknown-model').trim().toLowerCase()
}
