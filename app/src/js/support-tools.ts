import { errorText } from '../../../shared/results.ts'
import { showMessageBox } from '../components/message-box.ts'
import { features } from '../config/features.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'
import { keepLocally } from '../services/keep-locally.ts'
import { SLOW_MODE_KEY } from '../services/vts-start.ts'
import { showSuccess, showToast, showWarning } from '../utils/toast.ts'

/** These messages follow the edition, not the chosen language. */
const messages = {
  cn: {
    noLog: '日志文件不存在',
    logOpened: (path: string) => `日志文件已打开\n\n路径: ${path}`,
    logFailed: (reason: string) => `打开日志文件失败: ${reason}`,
    slowModeOn: '慢速模式已启用，下次启动模型时生效。适用于虚拟盘不稳定的情况',
    slowModeCancelled: '慢速模式已取消，下次启动模型时恢复正常模式',
    slowModeOff: '慢速模式未启用',
    slowModeDisabled: '慢速模式已禁用，下次启动模型时生效',
    askToDisable: (models: number) => `慢速模式已启用\n\n当前活动模型: ${models} 个\n\n是否禁用慢速模式？`,
  },
  global: {
    noLog: 'Log file does not exist',
    logOpened: (path: string) => `Log file opened\n\nPath: ${path}`,
    logFailed: (reason: string) => `Failed to open log file: ${reason}`,
    slowModeOn: 'Slow Mode enabled. It will be used from the next model launch on, for an unstable virtual drive',
    slowModeCancelled: 'Slow Mode cancelled. Normal mode will be restored on next launch',
    slowModeOff: 'Slow Mode is not enabled',
    slowModeDisabled: 'Slow Mode disabled, will take effect on next launch',
    askToDisable: (models: number) => `Slow Mode is enabled\n\nActive models: ${models}\n\nDisable Slow Mode?`,
  },
}

const texts = messages[features.getEdition()]

export interface SlowMode {
  readonly enabled: boolean
  readonly active_models: readonly unknown[]
}

/** Shows the folder of the debug log. */
export async function openLogFolder(): Promise<void> {
  try {
    const log = await apiService.getLogPath()
    if (!log) return showWarning(texts.noLog)
    const { success, error = '' } = await apiService.openFolder(log.replace(/[\\/][^\\/]*$/, ''))
    if (success) showSuccess(texts.logOpened(log))
    else showWarning(texts.logFailed(error))
  } catch (error) {
    showWarning(texts.logFailed(errorText(error)))
  }
}

/** Switches slow mode on, or off again when the user agrees. It takes effect at the next launch of a model. */
export async function switchSlowMode(status: SlowMode): Promise<void> {
  if (!status.enabled) {
    keepLocally(SLOW_MODE_KEY, 'true')
    return showSuccess(texts.slowModeOn)
  }
  const agreed = await showMessageBox({
    text: texts.askToDisable(status.active_models.length),
    confirmText: i18n.t('dialog.confirm'),
    cancelText: i18n.t('dialog.cancel'),
  })
  if (!agreed) return
  localStorage.removeItem(SLOW_MODE_KEY)
  showSuccess(texts.slowModeDisabled)
}

export function cancelSlowMode(): void {
  if (localStorage.getItem(SLOW_MODE_KEY) === 'true') {
    localStorage.removeItem(SLOW_MODE_KEY)
    showSuccess(texts.slowModeCancelled)
  } else {
    showToast(texts.slowModeOff)
  }
}
