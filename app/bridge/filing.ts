import type {
  CommitmentChecked,
  ImagesUploaded,
  ReportHistory,
  ReportImages,
  ReportPageRead,
  ReportReceipt,
  ReportRecorded,
  SubmitClicked,
  SubmitMarked,
} from '../../shared/filing.ts'
import type { Answer, Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

/** Requests of the assistant for Douyin's filing page. `webContentsId` is the web view that shows the page. */
export const filingRequests = {
  douyinReportState: positional<[webContentsId: number], ReportPageRead>(),
  /** Takes the newest letter on the desktop if no folder is given. */
  douyinReportListImages: oneRecord<{ readonly folder?: string; readonly characterName?: string }, ReportImages>(),
  douyinReportPickImages: positional<[], ReportImages>(),
  douyinReportUploadImages: oneRecord<
    { readonly webContentsId?: number; readonly files?: readonly string[] },
    ImagesUploaded
  >(),
  douyinReportCheckCommitment: positional<[webContentsId: number], CommitmentChecked>(),
  /** Marks the submit button and never clicks it. */
  douyinReportHighlightSubmit: positional<[webContentsId: number], SubmitMarked>(),
  douyinReportClickSubmit: positional<[webContentsId: number], SubmitClicked>(),
  douyinReportLogout: positional<[webContentsId: number], Answer>(),
  douyinReportRecord: oneRecord<ReportReceipt, ReportRecorded>(),
  douyinReportHistory: positional<[], ReportHistory>(),
  /** Opens the instructions for filing by hand in a window of their own. */
  douyinOpenGuide: positional<[], Result>(),
}
