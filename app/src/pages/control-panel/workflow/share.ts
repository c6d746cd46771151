/*
 * Renders the sharing buttons and maps their classes to calls of `WorkflowShareService`.
 * Publishing is optional in that service: the button appears only if the method is there and
 * `canPublish` agrees, and the click tests both again. Selectors and class names must stay the
 * same.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { features } from '../../../config/features.ts'
import { i18n } from '../../../services/i18n.ts'
import { isCreator } from '../../account/signed-in.ts'
import { WorkflowShareService } from '../share/workflows/service.ts'
import type { CPWorkflowTab } from './workflow-tab.ts'

export function shareButtons(): TemplateResult {
  return html`
    <button class="btn btn-ghost btn-sm cp-wf-import" type="button">${i18n.t('workflow.import')}</button>
    <button class="btn btn-ghost btn-sm cp-wf-export-select" type="button">${i18n.t('workflow.exportSelected')}</button>
    ${
      WorkflowShareService.exportLivePresetPackage && canPublish()
        ? html`<button class="btn btn-ghost btn-sm cp-wf-export-live-preset" type="button">${i18n.t('workflow.publishPreset')}</button>`
        : nothing
    }
  `
}

export const shareClicks = {
  '.cp-wf-import': (host: CPWorkflowTab) => WorkflowShareService.importWorkflow(host),
  '.cp-wf-export-select': (host: CPWorkflowTab) => WorkflowShareService.exportWorkflow(host),
  '.cp-wf-export-live-preset': (host: CPWorkflowTab) =>
    canPublish() && WorkflowShareService.exportLivePresetPackage?.(host),
}

/** Creators publish presets, in the Chinese edition. */
export function canPublish(): boolean {
  // Both conditions must hold. In the global edition the first one already decides, so `isCreator`
  // isn't asked.
  return !features.isGlobal() && isCreator()
}
