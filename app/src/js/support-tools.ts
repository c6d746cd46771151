/*
 * Handles the support actions for the log folder and slow mode, and reports each outcome as a
 * toast. Slow mode is a flag in local storage: it is on when the value is 'true', and turning it
 * off removes the key.
 */
import { errorText } from '../../../shared/results.ts'
import { showMessageBox } from '../components/message-box.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'
import { keepLocally } from '../services/keep-locally.ts'
import { reasonOf } from '../services/user-language.ts'
import { SLOW_MODE_KEY } from '../services/vts-start.ts'
import { showSuccess, showToast, showWarning } from '../utils/toast.ts'

/**
 * `enabled` decides the direction of the switch; of `active_models` only the count is used, in the
 * question to the user.
 */
export interface SlowMode {
  readonly enabled: boolean
  readonly active_models: readonly unknown[]
}

export async function openLogFolder(): Promise<void> {
  try {
    const log = await apiService.getLogPath()
    if (!log) return showWarning(i18n.t('support.noLog'))
    // Cuts off the last separator and the file name: `C:\logs\app.log` becomes `C:\logs`.
    const answer = await apiService.openFolder(log.replace(/[\\/][^\\/]*$/, ''))
    if (answer.success) showSuccess(i18n.t('support.logOpened', { path: log }))
    else showWarning(i18n.t('support.logFailed', { reason: reasonOf(answer) }))
  } catch (error) {
    showWarning(i18n.t('support.logFailed', { reason: errorText(error) }))
  }
}

/** Turns slow mode on, or off after asking the user. It takes effect at the next model launch. */
export async function switchSlowMode(status: SlowMode): Promise<void> {
  if (!status.enabled) {
    keepLocally(SLOW_MODE_KEY, 'true')
    return showSuccess(i18n.t('support.slowModeOn'))
  }
  const agreed = await showMessageBox({
    text: i18n.t('support.askToDisableSlowMode', { count: status.active_models.length }),
    confirmText: i18n.t('dialog.confirm'),
    cancelText: i18n.t('dialog.cancel'),
  })
  if (!agreed) return
  localStorage.removeItem(SLOW_MODE_KEY)
  showSuccess(i18n.t('support.slowModeDisabled'))
}

/**
 * Unlike `switchSlowMode`, this asks nothing and reads the flag itself instead of relying on a
 * status from the caller.
 */
export function cancelSlowMode(): void {
  if (localStorage.getItem(SLOW_MODE_KEY) === 'true') {
    localStorage.removeItem(SLOW_MODE_KEY)
    showSuccess(i18n.t('support.slowModeCancelled'))
  } else {
    showToast(i18n.t('support.slowModeOff'))
  }
}
