import type { LetterImage } from '../../../../../shared/letters.ts'
import { errorText } from '../../../../../shared/results.ts'
import { apiService } from '../../../services/api-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../utils/toast.ts'
import { douyinReportPanel } from '../../filing/report-panel.ts'
import { whileLoading } from '../while-loading.ts'
import { describeDownloadAuthFailure } from './failure-text.ts'
import { showDouyinFillChoice } from './fill-choice.ts'
import { runManualFillFlow } from './manual-filing.ts'

export interface DownloadOptions {
  /** Shows the folder to whoever files by hand. */
  readonly autoOpenFolder?: boolean
  /** Goes on by hand without asking. */
  readonly skipFillChoice?: boolean
}

/** A letter on the desktop, ready to be filed. */
export interface DownloadedLetter {
  readonly folder: string
  readonly images: readonly LetterImage[]
  readonly savedCount: number
  readonly characterName: string
  readonly orderId: string
}

/** `fillMode` is null when the user files later. */
export type DownloadResult = DownloadedLetter & { readonly fillMode: 'auto' | 'manual' | null }

/** Fetches an approved letter, saves it on the desktop and goes on to its filing. Never rejects. */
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
    return undefined
  }
  const saved = await whileLoading('正在保存图片到桌面...', apiService.saveAuthImages(images, characterName))
  if (saved.success) return { folder: saved.folder, images, savedCount: saved.savedCount, characterName, orderId }
  showWarning(`保存失败: ${reasonOf(saved) || '未知错误'}`)
  return undefined
}

async function handleDownloadedAuthImages(letter: DownloadedLetter, options: DownloadOptions) {
  const { folder, characterName, orderId, savedCount } = letter
  const choice = options.skipFillChoice === true ? 'manual' : await showDouyinFillChoice()
  if (choice === 'manual') await runManualFillFlow(letter, options.autoOpenFolder !== false)
  else showSuccess(`授权书已下载到电脑，共 ${savedCount} 张图片`)
  if (choice === 'auto') await douyinReportPanel.open({ folder, characterName, orderId })
  return choice
}
