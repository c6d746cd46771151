/*
 * Asks VTube Studio again and again to load a model, until there is a final answer or the time is
 * up. Each round reports progress, checks whether VTube Studio is closed, and sends the load
 * request if it is not. The last known failure is carried from round to round, so that a timeout
 * can name a cause. The timings place the wait in different parts of the progress bar.
 */
import { delay } from '../../../../shared/async/time-limit.ts'
import type { Refused, Result } from '../../../../shared/results.ts'
import { errorMembersOf } from '../../../../shared/text.ts'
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

/**
 * The bar moves from 20 towards 45 here. It stops at 44, because the time runs out before the full
 * span is reached.
 */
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
    // Checked between rounds only, so a request under way is not cut short and the wait can last
    // longer than the limit.
    if (seconds >= timeoutSeconds) return { success: false, ...(lastFailure ?? notReady(i18n.t('launch.apiTimedOut'))) }
    // With `afterPreparation`, 5 of 20 seconds give 85 + floor(15 × 0.25) = 88.
    const percent = progressBase + Math.floor(progressSpan * (seconds / timeoutSeconds))
    launch.page.updateProgress(i18n.t('progress.waitingVtsApiModel', { seconds: Math.floor(seconds) }), percent)

    if (!(await isVtsClosed(launch.start.folder))) {
      const loaded = await apiService.loadModelViaApi(name, launch.start.folder)
      // A final refusal is returned as it came, since trying again would not change it.
      if (loaded.success || isFinalAnswer(loaded)) return loaded
      const error = loaded.error || loaded.message
      const failure = error ? { ...errorMembersOf(loaded), error } : null
      // An answer without any text must not wipe out a cause that is already known. The general
      // "not ready" serves when there is none.
      lastFailure = failure ?? lastFailure ?? notReady(i18n.t('launch.apiNotReady'))
    } else {
      // Not a reason to give up: VTube Studio may still appear in a later round.
      lastFailure = { error: i18n.t('launch.vtsNotRunning') }
    }
    await delay(retryIntervalMs)
  }
}

type Failure = Pick<Refused, 'code' | 'error' | 'error_en' | 'error_ja'>

function notReady(error: string): Failure {
  return { code: 'VTS_API_NOT_READY', error }
}
