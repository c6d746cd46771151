import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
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
 * Shows the notice if there is one, else the reload that the workflow needs and the `warnings`. `isBlocked`: the workflow
 * can't run although it needs no reload, because a reload is in progress or VTube Studio is closed.
 */
export function preflightBanner(
  pending: PendingReload | null,
  notice: Notice | null,
  isBlocked: boolean,
  warnings: readonly string[],
): TemplateResult {
  if (notice) {
    const className = notice.type === 'error' ? 'is-error' : 'is-warning'
    return banner(className, notice.message, html`${icon('info', '!')}${notice.message}`)
  }
  const [first, ...others] = [...(pending ? [reloadText(pending)] : []), ...warnings]
  const lines = [first, others.join(' · ')].filter(Boolean)
  if (lines.length === 0) return banner('', isBlocked ? '' : `✓ ${i18n.t('workflow.preflightOk')}`)
  return banner('is-warning', lines.join('\n'), html`${lines.map(line => html`<div>⚠ ${line}</div>`)}`)
}

function reloadText({ mode, count, reason }: PendingReload): string {
  return i18n.t('workflow.preflightWarn', {
    mode: i18n.t(mode === 'restart' ? 'workflow.vtsRestart' : 'workflow.modelReload'),
    count,
    reason: inUserLanguage(reason) || i18n.t('workflow.pendingStepReason'),
  })
}

/** Renders the banner. Its title repeats the text, which can be cut off. */
function banner(className: string, text: string, content: string | TemplateResult = text): TemplateResult {
  return html`<div class="cp-wf-preflight ${className}" id="cp-wf-preflight" role="status" title=${text}>${content}</div>`
}
