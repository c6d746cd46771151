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

/** The assistant for Douyin's filing page. Each step names the web view with the page by its number. */
export const filingRequests = {
  douyinReportState: positional<[webContentsId: number], ReportPageRead>(),
  /** Without a folder, the newest letter on the desktop. */
  douyinReportListImages: oneRecord<{ readonly folder?: string; readonly characterName?: string }, ReportImages>(),
  douyinReportPickImages: positional<[], ReportImages>(),
  douyinReportUploadImages: oneRecord<
    { readonly webContentsId?: number; readonly files?: readonly string[] },
    ImagesUploaded
  >(),
  douyinReportCheckCommitment: positional<[webContentsId: number], CommitmentChecked>(),
  /** Never clicks. */
  douyinReportHighlightSubmit: positional<[webContentsId: number], SubmitMarked>(),
  douyinReportClickSubmit: positional<[webContentsId: number], SubmitClicked>(),
  douyinReportLogout: positional<[webContentsId: number], Answer>(),
  douyinReportRecord: oneRecord<ReportReceipt, ReportRecorded>(),
  douyinReportHistory: positional<[], ReportHistory>(),
  /** How to file by hand, in a window of its own. */
  douyinOpenGuide: positional<[], Result>(),
}
