import { delay } from '../../../../../shared/async/time-limit.ts'
import { apiService } from '../../../services/api-service.ts'
import { showSuccess } from '../../../utils/toast.ts'
import { hasFilingGuide, openGuideWindow } from '../guides.ts'
import type { DownloadedLetter } from './download-letter.ts'

/** Helps the user file a letter by hand: opens the folder with the images, and the guide three seconds later. */
export async function runManualFillFlow({ folder, savedCount }: DownloadedLetter, opensFolder: boolean): Promise<void> {
  const isOpen = opensFolder && (await apiService.openFolder(folder)).success
  const whereToLook = isOpen ? '文件夹已打开，请查看授权书图片' : `图片在文件夹: ${folder}`
  const whatComes = hasFilingGuide ? ['填报教程将在 3 秒后打开'] : []
  showSuccess(['授权书已下载到桌面！', `共 ${savedCount} 张图片`, whereToLook, ...whatComes].join('\n\n'))
  if (hasFilingGuide) void delay(3000).then(openGuideWindow)
}
