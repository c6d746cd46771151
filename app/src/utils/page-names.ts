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

/** Replaces the content of an element by a message that nothing is there. */
function showEmpty(element: HTMLElement | null | undefined, message = i18n.t('common.noData')): void {
  if (!element) return
  // If lit-html has rendered this element before, it needs its markers and removes the old content itself
  if (!('_$litPart$' in element)) element.replaceChildren()
  render(emptyState({ message: inUserLanguage(message) }), element)
}

/**
 * Publishes the page's helpers for tests, the browser console and other programs. Inside the launcher, import them
 * instead.
 */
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
