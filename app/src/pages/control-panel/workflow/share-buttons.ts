/*
 * Renders the workflow tab's buttons for import, export and publishing, and maps their classes to
 * click actions. The selectors in `shareClicks` repeat class names from the template, so both must
 * change together.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { i18n } from '../../../services/i18n.ts'
import { canPublish } from '../publish/creator-check.ts'
import { exportLivePresetPackage } from '../publish/publisher.ts'
import { exportWorkflowList } from '../share/workflows/export-list.ts'
import { importWorkflow } from '../share/workflows/import-bundle.ts'
import type { CPWorkflowTab } from './workflow-tab.ts'

export function shareButtons(): TemplateResult {
  return html`
    <button class="btn btn-ghost btn-sm cp-wf-import" type="button">${i18n.t('workflow.import')}</button>
    <button class="btn btn-ghost btn-sm cp-wf-export-select" type="button">${i18n.t('workflow.exportSelected')}</button>
    ${
      canPublish()
        ? html`<button class="btn btn-ghost btn-sm cp-wf-export-live-preset" type="button">${i18n.t('workflow.publishPreset')}</button>`
        : nothing
    }
  `
}

/**
 * The publishing action asks `canPublish` again at the click, because the buttons may have been
 * drawn before the answer changed. If it is false, nothing is exported.
 */
export const shareClicks = {
  '.cp-wf-import': (host: CPWorkflowTab) => importWorkflow(host),
  '.cp-wf-export-select': (host: CPWorkflowTab) => exportWorkflowList(host),
  '.cp-wf-export-live-preset': (host: CPWorkflowTab) => canPublish() && exportLivePresetPackage(host),
}
