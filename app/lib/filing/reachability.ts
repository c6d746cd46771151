/*
 * Tells whether the filing site answers at all, so that a broken-looking page can be told from a
 * blocked network. Failures become a result instead of a rejection, which lets callers share one
 * cached promise.
 */
import { fetchFromWeb } from '../../../platform/proxy.ts'
import type { Reachability } from '../../../shared/filing.ts'
import { errorText } from '../../../shared/results.ts'
import { REPORT_URL } from '../report-navigation.ts'
import { withTimeout } from './filing-view.ts'
import { tuning } from './tuning.ts'

/** Checks whether the filing site can be reached. If a firewall blocks it, the page only looks broken. */
export async function checkReportReachability(): Promise<Reachability> {
  const end = new AbortController()
  try {
    const asking = fetchFromWeb(new URL(REPORT_URL), { method: 'HEAD', redirect: 'manual', signal: end.signal })
    const { status } = await withTimeout(asking, tuning.reachabilityTimeoutMs, '网络检查')
    // Any HTTP status counts as reachable, even 503 or a redirect.
    return { reachable: true, status }
  } catch (error) {
    return { reachable: false, error: errorText(error) }
  } finally {
    // After a timeout the request would otherwise still be running.
    end.abort()
  }
}

export function checkReportReachabilityCached(): Promise<Reachability> {
  if (Date.now() - last.askedAt >= tuning.reachabilityCacheMs) {
    // Stores the promise at once, so calls during a running check join it.
    last = { askedAt: Date.now(), answer: checkReportReachability() }
  }
  return last.answer
}

let last = { askedAt: 0, answer: Promise.resolve<Reachability>({ reachable: true, status: 0 }) }
