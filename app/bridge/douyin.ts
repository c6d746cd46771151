import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

type Answer = Result & UnknownRecord

/** Authorisation letters for live streaming on Douyin. */
export const letterRequests = {
  applyDouyinAuth: positional<
    [
      orderId: string,
      characterName: string,
      platform: string,
      wherebuy: string,
      streamerName: string,
      streamerId: string,
      mail: string,
      partyName: string,
    ],
    Answer
  >(),
  verifyDouyinStreamerId: positional<[streamerId: string, context?: UnknownRecord], Answer>(),
  checkAuthDownloadStatus: positional<[orderId: string, characterName: string], Answer>(),
  downloadAuthImages: positional<[orderId: string, characterName: string], Answer>(),
  getAuthRecordsByOrder: positional<[orderId: string], readonly UnknownRecord[]>(),
  saveAuthImages: positional<[images: readonly UnknownRecord[], characterName: string], Answer>(),
  openFolder: positional<[folderPath: string], Answer>(),
  getUserInfo: positional<[vtsPath?: string], Answer>(),
  updateAuthInfo: positional<
    [
      orderId: string,
      characterName: string,
      platform: string,
      streamerName: string,
      streamerId: string,
      mail: string,
      partyName: string,
    ],
    Answer
  >(),
}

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
