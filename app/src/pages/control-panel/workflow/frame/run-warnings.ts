import { isLauncherHotkeyID } from '../../../../../../shared/launcher-hotkeys.ts'
import { i18n } from '../../../../services/i18n.ts'
import { targetIdOf } from '../../../../stage/strategies.ts'
import type { HotkeyRecord, Panel } from '../../panel.ts'
import { cleanupSettings } from '../cleanup/cleanup-settings.ts'
import type { WorkflowHost } from '../host.ts'
import { loadsOtherModel } from '../reload/steps-needing-reload.ts'
import { inEffectUntil } from '../run/run-checks.ts'
import { isSortingFolder } from '../step-types.ts'
import { getAudios, runStartMs, stepLength } from '../timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow-records.ts'
import { clearedFirst } from './cleared-first.ts'

/**
 * Returns warnings about what a run would do unexpectedly: reload the model, skip steps, turn expressions off, or clear
 * the scene.
 */
export function runWarnings(host: WorkflowHost, script: WorkflowScript | null): readonly string[] {
  const steps = script?.steps.filter(({ enabled }) => enabled) ?? []
  const missing = steps.filter(step => host._resolveStepDisplay(step).missing)
  const expressionsOff = script ? stepsTurningOff(host, script) : []
  const cleared = script && steps.length + getAudios(script).length > 0 ? clearedFirst(host, script) : []
  const reloading = scenesNeedingReload(host.cp, steps)
  const texts = [
    reloading.length > 0 &&
      i18n.t('workflow.preflightWarn', {
        mode: i18n.t('workflow.modelReload'),
        count: reloading.length,
        reason: i18n.t('workflow.pendingStepReason'),
      }),
    missing.length > 0 &&
      i18n.t('workflow.stepsLost', {
        count: missing.length,
        total: steps.length,
        reason: missingReasons(host, missing),
      }),
    expressionsOff.length > 0 && i18n.t('workflow.facesGoOff', { names: namesOf(host, expressionsOff) }),
    cleared.length > 0 && i18n.t('workflow.clearedFirst', { names: cleared.join(', ') }),
  ]
  return texts.filter(text => text !== false)
}

/** Returns the item scenes if the model lacks the hotkey that shows them: the first one adds it and reloads the model. */
function scenesNeedingReload(panel: Panel, steps: readonly WorkflowStep[]): readonly WorkflowStep[] {
  const isSceneHotkey = ({ type, hotkeyID }: HotkeyRecord) => type === 'ToggleItemScene' && isLauncherHotkeyID(hotkeyID)
  if (!panel.modelInfo || panel.hotkeys.some(isSceneHotkey) || loadsOtherModel(panel, steps)) return []
  return steps.filter(({ type }) => type === 'itemScene')
}

function missingReasons(host: WorkflowHost, steps: readonly WorkflowStep[]): string {
  const byReason = Map.groupBy(steps, step => reasonFor(host, step))
  return [...byReason].map(([key, missing]) => i18n.t(key, { names: namesOf(host, missing) })).join('; ')
}

function reasonFor(host: WorkflowHost, step: WorkflowStep): string {
  const { modelInfo, hotkeys } = host.cp
  if (isSortingFolder(step.type)) return 'workflow.lostFolders'
  if (step.moduleId !== 'expressions' && step.moduleId !== 'modelStyles') return 'workflow.lostTargets'
  if (!modelInfo) return 'cp.noModelLoaded'
  // The current model can have an expression of the same name: "not in this model" would contradict its card
  const { name } = host._resolveStepDisplay(step)
  return hotkeys.some(hotkey => hotkey.name === name) ? 'workflow.ofOtherModel' : 'workflow.notInModel'
}

/**
 * Returns the steps that would turn an expression off instead of on, because it is on already: one hotkey does both.
 */
function stepsTurningOff(host: WorkflowHost, script: WorkflowScript): readonly WorkflowStep[] {
  const { cp, _run } = host
  const { enabled, expressions } = cleanupSettings()
  const from = runStartMs(script)
  const isExpected = _run || inEffectUntil(script) > 0 || (enabled && expressions)
  if (isExpected || loadsOtherModel(cp, script.steps)) return []
  const pressed = new Set<string>()
  return expressionStepsFrom(script, from).filter(step => {
    const triggered = hotkeysOf(cp, step)
    const areAllOn = triggered.length > 0 && triggered.every(({ file, active }) => active && !pressed.has(file))
    const isReset = triggered.some(({ type }) => type === 'RemoveAllExpressions')
    for (const { file } of isReset ? cp.hotkeys : triggered) pressed.add(file)
    return areAllOn
  })
}

function expressionStepsFrom({ steps }: WorkflowScript, playheadMs: number): readonly WorkflowStep[] {
  const isAhead = (step: WorkflowStep) => step.startMs + stepLength(step) > playheadMs
  return steps
    .filter(step => step.enabled && step.moduleId === 'expressions' && isAhead(step))
    .sort((one, other) => one.startMs - other.startMs)
}

/** Returns the hotkeys that a step triggers. For a folder, those of all its members. */
function hotkeysOf(panel: Panel, step: WorkflowStep): readonly HotkeyRecord[] {
  const id = targetIdOf(step)
  const isFolder = step.type === 'expressionFolder'
  const members = isFolder && panel.getTab('expressions')?.getWorkflowFolderResources(id)
  const ids = members ? members.map(member => member.id) : [id]
  return panel.hotkeys.filter(({ hotkeyID }) => ids.includes(hotkeyID))
}

function namesOf(host: WorkflowHost, steps: readonly WorkflowStep[]): string {
  return [...new Set(steps.map(step => host._resolveStepDisplay(step).name))].join(', ')
}
