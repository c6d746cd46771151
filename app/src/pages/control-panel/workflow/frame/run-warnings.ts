import { isLauncherHotkeyID } from '../../../../../../shared/launcher-hotkeys.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage, joinedNames } from '../../../../services/user-language.ts'
import type { HotkeyRecord, Panel } from '../../panel.ts'
import type { WorkflowHost } from '../host.ts'
import { stepsOfLoadedModel } from '../reload/steps-needing-reload.ts'
import { isItemSceneStep } from '../run/item-scene-steps.ts'
import { getAudios } from '../timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow-records.ts'
import { clearedFirst } from './cleared-first.ts'
import type { PendingReload } from './preflight.ts'

/**
 * Returns warnings about what a run would do unexpectedly: reload the model, clear the scene, or skip steps. The last
 * ones can be cut off, and skipped steps are also marked on the timeline.
 */
export function runWarnings(
  host: WorkflowHost,
  script: WorkflowScript,
  pending: PendingReload | null,
): readonly string[] {
  const steps = script.steps.filter(({ enabled }) => enabled)
  const missing = steps.filter(step => host._resolveStepDisplay(step).missing)
  const cleared = steps.length + getAudios(script).length > 0 ? clearedFirst(host, script) : []
  const texts = [
    reloadText(pending, scenesNeedingReload(host.cp, script).length),
    cleared.length > 0 && i18n.t('workflow.clearedFirst', { names: joinedNames(cleared) }),
    missing.length > 0 &&
      i18n.t('workflow.stepsLost', {
        count: missing.length,
        total: steps.length,
        reason: missingReasons(host, missing),
      }),
  ]
  return texts.filter(text => text !== false)
}

/** `sceneCount`: item scenes for which the run itself reloads the model. They need no click on the reload button. */
function reloadText(pending: PendingReload | null, sceneCount: number): string | false {
  if (!pending) return sceneCount > 0 && i18n.t('workflow.reloadsFirst')
  return i18n.t('workflow.preflightWarn', {
    mode: i18n.t(pending.mode === 'restart' ? 'workflow.vtsRestart' : 'workflow.modelReload'),
    count: pending.count + sceneCount,
    reason: inUserLanguage(pending.reason) || i18n.t('workflow.pendingStepReason'),
  })
}

/** Returns the item scenes for which a run first adds a hotkey to the loaded model, and reloads it. */
function scenesNeedingReload(panel: Panel, script: WorkflowScript): readonly WorkflowStep[] {
  const isSceneHotkey = ({ type, hotkeyID }: HotkeyRecord) => type === 'ToggleItemScene' && isLauncherHotkeyID(hotkeyID)
  if (!panel.modelInfo || panel.hotkeys.some(isSceneHotkey)) return []
  return stepsOfLoadedModel(panel, script).filter(isItemSceneStep)
}

function missingReasons(host: WorkflowHost, steps: readonly WorkflowStep[]): string {
  const byReason = Map.groupBy(steps, step => host._resolveStepDisplay(step).skipReason?.warning ?? '')
  return [...byReason].map(([key, missing]) => i18n.t(key, { names: namesOf(host, missing) })).join('; ')
}

function namesOf(host: WorkflowHost, steps: readonly WorkflowStep[]): string {
  return joinedNames([...new Set(steps.map(step => host._resolveStepDisplay(step).name))])
}
