import path from 'node:path'
import { delay } from '../../../shared/async/time-limit.ts'
import type { ImagesUploaded, ReportImageFile, ReportPageState } from '../../../shared/filing.ts'
import { errorText } from '../../../shared/results.ts'
import { isApproved } from './approved-images.ts'
import { type FilingView, giveFile, resolveReportContents } from './filing-view.ts'
import { validateImageFile } from './letter-images.ts'
import { probeReportPage } from './page-state.ts'
import { watchOf } from './submission-watch.ts'
import { randomPace, tuning } from './tuning.ts'

const mostImages = 12

/** One picture after the other, each confirmed by the page. After the first that fails no other follows. */
export async function uploadImages(webContentsId: unknown, paths: readonly string[]): Promise<ImagesUploaded> {
  const filing = resolveReportContents(webContentsId)
  if (paths.length === 0) return refusal('没有需要上传的图片')
  if (paths.length > mostImages) return refusal(`一次最多上传 ${mostImages} 张图片`)
  const images = await approvedImages(paths)
  const page = await probeReportPage(filing)
  const obstacle = uploadObstacle(page)
  if (obstacle) return refusal(obstacle)
  await watchOf(filing).begin()

  const { loadedAt } = page
  const total = images.length
  for (const [index, image] of images.entries()) {
    if (index > 0) await delay(randomPace(tuning.uploadPaceMs))
    const error = await uploadOne(filing, image, { number: index + 1, loadedAt })
    if (error) return { success: false, error, uploaded: index, total }
  }
  return { success: true, uploaded: total, total, files: images.map(({ name }) => name) }
}

/** Why nothing may be uploaded now; empty when all is well. */
export function uploadObstacle(page: ReportPageState): string {
  if (page.loginModalVisible) return '还没登录抖音，请先扫码登录再上传'
  if (!page.pageReady) return '报备页面还没加载完成，请稍后重试'
  if (!page.uploadInputReady) return '页面上找不到上传控件（可能已改版），请手动上传'
  return page.uploadErrorText && `上传区当前显示「${page.uploadErrorText}」，请先手动清掉再试`
}

async function approvedImages(paths: readonly string[]): Promise<readonly ReportImageFile[]> {
  const images: ReportImageFile[] = []
  for (const file of paths) {
    if (!isApproved(file)) throw new Error(`拒绝上传未经启动器确认的本地文件：${path.basename(file)}`)
    images.push(await validateImageFile(file))
  }
  return images
}

interface Place {
  /** From 1 on. The page shows so many pictures once it has this one. */
  readonly number: number
  /** The page that has those before. */
  readonly loadedAt: number
}

async function uploadOne(filing: FilingView, image: ReportImageFile, place: Place): Promise<string> {
  const { number } = place
  try {
    if (!(await giveFile(filing, image.path))) return '上传控件已消失，已停止后续上传'
  } catch (error) {
    return `塞入图片失败：${errorText(error)}`
  }
  const page = await pageWith(filing, place)
  if (page.uploadedImages < number) return `第 ${number} 张图片没有出现在页面上，已停止`
  // a picture that was refused has a card, too
  if (!page.uploadErrorText) return ''
  return `第 ${number} 张图页面提示「${page.uploadErrorText}」（通常是登录态失效或图片不符合要求），已停止`
}

/** The page when it shows the picture, or when that is not to be expected any more. */
async function pageWith(filing: FilingView, { number, loadedAt }: Place): Promise<ReportPageState> {
  const deadline = Date.now() + tuning.uploadConfirmTimeoutMs
  for (;;) {
    const page = await probeReportPage(filing)
    const isGone = page.loginModalVisible || (page.ok && page.loadedAt !== loadedAt)
    if (page.uploadedImages >= number || isGone || Date.now() >= deadline) return page
    await delay(600)
  }
}

function refusal(error: string): ImagesUploaded {
  return { success: false, error }
}
