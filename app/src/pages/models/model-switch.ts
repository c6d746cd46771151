import { delay } from '../../../../shared/async/time-limit.ts'
import { textOf } from '../../../../shared/records.ts'
import type { Result } from '../../../../shared/results.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { isVtsClosed } from '../../services/late-answer.ts'
import type { Launch } from './launch.ts'
import { isFinalAnswer } from './launch-decisions.ts'

/** How long to wait for VTube Studio to load the model, and which part of the progress bar that takes, in percent. */
export interface SwitchTiming {
  readonly timeoutSeconds: number
  readonly retryIntervalMs: number
  readonly progressBase: number
  readonly progressSpan: number
}

export const directly: SwitchTiming = { timeoutSeconds: 5, retryIntervalMs: 300, progressBase: 20, progressSpan: 25 }
export const afterPreparation: SwitchTiming = {
  timeoutSeconds: 20,
  retryIntervalMs: 500,
  progressBase: 85,
  progressSpan: 15,
}
export const afterStart: SwitchTiming = { timeoutSeconds: 20, retryIntervalMs: 500, progressBase: 90, progressSpan: 10 }

/** Tries until VTube Studio has loaded or refused the model, or the time is up. */
export async function waitAndLoadModelViaApi(launch: Launch, name: string, wait: SwitchTiming): Promise<Result> {
  const { timeoutSeconds, retryIntervalMs, progressBase, progressSpan } = wait
  const startedAt = Date.now()
  let lastFailure: Failure | undefined
  for (;;) {
    const seconds = (Date.now() - startedAt) / 1000
    if (seconds >= timeoutSeconds) return { success: false, ...(lastFailure ?? notReadyInTime) }
    const percent = progressBase + Math.floor(progressSpan * (seconds / timeoutSeconds))
    launch.page.updateProgress(i18n.t('progress.waitingVtsApiModel', { seconds: Math.floor(seconds) }), percent)

    if (!(await isVtsClosed(launch.start.folder))) {
      const loaded = await apiService.loadModelViaApi(name, launch.start.folder)
      if (loaded.success || isFinalAnswer(loaded)) return loaded
      const text = loaded.error || loaded.message
      const translations = { error_en: textOf(loaded.error_en), error_ja: textOf(loaded.error_ja) }
      lastFailure = text ? { error: text, ...translations } : (lastFailure ?? notReadyYet)
    } else {
      lastFailure = notRunning
    }
    await delay(retryIntervalMs)
  }
}

interface Failure {
  readonly error?: string
  readonly error_en?: string
  readonly error_ja?: string
}

const notRunning: Failure = {
  error: 'VTS 未运行',
  error_en: 'VTube Studio is not running',
  error_ja: 'VTube Studio が起動していません',
}
const notReadyInTime: Failure = {
  error: 'VTS API 超时未就绪',
  error_en: 'The VTS API was not ready in time',
  error_ja: 'VTS API の準備が時間内に整いませんでした',
}
const notReadyYet: Failure = {
  error: 'VTS API暂未就绪',
  error_en: 'The VTS API is not ready yet',
  error_ja: 'VTS API の準備がまだ整っていません',
}
