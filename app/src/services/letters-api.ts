import type { AuthRecord, LetterApplied, LetterImages, StreamerCheck, UserInfoRead } from '../../../shared/letters.ts'
import { isRecord } from '../../../shared/records.ts'
import { errorText, failure } from '../../../shared/results.ts'
import type { LauncherBridge } from '../../bridge/table.ts'
import type { ApiService } from './api-service.ts'

type Given<Asked extends keyof LauncherBridge> = Parameters<LauncherBridge[Asked]>

/** Authorisation letters. Where nothing else is said, a call that fails itself rejects. */
const operations = {
  async applyDouyinAuth(this: ApiService, ...application: Given<'applyDouyinAuth'>): Promise<LetterApplied> {
    const answer: unknown = await this.launcher.applyDouyinAuth(...application)
    return isAnswer<LetterApplied>(answer) ? answer : { success: answer === true, message: '' }
  },

  checkAuthDownloadStatus(this: ApiService, ...letter: Given<'checkAuthDownloadStatus'>) {
    return this.launcher.checkAuthDownloadStatus(...letter)
  },

  /** The images, or the service's own code and message. Never rejects. */
  async downloadAuthImagesResult(this: ApiService, ...letter: Given<'downloadAuthImages'>): Promise<LetterImages> {
    try {
      const answer: unknown = await this.launcher.downloadAuthImages(...letter)
      if (Array.isArray(answer)) return { success: true, images: answer, code: 'OK', message: '' }
      if (isAnswer<LetterImages>(answer)) return answer
      return { success: false, images: [], code: 'UNKNOWN', message: '下载失败' }
    } catch (error) {
      return { success: false, images: [], code: 'IPC_ERROR', message: errorText(error) || '下载失败' }
    }
  },

  /** A check that cannot be made never stands in the user's way. */
  async verifyDouyinStreamerId(
    this: ApiService,
    ...[streamerId, context]: Given<'verifyDouyinStreamerId'>
  ): Promise<StreamerCheck> {
    const unchecked = { success: false, valid: false, blocking: false, code: 'PROVIDER_ERROR' }
    try {
      const answer: unknown = await this.launcher.verifyDouyinStreamerId(streamerId, { ...context })
      return isAnswer<StreamerCheck>(answer) ? answer : { ...unchecked, message: '' }
    } catch (error) {
      return { ...unchecked, message: errorText(error) }
    }
  },

  /** An empty list when they cannot be read. */
  async getAuthRecordsByOrder(this: ApiService, orderId: string): Promise<readonly AuthRecord[]> {
    return this.launcher.getAuthRecordsByOrder(orderId).catch(() => [])
  },

  saveAuthImages(this: ApiService, ...letter: Given<'saveAuthImages'>) {
    return this.launcher.saveAuthImages(...letter)
  },

  openFolder(this: ApiService, folder: string) {
    return this.launcher.openFolder(folder)
  },

  updateAuthInfo(this: ApiService, ...details: Given<'updateAuthInfo'>) {
    return this.launcher.updateAuthInfo(...details)
  },

  /** Never rejects. What nobody has told yet is empty. */
  async getUserInfo(this: ApiService, vtsFolder?: string): Promise<UserInfoRead> {
    const nothing = { user_info: {}, characters: {} }
    return { ...nothing, ...(await this.launcher.getUserInfo(vtsFolder).catch(failure)) }
  },
}

type Operations = typeof operations

declare module './api-service.ts' {
  interface ApiService extends Operations {}
}

export function installLettersApi(service: ApiService): void {
  Object.assign(service, operations)
}

/** The members are those that the main process gives for this request. */
function isAnswer<Reply>(value: unknown): value is Reply {
  return isRecord(value)
}
