/*
 * Renders the part of the publish dialog where workflows are ticked and put in order. The list
 * contains group sections, which contain workflow rows, and all three levels use the same tick
 * box. A change goes to `PublishForm.tick`, and `redraw` then renders everything again from the
 * form. Dragging is left to the `OrderDragHandler`, which is asked here just for what is being
 * dragged.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { PublishGroup } from '../layout.ts'
import type { OrderDragHandler } from './order-drag.ts'
import type { PublishForm } from './publish-form.ts'

export interface FormViewProps {
  readonly form: PublishForm
  readonly drag: OrderDragHandler
  /**
   * Must be called after a change to the form, which doesn't announce changes itself.
   */
  readonly redraw: () => void
}

/** Lists the workflows in the order that streamers will see. Ticked ones go into the package. */
export function workflowList(props: FormViewProps): TemplateResult {
  const { form, drag } = props
  const { scripts, ticked } = form
  const count = i18n.t('publish.selectedCount', { count: ticked.length, total: scripts.length })
  // Drag events bubble up from the headers and rows, so one handler on the list serves them all.
  return html`
    <div class="publish-block">
      <span class="field-label">${i18n.t('publish.workflows')}</span>
      <span class="field-hint">${i18n.t('publish.workflowsHint')}</span>
      <div class="publish-bar">
        <label class="checkbox">${tickBox(props, scripts)}${i18n.t('publish.selectAll')}</label><span>${count}</span>
      </div>
      <div class="publish-list" role="group" aria-label=${i18n.t('publish.workflowList')}
        @dragstart=${drag} @dragover=${drag} @drop=${drag} @dragend=${drag}>
        ${renderLivePresetPublishGroups(props)}
      </div>
    </div>
  `
}

export function renderLivePresetPublishGroups(props: FormViewProps): TemplateResult {
  const { groups } = props.form
  if (groups.length === 0) return html`<p class="field-hint">${i18n.t('publish.noWorkflows')}</p>`
  // The keys let lit move a group's existing elements when the order changes, instead of rewriting
  // them in place.
  return html`${repeat(
    groups,
    ({ key }) => key,
    group => groupSection(group, props),
  )}`
}

function groupSection(group: PublishGroup, props: FormViewProps): TemplateResult {
  const { key, label, unfiled, scripts } = group
  // Counts ticked workflows of this group: one of three gives `half`, shown as `is-partial`.
  const state = props.form.stateOf(scripts)
  const classes = [
    'publish-group',
    ...(unfiled ? ['is-unfiled'] : []),
    ...(state === 'off' ? [] : [state === 'on' ? 'is-selected' : 'is-partial']),
    ...(props.drag.isDragged('group', key) ? ['is-dragging'] : []),
  ]
  return html`
    <section class=${classes.join(' ')} data-group-key=${key}>
      <header class="publish-group-head" draggable="true">
        ${dragHandle}
        <label class="checkbox">
          ${tickBox(props, scripts, i18n.t('publish.selectGroup', { name: label }))}
          ${unfiled ? icon('workflow', '◇') : icon('folder', '📁')}<span class="share-name">${label}</span>
        </label>
        <span class="share-type">${i18n.t('publish.workflowCount', { count: scripts.length })}</span>
      </header>
      ${repeat(
        scripts,
        ({ id }) => id,
        script => scriptRow(script, props),
      )}
    </section>
  `
}

function scriptRow(script: WorkflowScript, props: FormViewProps): TemplateResult {
  const { id, name, steps } = script
  return html`
    <div class="publish-row ${props.drag.isDragged('script', id) ? 'is-dragging' : ''}" draggable="true" data-script-id=${id}>
      ${dragHandle}
      <label class="checkbox">
        ${tickBox(props, [script])}<span class="share-name">${name}</span>
      </label>
      <span class="share-type">${i18n.t('publish.stepCount', { count: steps.length })}</span>
    </div>
  `
}

/**
 * Defined below its users, which works because they run after the module has loaded.
 */
const dragHandle = html`<span class="icon publish-grip" aria-hidden="true">⋮⋮</span>`

/**
 * Serves one workflow, a group or the whole list. Without a `label`, the attribute is left out and
 * the surrounding label element names the box.
 */
function tickBox({ form, redraw }: FormViewProps, scripts: readonly WorkflowScript[], label = ''): TemplateResult {
  const state = form.stateOf(scripts)
  const change = (event: Event) => {
    // Clicking a half-ticked box makes it checked, so the remaining workflows are ticked too.
    form.tick(scripts, (event.currentTarget as HTMLInputElement).checked)
    redraw()
  }
  // The browser changes the box on a click by itself. `live` compares with the box's actual state,
  // not the last rendered value, so the two can't drift apart.
  return html`<input type="checkbox" aria-label=${label || nothing} .checked=${live(state === 'on')}
    .indeterminate=${live(state === 'half')} @change=${change} />`
}
