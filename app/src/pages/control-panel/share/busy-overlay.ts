import type { ProgressMessage } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import { hideLoading, showLoading } from '../../../utils/loading-overlay.ts'
import { progressText } from '../../../utils/progress-texts.ts'

/** Running tasks. The overlay shows the text of the newest one. */
const tasks: { readonly text: string }[] = []

/** Covers the page with an overlay while a task runs. Tasks can be nested or run at the same time. */
export async function whileBusy<Result>(text: string, task: () => Promise<Result>): Promise<Result> {
  const own = { text }
  tasks.push(own)
  showLoading(text)
  try {
    return await task()
  } finally {
    tasks.splice(tasks.indexOf(own), 1)
    updateOverlay()
  }
}

/** Hides the overlay while the user answers a question from a running task. */
export async function withoutOverlay<Answer>(question: () => Promise<Answer>): Promise<Answer> {
  hideLoading()
  try {
    return await question()
  } finally {
    updateOverlay()
  }
}

function updateOverlay(): void {
  const newest = tasks.at(-1)
  if (newest) showLoading(newest.text)
  else hideLoading()
}

/**
 * Like `whileBusy`, for bundles and packages, which can have gigabytes. Shows the progress and lets the user cancel.
 */
export function whileTransferring<Result>(text: string, task: () => Promise<Result>): Promise<Result> {
  if (!isFollowing) apiService.onProgress(showProgress)
  isFollowing = true
  return whileBusy(text, task)
}
let isFollowing = false

/** Shows the progress. At 100 % the user can no longer cancel, since files are being moved to their final folders. */
function showProgress(event: ProgressMessage): void {
  const { scope, percent = 0 } = event
  if (scope !== 'share_bundle' || tasks.length === 0) return
  const stop = percent < 100 ? () => void apiService.cpStopTransfer() : null
  showLoading(`${progressText(event)} ${percent}%`, stop)
}
