import { i18n } from '../../../../services/i18n.ts'
import { targetIdOf } from '../../../../stage/strategies.ts'
import type { HotkeyRecord, Panel } from '../../panel.ts'
import { cleanupSettings } from '../cleanup/cleanup-settings.ts'
import type { WorkflowHost } from '../host.ts'
import { bringsOtherModel } from '../reload/steps-in-wait.ts'
import { broughtUntil } from '../run/gates.ts'
import { isFolderToSort } from '../step-types.ts'
import { beginOfRun, stepLength } from '../timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow-records.ts'

/** What a run would do otherwise than its user expects, a sentence for each. */
export function outlook(host: WorkflowHost, script: WorkflowScript | null): readonly string[] {
  const steps = script?.steps.filter(({ enabled }) => enabled) ?? []
  const lost = steps.filter(step => host._resolveStepDisplay(step).missing)
  const faces = script ? facesToGoOff(host, script) : []
  const texts = [
    lost.length > 0 &&
      i18n.t('workflow.stepsLost', { count: lost.length, total: steps.length, reason: whyLost(host, lost) }),
    faces.length > 0 && i18n.t('workflow.facesGoOff', { names: namesOf(host, faces) }),
  ]
  return texts.filter(text => text !== false)
}

function whyLost(host: WorkflowHost, steps: readonly WorkflowStep[]): string {
  const byReason = Map.groupBy(steps, step => reasonFor(host, step))
  return [...byReason].map(([key, lost]) => i18n.t(key, { names: namesOf(host, lost) })).join('; ')
}

function reasonFor(host: WorkflowHost, step: WorkflowStep): string {
  const { modelInfo, hotkeys } = host.cp
  if (isFolderToSort(step.type)) return 'workflow.lostFolders'
  if (step.moduleId !== 'expressions' && step.moduleId !== 'modelStyles') return 'workflow.lostTargets'
  if (!modelInfo) return 'cp.noModelLoaded'
  // Models share the names of their faces, and the user sees a card with this one
  const { name } = host._resolveStepDisplay(step)
  return hotkeys.some(hotkey => hotkey.name === name) ? 'workflow.ofOtherModel' : 'workflow.notInModel'
}

/**
 * One key turns an expression on and off: what the last show has left on comes the wrong way round. Gives the steps that
 * are the first to press it.
 */
function facesToGoOff(host: WorkflowHost, script: WorkflowScript): readonly WorkflowStep[] {
  const { cp, _run } = host
  const { enabled, expressions } = cleanupSettings()
  const from = beginOfRun(script)
  const isForeseen = _run || broughtUntil(script) > 0 || (enabled && expressions)
  if (isForeseen || bringsOtherModel(cp, script.steps)) return []
  const pressed = new Set<string>()
  return facesFrom(script, from).filter(step => {
    const faces = facesOf(cp, step)
    const areAllOn = faces.length > 0 && faces.every(({ file, active }) => active && !pressed.has(file))
    const isReset = faces.some(({ type }) => type === 'RemoveAllExpressions')
    for (const { file } of isReset ? cp.hotkeys : faces) pressed.add(file)
    return areAllOn
  })
}

function facesFrom({ steps }: WorkflowScript, playheadMs: number): readonly WorkflowStep[] {
  const isAhead = (step: WorkflowStep) => step.startMs + stepLength(step) > playheadMs
  return steps
    .filter(step => step.enabled && step.moduleId === 'expressions' && isAhead(step))
    .sort((one, other) => one.startMs - other.startMs)
}

/** A folder turns its members off only when all of them are on. */
function facesOf(panel: Panel, step: WorkflowStep): readonly HotkeyRecord[] {
  const id = targetIdOf(step)
  const isFolder = step.type === 'expressionFolder'
  const members = isFolder && panel.getTab('expressions')?.getWorkflowFolderResources(id)
  const ids = members ? members.map(member => member.id) : [id]
  return panel.hotkeys.filter(({ hotkeyID }) => ids.includes(hotkeyID))
}

function namesOf(host: WorkflowHost, steps: readonly WorkflowStep[]): string {
  return [...new Set(steps.map(step => host._resolveStepDisplay(step).name))].join(', ')
}
