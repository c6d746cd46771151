import { html, type TemplateResult } from 'lit-html'
import { icon } from '../../../../components/icon.ts'
import { i18n } from '../../../../services/i18n.ts'
import { inUserLanguage } from '../../../../services/user-language.ts'
import type { Panel } from '../../panel.ts'
import { stepsInWait } from '../reload/steps-in-wait.ts'
import type { WorkflowScript } from '../workflow-records.ts'
import type { Notice } from './notices.ts'

/** What must happen before a workflow can run. */
export interface PendingReload {
  readonly mode: 'reload' | 'restart'
  readonly count: number
  /** Empty where the steps do not say. */
  readonly reason: string
}

export function pendingReload(panel: Panel, script: Pick<WorkflowScript, 'steps'> | null): PendingReload | null {
  const [first, ...others] = stepsInWait(panel, script?.steps ?? [])
  if (!first) return null
  const { summary, applyMode } = panel.getModelConfigReloadState()
  const mode = (summary.applyMode || applyMode) === 'restart' ? 'restart' : 'reload'
  return { mode, count: 1 + others.length, reason: first.reloadReason }
}

/**
 * A notice comes before it. Until a reload is over the workflow cannot run, although its steps wait for nothing more.
 * `doubts`: what else its user should know before he runs it.
 */
export function preflightBanner(
  pending: PendingReload | null,
  notice: Notice | null,
  isReloading: boolean,
  doubts: readonly string[],
): TemplateResult {
  if (notice) {
    const className = notice.type === 'error' ? 'is-error' : 'is-warning'
    return banner(className, notice.message, html`${icon('info', '!')}${notice.message}`)
  }
  const [first, ...others] = [...(pending ? [reloadText(pending)] : []), ...doubts]
  const lines = [first, others.join(' · ')].filter(Boolean)
  if (lines.length === 0) return banner('', isReloading ? '' : `✓ ${i18n.t('workflow.preflightOk')}`)
  return banner('is-warning', lines.join('\n'), html`${lines.map(line => html`<div>⚠ ${line}</div>`)}`)
}

function reloadText({ mode, count, reason }: PendingReload): string {
  return i18n.t('workflow.preflightWarn', {
    mode: i18n.t(mode === 'restart' ? 'workflow.vtsRestart' : 'workflow.modelReload'),
    count,
    reason: inUserLanguage(reason) || i18n.t('workflow.pendingStepReason'),
  })
}

/** Its whole text also where there is no room for it. */
function banner(className: string, text: string, content: string | TemplateResult = text): TemplateResult {
  return html`<div class="cp-wf-preflight ${className}" id="cp-wf-preflight" role="status" title=${text}>${content}</div>`
}
