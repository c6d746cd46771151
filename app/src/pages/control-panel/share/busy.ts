import type { ProgressMessage } from '../../../../bridge/events.ts'
import { apiService } from '../../../services/api-service.ts'
import { inUserLanguage } from '../../../services/user-language.ts'
import { hideLoading, showLoading } from '../../../utils/loading-overlay.ts'

/** What the page waits for; the newest says what covers it. */
const works: { readonly text: string }[] = []

/** Covers the page while the work lasts. Works may lie inside each other, or run side by side. */
export async function whileBusy<Result>(text: string, work: () => Promise<Result>): Promise<Result> {
  const own = { text }
  works.push(own)
  showLoading(text)
  try {
    return await work()
  } finally {
    works.splice(works.indexOf(own), 1)
    cover()
  }
}

/** The cover is away while the user answers a question that such a work has for him. */
export async function uncovered<Answer>(question: () => Promise<Answer>): Promise<Answer> {
  hideLoading()
  try {
    return await question()
  } finally {
    cover()
  }
}

function cover(): void {
  const newest = works.at(-1)
  if (newest) showLoading(newest.text)
  else hideLoading()
}

/** As `whileBusy`, for bundles and packages, which can have gigabytes: tells how far it is, and the user can stop it. */
export function whileTransferring<Result>(text: string, work: () => Promise<Result>): Promise<Result> {
  if (!isFollowing) apiService.onProgress(showProgress)
  isFollowing = true
  return whileBusy(text, work)
}
let isFollowing = false

/** At the end files are moved to their places, which must not be left half done. */
function showProgress({ scope, message = '', percent = 0 }: ProgressMessage): void {
  if (scope !== 'share_bundle' || works.length === 0) return
  const stop = percent < 100 ? () => void apiService.cpStopTransfer() : null
  showLoading(`${inUserLanguage(message)} ${percent}%`, stop)
}
