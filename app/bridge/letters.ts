import type {
  AuthRecord,
  LetterApplied,
  LetterImage,
  LetterImages,
  LetterState,
  LettersRead,
  LettersSaved,
  StreamerCheck,
  StreamerContext,
  UserInfoRead,
} from '../../shared/letters.ts'
import type { Answer } from '../../shared/results.ts'
import { positional } from './request.ts'

/** Authorisation letters for live streaming on Douyin and TT. */
export const letterRequests = {
  /** Applies for a letter, or changes an earlier application. */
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
    LetterApplied
  >(),
  verifyDouyinStreamerId: positional<[streamerId: string, context?: StreamerContext], StreamerCheck>(),
  checkAuthDownloadStatus: positional<[orderId: string, characterName: string], LetterState>(),
  downloadAuthImages: positional<[orderId: string, characterName: string], LetterImages>(),
  getAuthRecords: positional<[orderId: string], LettersRead>(),
  /** Like `getAuthRecords`, but a failure counts as an empty list. */
  getAuthRecordsByOrder: positional<[orderId: string], readonly AuthRecord[]>(),
  /** Saves the images in a new folder on the desktop. */
  saveAuthImages: positional<[images: readonly LetterImage[], characterName: string], LettersSaved>(),
  openFolder: positional<[folderPath: string], Answer>(),
  getUserInfo: positional<[vtsPath?: string], UserInfoRead>(),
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
    LetterApplied
  >(),
}
