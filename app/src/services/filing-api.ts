/*
 * Adds the requests of the filing page to the API service. Each one passes its arguments unchanged
 * to the launcher's method of the same name, and `orFailure` turns a rejected call into a result.
 * `installFilingApi` puts the methods on the service, where they reach the launcher through
 * `this`.
 */
import { failure } from '../../../shared/results.ts'
import type { LauncherBridge } from '../../bridge/table.ts'
import type { ApiService } from './api-service.ts'

/**
 * Takes the arguments from the bridge's own table, so a changed signature there shows up here as a
 * type error.
 */
type Given<Asked extends keyof LauncherBridge> = Parameters<LauncherBridge[Asked]>

/** The assistant for Douyin's filing page. None of these rejects. */
const operations = {
  douyinReportState(this: ApiService, ...view: Given<'douyinReportState'>) {
    return orFailure(() => this.launcher.douyinReportState(...view))
  },

  douyinReportListImages(this: ApiService, ...letter: Given<'douyinReportListImages'>) {
    return orFailure(() => this.launcher.douyinReportListImages(...letter))
  },

  douyinReportPickImages(this: ApiService) {
    return orFailure(() => this.launcher.douyinReportPickImages())
  },

  douyinReportUploadImages(this: ApiService, ...upload: Given<'douyinReportUploadImages'>) {
    return orFailure(() => this.launcher.douyinReportUploadImages(...upload))
  },

  douyinReportCheckCommitment(this: ApiService, ...view: Given<'douyinReportCheckCommitment'>) {
    return orFailure(() => this.launcher.douyinReportCheckCommitment(...view))
  },

  douyinReportHighlightSubmit(this: ApiService, ...view: Given<'douyinReportHighlightSubmit'>) {
    return orFailure(() => this.launcher.douyinReportHighlightSubmit(...view))
  },

  douyinReportClickSubmit(this: ApiService, ...view: Given<'douyinReportClickSubmit'>) {
    return orFailure(() => this.launcher.douyinReportClickSubmit(...view))
  },

  douyinReportLogout(this: ApiService, ...view: Given<'douyinReportLogout'>) {
    return orFailure(() => this.launcher.douyinReportLogout(...view))
  },

  douyinReportRecord(this: ApiService, ...receipt: Given<'douyinReportRecord'>) {
    return orFailure(() => this.launcher.douyinReportRecord(...receipt))
  },

  // The empty list comes first, so the entries of an answer replace it. After a failure that
  // brings none, callers can still loop over `entries`.
  async douyinReportHistory(this: ApiService) {
    const history = await orFailure(() => this.launcher.douyinReportHistory())
    return { entries: [], ...history }
  },
}

type Operations = typeof operations

declare module './api-service.ts' {
  // Only tells the compiler about the methods. They exist at run time once `installFilingApi` has
  // run.
  interface ApiService extends Operations {}
}

export function installFilingApi(service: ApiService): void {
  Object.assign(service, operations)
}

/**
 * The result's type covers both the answer and what `failure` returns, so callers must check which
 * one they got.
 */
function orFailure<Answer>(call: () => Promise<Answer>) {
  return call().catch(failure)
}
