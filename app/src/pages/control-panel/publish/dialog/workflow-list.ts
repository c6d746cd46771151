import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import { livePresetWorkflowDisplayName } from '../ids/package-names.ts'
import type { PublishGroup } from '../layout.ts'
import type { OrderHands } from './order-hands.ts'
import type { PublishForm } from './publish-form.ts'

export interface ListParts {
  readonly form: PublishForm
  readonly hands: OrderHands
  readonly redraw: () => void
}

/** The workflows in the order in which streamers will see them. What is ticked goes into the package. */
export function workflowList(parts: ListParts): TemplateResult {
  const { form, hands } = parts
  const { scripts, ticked } = form
  const count = i18n.t('publish.selectedCount', { count: ticked.length, total: scripts.length })
  return html`
    <div class="publish-block">
      <span class="field-label">${i18n.t('publish.workflows')}</span>
      <span class="field-hint">${i18n.t('publish.workflowsHint')}</span>
      <div class="publish-bar">
        <label class="checkbox">${tickBox(parts, scripts)}${i18n.t('publish.selectAll')}</label><span>${count}</span>
      </div>
      <div class="publish-list" role="group" aria-label=${i18n.t('publish.workflowList')}
        @dragstart=${hands} @dragover=${hands} @drop=${hands} @dragend=${hands}>
        ${renderLivePresetPublishGroups(parts)}
      </div>
    </div>
  `
}

export function renderLivePresetPublishGroups(parts: ListParts): TemplateResult {
  const { groups } = parts.form
  if (groups.length === 0) return html`<p class="field-hint">${i18n.t('publish.noWorkflows')}</p>`
  return html`${repeat(
    groups,
    ({ key }) => key,
    group => groupSection(group, parts),
  )}`
}

function groupSection(group: PublishGroup, parts: ListParts): TemplateResult {
  const { key, label, unfiled, scripts } = group
  const state = parts.form.stateOf(scripts)
  const classes = [
    'publish-group',
    ...(unfiled ? ['is-unfiled'] : []),
    ...(state === 'off' ? [] : [state === 'on' ? 'is-selected' : 'is-partial']),
    ...(parts.hands.isHeld('group', key) ? ['is-dragging'] : []),
  ]
  return html`
    <section class=${classes.join(' ')} data-group-key=${key}>
      <header class="publish-group-head" draggable="true">
        ${grip}
        <label class="checkbox">
          ${tickBox(parts, scripts, i18n.t('publish.selectGroup', { name: label }))}
          ${unfiled ? icon('workflow', '◇') : icon('folder', '📁')}<span class="share-name">${label}</span>
        </label>
        <span class="share-type">${i18n.t('publish.workflowCount', { count: scripts.length })}</span>
      </header>
      ${repeat(
        scripts,
        ({ id }) => id,
        script => scriptRow(script, parts),
      )}
    </section>
  `
}

function scriptRow(script: WorkflowScript, parts: ListParts): TemplateResult {
  const { id, steps } = script
  return html`
    <div class="publish-row ${parts.hands.isHeld('script', id) ? 'is-dragging' : ''}" draggable="true" data-script-id=${id}>
      ${grip}
      <label class="checkbox">
        ${tickBox(parts, [script])}<span class="share-name">${livePresetWorkflowDisplayName(script)}</span>
      </label>
      <span class="share-type">${i18n.t('publish.stepCount', { count: steps.length })}</span>
    </div>
  `
}

const grip = html`<span class="icon publish-grip" aria-hidden="true">⋮⋮</span>`

function tickBox({ form, redraw }: ListParts, scripts: readonly WorkflowScript[], label = ''): TemplateResult {
  const state = form.stateOf(scripts)
  const change = (event: Event) => {
    form.tick(scripts, (event.currentTarget as HTMLInputElement).checked)
    redraw()
  }
  return html`<input type="checkbox" aria-label=${label || nothing} .checked=${live(state === 'on')}
    .indeterminate=${live(state === 'half')} @change=${change} />`
}
