import { i18n } from '../../../services/i18n.ts'
import { dialogManager } from '../../../utils/dialog-manager.ts'

const VTS_RESTART_NOTICE_KEY = 'tvr_vts_restart_notice_dismissed_v1'

/** VTube Studio is about to go from the screen. True when the user agrees, now or once and for all. */
export async function confirmVtsRestartNotice(): Promise<boolean> {
  if (isDismissed()) return true
  const body = [
    i18n.t('livePresets.vtsRestartBody1'),
    i18n.t('livePresets.vtsRestartBody2'),
    i18n.t('livePresets.vtsRestartBody3'),
  ]
  const answer = await dialogManager.show({
    title: i18n.t('livePresets.vtsRestartTitle'),
    message: body.join('\n'),
    fields: [
      { name: 'dismissNotice', label: i18n.t('livePresets.vtsRestartDontAsk'), type: 'checkbox', checked: false },
    ],
    confirmText: i18n.t('livePresets.vtsRestartContinue'),
    cancelText: i18n.t('common.cancel'),
  })
  if (answer?.dismissNotice === true) dismiss()
  return answer !== null
}

function isDismissed(): boolean {
  try {
    return localStorage.getItem(VTS_RESTART_NOTICE_KEY) === '1'
  } catch {
    return false
  }
}

function dismiss(): void {
  try {
    localStorage.setItem(VTS_RESTART_NOTICE_KEY, '1')
  } catch {
    // Then the user is asked again
  }
}
