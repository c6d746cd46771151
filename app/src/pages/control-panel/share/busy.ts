import type { ProgressMessage } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { hideLoading, showLoading } from '../../../utils/loading-overlay.ts'

/** What the overlay says when what runs inside is over. */
let outer: string | null = null

/** Covers the page while the work lasts. Works may lie inside each other. */
export async function whileBusy<Result>(text: string, work: () => Promise<Result>): Promise<Result> {
  const before = outer
  outer = text
  showLoading(text)
  try {
    return await work()
  } finally {
    outer = before
    if (before === null) hideLoading()
    else showLoading(before)
  }
}

/** As `whileBusy`, for bundles, which can have gigabytes: tells how far it is, and the user can stop it. */
export function whileTransferring<Result>(text: string, work: () => Promise<Result>): Promise<Result> {
  if (!isFollowing) apiService.onProgress(showProgress)
  isFollowing = true
  return whileBusy(text, work)
}
let isFollowing = false

function showProgress({ scope, message = '', percent = 0 }: ProgressMessage): void {
  if (scope !== 'share_bundle' || outer === null) return
  const stop = percent < 100 ? () => void apiService.cpStopShare() : null
  showLoading(`${inUserLanguage(message)} ${percent}%`, stop)
}
