import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'

export type Pending =
  | { readonly kind: 'restart' }
  | { readonly kind: 'new backgrounds'; readonly count: number }
  /** Changes of other tabs, which the same click settles. */
  | { readonly kind: 'others'; readonly count: number; readonly takesRestart: boolean }

/** What of the backgrounds, or else of the model, waits to be applied. */
export function pendingOf(status: ModelConfigReloadStatus, unboundCount: number): Pending | null {
  if (status.domains.backgrounds.needsRestart) return { kind: 'restart' }
  if (unboundCount > 0) return { kind: 'new backgrounds', count: unboundCount }
  if (!status.needsReload) return null
  const { applyMode, totalPendingCount } = status.summary
  return { kind: 'others', count: totalPendingCount, takesRestart: (applyMode || status.applyMode) === 'restart' }
}

/** What waits, what it costs, and the one button that settles it. */
export function banner(pending: Pending | null, isSettingUp: boolean): TemplateResult | typeof nothing {
  if (isSettingUp) return bar(html`<span class="spinner"></span>`, i18n.t('cp.bgSettingUp'))
  if (!pending) return nothing
  const { text, button } = words(pending)
  return bar(
    icon('triangle-alert', '⚠️'),
    text,
    html`<button class="btn btn-primary" type="button" data-cp-action="setup-backgrounds">${button}</button>`,
  )
}

function bar(sign: TemplateResult, text: string, button?: TemplateResult): TemplateResult {
  return html`
    <div class="cp-reload-bar" id="cp-bg-banner" role="status">
      ${sign}<span class="cp-reload-text">${text}</span>${button ?? nothing}
    </div>
  `
}

function words(pending: Pending): { readonly text: string; readonly button: string | TemplateResult } {
  if (pending.kind === 'restart') {
    return { text: i18n.t('cp.backgrounds.needsRestartNotice'), button: i18n.t('cp.backgrounds.restartApply') }
  }
  const { count } = pending
  if (pending.kind === 'new backgrounds') {
    const button = html`${icon('refresh-cw', '🔧')}${i18n.t('cp.bgSetupBtn')}`
    return { text: i18n.t('cp.bgUnboundNotice', { count }), button }
  }
  return pending.takesRestart
    ? { text: i18n.t('cp.backgrounds.othersNeedRestart', { count }), button: i18n.t('cp.backgrounds.restartAll') }
    : { text: i18n.t('cp.backgrounds.othersNeedReload', { count }), button: i18n.t('cp.backgrounds.reloadAll') }
}
