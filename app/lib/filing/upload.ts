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

const maxImages = 12

/** Uploads the images one after the other, and waits until the page shows each. Stops at the first that fails. */
export async function uploadImages(webContentsId: unknown, paths: readonly string[]): Promise<ImagesUploaded> {
  const filing = resolveReportContents(webContentsId)
  if (paths.length === 0) return refusal('没有需要上传的图片')
  if (paths.length > maxImages) return refusal(`一次最多上传 ${maxImages} 张图片`)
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
  await watchOf(filing).rememberForm()
  return { success: true, uploaded: total, total, files: images.map(({ name }) => name) }
}

/** Returns why images can't be uploaded now, or an empty text. */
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

interface UploadPosition {
  /** Number of the image, starting at 1. The page shows this many images after the upload. */
  readonly number: number
  /** `loadedAt` of the page that contains the earlier images. */
  readonly loadedAt: number
}

async function uploadOne(filing: FilingView, image: ReportImageFile, position: UploadPosition): Promise<string> {
  const { number } = position
  try {
    if (!(await giveFile(filing, image.path))) return '上传控件已消失，已停止后续上传'
  } catch (error) {
    return `塞入图片失败：${errorText(error)}`
  }
  const page = await pageAfterUpload(filing, position)
  if (page.uploadedImages < number) return `第 ${number} 张图片没有出现在页面上，已停止`
  // The page counts images that it has refused, too
  if (!page.uploadErrorText) return ''
  return `第 ${number} 张图页面提示「${page.uploadErrorText}」（通常是登录态失效或图片不符合要求），已停止`
}

/** Reads the page until it shows the image, was reloaded, asks the user to sign in, or time is up. */
async function pageAfterUpload(filing: FilingView, { number, loadedAt }: UploadPosition): Promise<ReportPageState> {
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
