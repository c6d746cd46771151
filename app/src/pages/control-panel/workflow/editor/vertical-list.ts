/*
 * Builds the vertical list of steps for a range of rows that the caller works out from the scroll
 * position. The rows left out are replaced by two heights in CSS variables, so the list keeps its
 * full length for scrolling. For each row `verticalList` gathers the size, the display data and
 * the host's state, and `workflowBuildStepPreview` turns them into markup. Rows and buttons have
 * no listeners of their own; they carry the step's id in `data-step-id` for listeners further up.
 */
import { html, type TemplateResult } from 'lit-html'
import { classMap } from 'lit-html/directives/class-map.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { isRecord } from '../../../../../../shared/records.ts'
import { emptyState } from '../../../../components/empty-state.ts'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { unlessSame } from '../../cards/unless-same.ts'
import { clipKey } from '../clips/clip.ts'
import type { StepDisplay, WorkflowHost } from '../host.ts'
import { type StepSize, workflowEstimateStepSize } from '../step-size.ts'
import { formatMs, stepLength } from '../timeline-model.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow-records.ts'
import { moduleIcon } from './step-display.ts'

/** Pixels from one row to the next, as `workflow.css` lays them out. */
export const rowPitch = 70

/** Positions of the rendered steps in the workflow, without `last` itself. */
export interface RowRange {
  /**
   * Counted from 0. The range may reach past the end of the list, since it is worked out without
   * knowing how many steps there are.
   */
  readonly first: number
  readonly last: number
}

/** Renders the steps in `range`. Padding takes the place of the others. */
export function verticalList(host: WorkflowHost, script: WorkflowScript | null, range: RowRange): TemplateResult {
  const steps = script?.steps ?? []
  if (steps.length === 0) return emptyState({ message: i18n.t('workflow.emptySteps') })
  const last = Math.min(range.last, steps.length)
  // Steps may have been removed since the range was worked out. With a range of 20 to 35 and 12
  // steps, both ends become 12: no rows, 840px above and 0px below.
  const first = Math.min(range.first, last)
  // With 100 steps and a range of 10 to 30 this is 700px above and 4900px below. Rows of another
  // height than `rowPitch` would make the list jump while scrolling.
  const outOfView = `--wf-above: ${first * rowPitch}px; --wf-below: ${(steps.length - last) * rowPitch}px`
  const rowOf = (step: WorkflowStep, index: number) =>
    unlessSame(
      workflowBuildStepPreview(step, sizeOf(step), host._resolveStepDisplay(step), {
        position: first + index + 1,
        expressionChange: host._expressionChange(step),
        isSelected: host._selectedStepIds.has(clipKey('step', step.id)),
        isRunning: host._runningStepIds.has(step.id),
        isEdited: host._editedStepId === step.id,
      }),
    )
  // Keyed by id, so a step that moves takes its element along. `index` counts within the slice,
  // which is why `rowOf` adds `first`.
  return html`<div class="cp-wf-rows" style=${outOfView}>${repeat(steps.slice(first, last), ({ id }) => id, rowOf)}</div>`
}

/**
 * A size stored with the step goes before the estimate. It is only known to be a record, so its
 * fields may be missing, and the row then falls back to `size-sm`.
 */
function sizeOf(step: WorkflowStep): Partial<StepSize> {
  return isRecord(step.meta.size) ? step.meta.size : workflowEstimateStepSize(step, null)
}

export interface RowState {
  /** Position in the workflow, counted from 1. */
  readonly position: number
  /** How the step changes its expressions, such as "on". Shown in place of the module's name. */
  readonly expressionChange: string
  /**
   * Several steps can be selected or running at once, but only one can be edited.
   */
  readonly isSelected: boolean
  readonly isRunning: boolean
  readonly isEdited: boolean
}

export function workflowBuildStepPreview(
  step: WorkflowStep,
  { laneClass = 'size-sm' }: Partial<StepSize>,
  { name, icon: glyph, color, kind, skipReason, needsReload }: StepDisplay,
  { position, expressionChange, isSelected, isRunning, isEdited }: RowState,
): TemplateResult {
  // A reason to skip outweighs a needed reload, so a step with both shows as missing. The same
  // word serves as a CSS class and as the key into `badges`.
  const state = skipReason ? 'missing' : needsReload ? 'needs-reload' : 'ready'
  const description = expressionChange || kind
  // A text key, not the text itself. It is translated where it is used.
  const note = skipReason ? skipReason.sentence : needsReload ? 'workflow.needsReloadBeforeRun' : 'workflow.readyToRun'
  // `classMap` must be the only expression in its `class` attribute, so further changing classes
  // belong in this object.
  const classes = {
    [laneClass]: true,
    [state]: true,
    'wait-step': step.type === 'wait',
    'manual-step': step.type === 'manual',
    selected: isSelected,
    'is-running': isRunning,
    'is-edited': isEdited,
    'is-off': !step.enabled,
  }
  return html`
    <div class="cp-wf-step-row ${classMap(classes)}" draggable="true" data-step-id=${step.id} data-module-id=${step.moduleId}
      data-step-type=${step.type} style="--wf-step-color: ${color}">
      <div class="cp-wf-row-lead"><span class="cp-wf-row-number">${position}</span>${moduleIcon(step.moduleId, glyph)}</div>
      <div class="cp-wf-row-title">
        <div class="cp-wf-clip-name" title=${name}><span>${name}</span></div>
        <div class="cp-wf-clip-module">${skipReason ? `${description} · ${i18n.t(skipReason.label)}` : description}</div>
      </div>
      <div class="cp-wf-row-times">
        <span>${timingOf(step)}</span>
        <span class="cp-wf-row-length">${(stepLength(step) / 1000).toFixed(1)}s</span>
      </div>
      <div class="cp-wf-row-state" title=${i18n.t(note)}>
        <span class="badge ${badges[state].className}">${i18n.t(badges[state].badge)}</span>
        <span class="cp-wf-row-note">${i18n.t(note)}</span>
      </div>
      <div class="cp-wf-row-buttons">
        ${button('config', step.id, 'workflow.editStep', icon('settings', '⚙'))}
        ${button('up', step.id, 'workflow.moveUp', icon('arrow-up', '▲'))}
        ${button('down', step.id, 'workflow.moveDown', icon('arrow-down', '▼'))}
        ${button('delete', step.id, 'cp.delete', icon('x', '×'))}
      </div>
    </div>
  `
}

/**
 * The keys must be the same as the values of `state` in `workflowBuildStepPreview`.
 */
const badges = {
  missing: { className: 'badge-danger', badge: 'workflow.badgeMissing' },
  'needs-reload': { className: 'badge-warning', badge: 'workflow.badgeNeedsReload' },
  ready: { className: '', badge: 'workflow.badgeReady' },
} as const

/** Says when the step starts, since the order of the list doesn't show it. */
function timingOf({ type, startMs, waitDuration, delay }: WorkflowStep): string {
  const begin = i18n.t('workflow.startsAt', { time: formatMs(startMs) })
  if (type === 'manual') return `${begin} · ${i18n.t('workflow.clickContinue')}`
  if (type !== 'wait') return begin
  // Older steps may have their wait in `delay` only. A wait of 2 is shown as 2.0.
  return `${begin} · ${i18n.t('workflow.waitFor', { seconds: (waitDuration || delay || 0).toFixed(1) })}`
}

/**
 * `name` ends up in the class, such as `cp-wf-step-up`, which tells the buttons of a row apart.
 * The glyph has no text, so the title is also the accessible name.
 */
function button(name: string, stepId: string, titleKey: string, glyph: TemplateResult): TemplateResult {
  const title = i18n.t(titleKey)
  return html`
    <button class="cp-action-btn cp-wf-step-${name}" type="button" data-step-id=${stepId} title=${title} aria-label=${title}>${glyph}</button>
  `
}
