import { apiService } from '../../services/api-service.ts'
import { openExternalUrl } from '../../utils/open-external-url.ts'
import { showToast } from '../../utils/toast.ts'
import { DOUYIN_TUTORIAL_URL, hasFilingGuide } from '../letters/guides.ts'
import { REPORT_URL } from './report-address.ts'

/** Opens the folder with the images, and the guide to filing by hand. `folder` is empty without images. */
export async function fileByHand(folder: string): Promise<void> {
  const isOpen = await openPictures(folder)
  const isGuideOpen = hasFilingGuide && (await openExternalUrl(DOUYIN_TUTORIAL_URL))
  showToast(manualAdvice(folder, isOpen, isGuideOpen))
}

/** Opens the filing page in the user's browser, for when it fails in the launcher. False when no browser opened. */
export async function fileInOwnBrowser(folder: string): Promise<boolean> {
  if (!(await openExternalUrl(REPORT_URL))) return false
  showToast(browserAdvice(folder, await openPictures(folder)))
  return true
}

function browserAdvice(folder: string, isFolderOpen: boolean): string {
  if (isFolderOpen) return '已在您的浏览器里打开报备页，并打开图片文件夹：登录后上传图片、勾选承诺，再点「提交」'
  if (folder) return `已在您的浏览器里打开报备页，图片在文件夹: ${folder}`
  return '已在您的浏览器里打开报备页；图片还没下载的话请先点「下载授权书」'
}

async function openPictures(folder: string): Promise<boolean> {
  return folder !== '' && (await apiService.openFolder(folder)).success
}

function manualAdvice(folder: string, isFolderOpen: boolean, isGuideOpen: boolean): string {
  if (isFolderOpen && isGuideOpen) return '已打开图片文件夹和填报教程，按教程手动填报即可'
  if (isFolderOpen) return '已打开图片文件夹，请自行前往抖音页面填写'
  const guide = isGuideOpen ? '已打开填报教程' : ''
  const pictures = folder ? `图片在文件夹: ${folder}` : '图片还没下载的话请先点「下载授权书」'
  return [guide, pictures].filter(Boolean).join(folder ? '，' : '；')
}
