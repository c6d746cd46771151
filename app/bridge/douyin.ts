/*
 * Declares the requests of a filing assistant by the form of their arguments. Positional ones take
 * the text `viewId` or nothing; the others take one record.
 */
import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

/**
 * Shared by all requests here, so the type doesn't tell which members a particular request
 * answers.
 */
type Answer = Result & UnknownRecord

/** The assistant for Douyin's filing page, which is shown in a view of its own. */
export const filingRequests = {
  douyinReportState: positional<[viewId: string], Answer>(),
  douyinReportListImages: oneRecord<UnknownRecord, Answer>(),
  douyinReportPickImages: positional<[], Answer>(),
  douyinReportUploadImages: oneRecord<UnknownRecord, Answer>(),
  douyinReportCheckCommitment: positional<[viewId: string], Answer>(),
  douyinReportHighlightSubmit: positional<[viewId: string], Answer>(),
  douyinReportClickSubmit: positional<[viewId: string], Answer>(),
  douyinReportLogout: positional<[viewId: string], Answer>(),
  douyinReportRecord: oneRecord<UnknownRecord, Answer>(),
  douyinReportHistory: positional<[], Answer>(),
}
