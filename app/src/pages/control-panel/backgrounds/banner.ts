/*
 * Decides whether the backgrounds tab has something to apply, and renders the bar that offers it.
 * `findPendingChanges` reduces the reload status and the number of unbound backgrounds to one
 * `Pending` or null. `banner` turns that into a warning with a button, a spinner while a setup
 * runs, or nothing. No state is kept here: whether a setup runs is the caller's knowledge.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { icon } from '../../../components/icon.ts'
import { i18n } from '../../../services/i18n.ts'
import type { ModelConfigReloadStatus } from '../reload-status.ts'
import { reloadText } from '../reload-text.ts'

export type Pending =
  | { readonly kind: 'restart' }
  | { readonly kind: 'new backgrounds'; readonly count: number }
  /** Pending changes of other tabs, which the same button applies. */
  | { readonly kind: 'others'; readonly count: number; readonly needsRestart: boolean }

/** Returns what the banner offers to apply: changes of backgrounds, otherwise those of the model. */
export function findPendingChanges(status: ModelConfigReloadStatus, unboundCount: number): Pending | null {
  // The first match wins. With a restart due and 3 unbound backgrounds the result is `restart`,
  // and the 3 are not mentioned.
  if (status.domains.backgrounds.needsRestart) return { kind: 'restart' }
  if (unboundCount > 0) return { kind: 'new backgrounds', count: unboundCount }
  if (!status.needsReload) return null
  const { applyMode, totalPendingCount } = status.summary
  // An empty `applyMode` in the summary falls back to the one of the whole status.
  return { kind: 'others', count: totalPendingCount, needsRestart: (applyMode || status.applyMode) === 'restart' }
}

/** Shows which backgrounds VTube Studio can't show yet, and the button that sets them up. */
export function banner(pending: Pending | null, isSettingUp: boolean): TemplateResult | typeof nothing {
  const restarts = pending?.kind === 'restart' || (pending?.kind === 'others' && pending.needsRestart)
  // Comes before the check of `pending`, so the spinner also shows when nothing is pending any
  // more. `restarts` is then false, which selects the plain setup text.
  if (isSettingUp) {
    const text = i18n.t(restarts ? 'cp.restart.offStage' : 'cp.bgSettingUp')
    return bannerBar(html`<span class="spinner"></span>`, html`<span class="cp-reload-text">${text}</span>`)
  }
  if (!pending) return nothing
  const { text, button } = bannerTexts(pending)
  return bannerBar(
    icon('triangle-alert', '⚠️'),
    reloadText(text, restarts),
    html`<button class="btn btn-primary" type="button" data-cp-action="setup-backgrounds">${button}</button>`,
  )
}

function bannerBar(barIcon: TemplateResult, text: TemplateResult, button?: TemplateResult): TemplateResult {
  return html`<div class="cp-reload-bar" id="cp-bg-banner" role="status">${barIcon}${text}${button ?? nothing}</div>`
}

function bannerTexts(pending: Pending): { readonly text: string; readonly button: string | TemplateResult } {
  if (pending.kind === 'restart') {
    return { text: i18n.t('cp.backgrounds.needsRestartNotice'), button: i18n.t('cp.backgrounds.restartApply') }
  }
  // The restart case has returned above, so both remaining kinds carry a count.
  const { count } = pending
  if (pending.kind === 'new backgrounds') {
    const button = html`${icon('refresh-cw', '🔧')}${i18n.t('cp.bgSetupBtn')}`
    return { text: i18n.t('cp.bgUnboundNotice', { count }), button }
  }
  return pending.needsRestart
    ? { text: i18n.t('cp.backgrounds.othersNeedRestart', { count }), button: i18n.t('cp.backgrounds.restartAll') }
    : { text: i18n.t('cp.backgrounds.othersNeedReload', { count }), button: i18n.t('cp.backgrounds.reloadAll') }
}
