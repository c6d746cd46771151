import { render } from 'lit-html'
import { emptyState } from '../components/empty-state.ts'
import { i18n } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { DialogManager, dialogManager } from './dialog-manager.ts'
import { formatSize } from './format.ts'
import { ensureLazyWebview } from './lazy-webview.ts'
import { hideLoading, showLoading } from './loading-overlay.ts'
import { translateProgressMessage } from './progress-texts.ts'
import * as toast from './toast.ts'
import { validateEmail, validateOrderId, validateStreamerId } from './validators.ts'
import { vtsShortcutKeys } from './vts-keys.ts'

const { TOAST_MIN_DURATION_MS, resolveToastDuration, showToast, showSuccess, showWarning, showError } = toast

/** Replaces the whole content of a page area by the empty state. */
function showEmpty(element: HTMLElement | null | undefined, message = i18n.t('common.noData')): void {
  if (!element) return
  // An area that lit-html draws already is emptied by the drawing; its markers must stay
  if (!('_$litPart$' in element)) element.replaceChildren()
  render(emptyState({ message: inUserLanguage(message) }), element)
}

/** Names under which journeys, the browser console and outsiders reach the page's helpers. Inner code imports them. */
Object.assign(globalThis, {
  DialogManager,
  TOAST_MIN_DURATION_MS,
  dialogManager,
  ensureLazyWebview,
  formatSize,
  hideLoading,
  resolveToastDuration,
  showEmpty,
  showError,
  showLoading,
  showSuccess,
  showToast,
  showWarning,
  translateProgressMessage,
  validateEmail,
  validateOrderId,
  validateStreamerId,
  vtsShortcutKeys,
})
