/*
 * Draws the popover form for the step whose id the host holds in `_editedStepId`, and writes that
 * form back into the script. Drawing and saving each look the step up in the current script, so a
 * step that has gone gives no popover and no save. The fields start from `startingValues`, and
 * `editedStep` later reads them out of the form's data by their `name` attributes, so those names
 * must agree with the ones it asks for. Nothing that the user types reaches the store before the
 * form is submitted.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { filledText } from '../../../../../../shared/records.ts'
import { field } from '../../../../components/field.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { WorkflowHost } from '../host.ts'
import { laneLabel } from '../timeline/lane-labels.ts'
import { resolveLaneForClip, timelineLanes } from '../timeline-model.ts'
import type { WorkflowStep } from '../workflow-records.ts'
import { stepHasFixedDuration } from './step-display.ts'
import { editedStep, startingValues } from './step-fields.ts'

/** Renders the editor of the step that the user edits, if any. */
export function stepEditor(host: WorkflowHost): TemplateResult | typeof nothing {
  const script = host._currentScript()
  const step = script?.steps.find(({ id }) => id === host._editedStepId)
  if (!step) return nothing
  return html`
    <div class="cp-wf-editor-popover" id="cp-wf-editor-popover" role="dialog"
      aria-label=${i18n.t('workflow.stepEditor')} @keydown=${(event: KeyboardEvent) => leaveByEscape(host, event)}>
      ${keyed(step.id, editorBody(host, step))}
    </div>
  `
}

/** Saves the values of the form and closes the editor. */
export function applyStepEdit(host: WorkflowHost, form: HTMLFormElement): void {
  const script = host._currentScript()
  const step = script?.steps.find(({ id }) => id === host._editedStepId)
  if (!script || !step) return
  // Disabled inputs are absent from `FormData`. For those `editedStep` keeps the stored time,
  // except that a manual step's wait becomes 0.
  const edited = editedStep(step, new FormData(form))
  const { startMs, durationMs } = edited
  // The old state of the step is still in `script.steps` here, so its id goes along with the
  // question for a lane.
  const itself = { stepId: step.id }
  // The lane chosen in the form is only a wish. What gets stored is the lane returned for the new
  // start and length.
  const laneId = resolveLaneForClip(script, edited.laneId, startMs, durationMs, itself)
  // `step` comes from this same array, so comparing by reference replaces just that one. Its place
  // in the list stays, even when its start time changes.
  const steps = script.steps.map(other => (other === step ? { ...edited, laneId } : other))
  host.store.updateScript(script.id, { steps, tracks: script.tracks })
  host._closeEditor()
  host._renderWithScroll(true)
}

/**
 * Used inside `keyed` with the step's id, so another step gets new inputs. Without that, text
 * typed for the former step could stay, because the `value` attribute no longer changes an input
 * that the user has typed in.
 */
function editorBody(host: WorkflowHost, step: WorkflowStep): TemplateResult {
  const values = startingValues(step)
  // A manual step has its wait field disabled, and `editedStep` stores a wait of 0 for it.
  const isManual = step.type === 'manual'
  const lanes = timelineLanes(host._currentScript())
  return html`
    <form class="cp-wf-editor-body" id="cp-wf-editor-body" novalidate @submit=${(event: SubmitEvent) => submit(host, event)}>
      <div class="cp-wf-editor-title">${values.name || filledText(step.targetName, step.resourceName, step.type)}</div>
      <p class="field-hint">${i18n.t('workflow.editorPolicy')}</p>
      ${field({
        id: 'cp-wf-edit-name',
        label: i18n.t('workflow.name'),
        control: html`<input class="input" id="cp-wf-edit-name" name="name" value=${values.name} />`,
      })}
      <div class="cp-wf-editor-times">
        ${seconds('start', 'workflow.startSeconds', values.start, { step: 0.01 })}
        ${seconds('clip', 'workflow.clipSeconds', values.clip, { step: 0.01, min: 0.05, isFixed: stepHasFixedDuration(step) })}
        ${seconds('wait', 'workflow.waitSeconds', values.wait, { step: 0.1, isFixed: isManual })}
      </div>
      <div class="cp-wf-editor-choices">
        ${choice(
          'lane',
          'workflow.track',
          step.laneId,
          lanes.map(lane => [lane.id, laneLabel(lane)]),
        )}
        ${choice('trigger', 'workflow.triggerMode', step.triggerMode, [
          ['auto', i18n.t('workflow.auto')],
          ['manual', i18n.t('workflow.manual')],
        ])}
      </div>
      ${check('retrigger', 'workflow.retriggerAtEnd', step.retriggerAtEnd)}
      ${check('loop', 'workflow.loopTrigger', step.loopTrigger)}
      <div class="cp-dialog-buttons">
        <button class="cp-dialog-btn cancel cp-wf-edit-cancel" type="button">${i18n.t('common.cancel')}</button>
        <button class="cp-dialog-btn primary cp-wf-edit-apply" type="submit">${i18n.t('common.save')}</button>
      </div>
    </form>
  `
}

function leaveByEscape(host: WorkflowHost, event: KeyboardEvent): void {
  if (event.key !== 'Escape') return
  // Keeps the key from listeners further up the page, so they don't act on the same Escape.
  event.stopPropagation()
  host._closeEditor()
}

function submit(host: WorkflowHost, event: SubmitEvent): void {
  // Otherwise the browser would send the form itself and leave the page.
  event.preventDefault()
  applyStepEdit(host, event.currentTarget as HTMLFormElement)
}

/**
 * `min` and `step` guide the input's arrows, but the form is `novalidate`, so they don't stop a
 * save. The limits are kept by `editedStep`: a clip of 0.01 seconds is stored as 50 ms, which
 * matches the `min` of 0.05.
 */
interface SecondsOptions {
  readonly step: number
  readonly min?: number
  readonly isFixed?: boolean
}

function seconds(name: string, labelKey: string, value: string, options: SecondsOptions): TemplateResult {
  const { step, min = 0, isFixed = false } = options
  const id = `cp-wf-edit-${name}`
  return field({
    id,
    label: i18n.t(labelKey),
    control: html`
      <input class="input" id=${id} name=${name} type="number" min=${min} step=${step} value=${value} ?disabled=${isFixed} />
    `,
  })
}

/**
 * If no option equals `value`, the browser shows the first one, and saving would send that one.
 */
function choice(
  name: string,
  labelKey: string,
  value: string,
  options: readonly (readonly [value: string, label: string])[],
): TemplateResult {
  const id = `cp-wf-edit-${name}`
  return field({
    id,
    label: i18n.t(labelKey),
    control: html`
      <select class="input" id=${id} name=${name}>
        ${options.map(([option, label]) => html`<option value=${option} ?selected=${option === value}>${label}</option>`)}
      </select>
    `,
  })
}

/**
 * A box without a tick adds no entry to the form's data, which is why `editedStep` asks `has` and
 * doesn't read a value.
 */
function check(name: string, labelKey: string, isOn: boolean): TemplateResult {
  return html`<label class="checkbox"><input type="checkbox" name=${name} ?checked=${isOn} />${i18n.t(labelKey)}</label>`
}
