import type {
  AuthRecord,
  LetterApplied,
  LetterImage,
  LetterImages,
  StreamerCheck,
  UserInfoRead,
} from '../../../shared/letters.ts'
import { isRecord } from '../../../shared/records.ts'
import { errorText, failure } from '../../../shared/results.ts'
import type { ArgumentsFor } from '../../bridge/table.ts'
import type { ApiService } from './api-service.ts'

/** Requests for authorisation letters and for filing them. */
const operations = {
  /** Applies for an authorisation letter. Rejects when the call itself fails. */
  async applyDouyinAuth(this: ApiService, ...application: ArgumentsFor<'applyDouyinAuth'>): Promise<LetterApplied> {
    const answer: unknown = await this._request('applyDouyinAuth', ...application)
    return isAnswer<LetterApplied>(answer) ? answer : { success: answer === true, message: '' }
  },

  /** Returns the images of an authorisation letter, or null when there are none. Rejects when the call itself fails. */
  async downloadAuthImages(
    this: ApiService,
    ...letter: ArgumentsFor<'downloadAuthImages'>
  ): Promise<readonly LetterImage[] | null> {
    const answer: unknown = await this._request('downloadAuthImages', ...letter)
    if (Array.isArray(answer)) return answer
    return isAnswer<LetterImages>(answer) && answer.images?.length ? answer.images : null
  },

  /** Returns the images, or the web service's own code and message. Never rejects. */
  async downloadAuthImagesResult(
    this: ApiService,
    ...letter: ArgumentsFor<'downloadAuthImages'>
  ): Promise<LetterImages> {
    try {
      const answer: unknown = await this._request('downloadAuthImages', ...letter)
      if (Array.isArray(answer)) return { success: true, images: answer, code: 'OK', message: '' }
      if (isAnswer<LetterImages>(answer)) return answer
      return { success: false, images: [], code: 'UNKNOWN', message: '下载失败' }
    } catch (error) {
      return { success: false, images: [], code: 'IPC_ERROR', message: errorText(error) || '下载失败' }
    }
  },

  /** Checks a streamer ID. When the check itself fails, the user may go on. */
  async verifyDouyinStreamerId(
    this: ApiService,
    ...[streamerId, context]: ArgumentsFor<'verifyDouyinStreamerId'>
  ): Promise<StreamerCheck> {
    const unchecked = { success: false, valid: false, blocking: false, code: 'PROVIDER_ERROR' }
    try {
      const answer: unknown = await this._request('verifyDouyinStreamerId', streamerId, { ...context })
      return isAnswer<StreamerCheck>(answer) ? answer : { ...unchecked, message: '' }
    } catch (error) {
      return { ...unchecked, message: errorText(error) }
    }
  },

  /** Returns the records of an order's letters. An empty list when they can't be read. */
  async getAuthRecordsByOrder(this: ApiService, orderId: string): Promise<readonly AuthRecord[]> {
    return this._request('getAuthRecordsByOrder', orderId).catch(() => [])
  },

  /** Returns the details of the streamer. Never rejects. Details that the user has not entered yet are empty. */
  async getUserInfo(this: ApiService, vtsFolder?: string): Promise<UserInfoRead> {
    const nothing = { user_info: {}, characters: {} }
    return { ...nothing, ...(await this._request('getUserInfo', vtsFolder).catch(failure)) }
  },

  async douyinReportHistory(this: ApiService) {
    return { entries: [], ...(await this._request('douyinReportHistory').catch(failure)) }
  },
}

export type LetterOperations = typeof operations

declare module './api-service.ts' {
  interface ApiService extends LetterOperations {}
}

export function installLettersApi(service: ApiService): void {
  Object.assign(service, operations)
}

/** Trusts that a record from the main process has the members of this request's answer. */
function isAnswer<Reply>(value: unknown): value is Reply {
  return isRecord(value)
}
