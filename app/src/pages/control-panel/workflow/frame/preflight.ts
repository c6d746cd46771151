import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import type { Panel } from '../../panel.ts'
import { stepsNeedingReload } from '../reload/steps-needing-reload.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import type { Notice } from './notices.ts'

/** The reload of the model or restart of VTube Studio that a workflow needs before it can run. */
export interface PendingReload {
  readonly mode: 'reload' | 'restart'
  readonly count: number
  /** Empty when the first of these steps gives no reason. */
  readonly reason: string
}

export function pendingReload(panel: Panel, script: Pick<WorkflowScript, 'steps'> | null): PendingReload | null {
  const [first, ...others] = stepsNeedingReload(panel, script?.steps ?? [])
  if (!first) return null
  const { summary, applyMode } = panel.getModelConfigReloadState()
  const mode = (summary.applyMode || applyMode) === 'restart' ? 'restart' : 'reload'
  return { mode, count: 1 + others.length, reason: first.reloadReason }
}

/**
 * Shows the warnings in two lines, or the tick if there are none. A notice takes the second line, so that it hides no
 * warning. `isReady`: the workflow can run without a reload of the model.
 */
export function preflightBanner(notice: Notice | null, warnings: readonly string[], isReady: boolean): TemplateResult {
  const [first, ...others] = warnings
  const shown = notice ? [warnings.join(' · '), notice.message] : [first, others.join(' · ')]
  const lines = shown.filter(Boolean)
  if (lines.length === 0) return banner('', isReady ? `✓ ${i18n.t('workflow.preflightOk')}` : '')
  const content = lines.map(line => html`<div>${line === notice?.message ? icon('info', '!') : '⚠ '}${line}</div>`)
  return banner(notice?.type === 'error' ? 'is-error' : 'is-warning', lines.join('\n'), content)
}

/** Renders the banner. Its title repeats the text, which can be cut off. */
function banner(className: string, text: string, content: string | readonly TemplateResult[] = text): TemplateResult {
  return html`<div class="cp-wf-preflight ${className}" id="cp-wf-preflight" role="status" title=${text}>${content}</div>`
}
