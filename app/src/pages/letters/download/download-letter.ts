import type { LetterImage } from '../../../../../shared/letters.ts'
import { errorText } from '../../../../../shared/results.ts'
import { pageObjects } from '../../../js/page-objects.ts'
import { apiService } from '../../../services/api-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { douyinReportPanel } from '../../filing/report-panel.ts'
import { isDouyinPlatform, requiresAuthDocument } from '../platforms.ts'
import { whileLoading } from '../while-loading.ts'
import { describeDownloadAuthFailure, isRefusedLetter } from './failure-text.ts'
import { type FillChoice, showDouyinFillChoice } from './fill-choice.ts'
import { runManualFillFlow } from './manual-filing.ts'

export interface DownloadOptions {
  /** Platform that the letter is for, if known. Letters without a platform are for Douyin. */
  readonly platform?: string | undefined
  /** Opens the folder with the images when the letter is filed by hand. Default: true. */
  readonly autoOpenFolder?: boolean
  /** Files the letter by hand without asking the user. */
  readonly skipFillChoice?: boolean
  /** True when the user has asked to enter the order number. Cancelling shows no warning then. */
  readonly isEnteredByHand?: boolean
}

/** A letter whose images were saved on the desktop. */
export interface DownloadedLetter {
  readonly folder: string
  readonly images: readonly LetterImage[]
  readonly savedCount: number
  readonly characterName: string
  readonly orderId: string
}

/** `fillMode` is null when the user wants to file the letter later. */
export type DownloadResult = DownloadedLetter & { readonly fillMode: 'auto' | 'manual' | null }

/** Saves the images of an approved letter on the desktop, and helps the user file it. Never rejects. */
export async function downloadSingleAuth(
  orderId: string,
  characterName: string,
  options: DownloadOptions = {},
): Promise<DownloadResult | undefined> {
  try {
    const letter = await download(orderId, characterName)
    return letter && { ...letter, fillMode: await handleDownloadedAuthImages(letter, options) }
  } catch (error) {
    console.error('[Douyin] 下载授权书失败:', error)
    showWarning(`下载失败: ${errorText(error)}`)
    return undefined
  }
}

async function download(orderId: string, characterName: string): Promise<DownloadedLetter | undefined> {
  const fetching = apiService.downloadAuthImagesResult(orderId, characterName)
  const answer = await whileLoading('正在从服务器获取授权书图片...', fetching)
  const images = Array.isArray(answer.images) ? answer.images : []
  if (images.length === 0) {
    showWarning(describeDownloadAuthFailure(answer))
    // The list still shows the letter as approved
    if (isRefusedLetter(answer)) void pageObjects.douyinPage.loadRecords()
    return undefined
  }
  const saved = await whileLoading('正在保存图片到桌面...', apiService.saveAuthImages(images, characterName))
  if (saved.success) return { folder: saved.folder, images, savedCount: saved.savedCount, characterName, orderId }
  showWarning(`保存失败: ${reasonOf(saved) || '未知错误'}`)
  return undefined
}

async function handleDownloadedAuthImages(letter: DownloadedLetter, options: DownloadOptions) {
  const { folder, characterName, orderId, savedCount } = letter
  const choice = options.skipFillChoice === true ? 'manual' : await chooseFiling(options.platform)
  if (choice === 'manual') await runManualFillFlow(letter, options.autoOpenFolder !== false)
  else showSuccess(`授权书已下载到电脑，共 ${savedCount} 张图片`)
  if (choice === 'auto') await douyinReportPanel.open({ folder, characterName, orderId })
  return choice
}

/** Returns how the letter is filed on its platform. Null when the user does it later, or the platform needs no letter. */
async function chooseFiling(platform = ''): Promise<FillChoice | null> {
  if (!requiresAuthDocument(platform)) return null
  // The assistant files letters only on Douyin's page
  return platform === '' || isDouyinPlatform(platform) ? showDouyinFillChoice() : 'manual'
}
