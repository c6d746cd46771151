import type { ModelDownload } from '../../../../shared/shop.ts'
import type { ProgressMessage } from '../../../bridge/events.ts'
import { apiService } from '../../services/api-service.ts'
import { reasonOf } from '../../services/user-language.ts'
import { type ExternalDownloadInfo, getShopExternalDownloadInfo, isShopExternalDownloadResult } from './cloud-disk.ts'
import { DownloadMeter } from './download-meter.ts'
import '../../services/web-services-api.ts'

export interface DownloadProgress {
  readonly percent: number
  readonly text: string
}

export type DownloadEnd =
  | { readonly kind: 'delivered' }
  | { readonly kind: 'cloud-disk'; readonly info: ExternalDownloadInfo }
  | { readonly kind: 'failed'; readonly reason: string }

interface Running {
  readonly productId: string
  readonly meter: DownloadMeter
  progress: DownloadProgress
  show(progress: DownloadProgress): void
}

/** Brings bought models into the VTube Studio folder, one at a time. */
export class ModelDownloads {
  #running: Running | null = null

  constructor() {
    apiService.onProgress(event => this.#follow(event))
  }

  get isDownloading(): boolean {
    return this.#running !== null
  }

  async run(download: ModelDownload, show: (progress: DownloadProgress) => void): Promise<DownloadEnd> {
    if (this.#running) return { kind: 'failed', reason: anotherDownload }
    const progress = { percent: 0, text: '准备下载...' }
    this.#running = { productId: String(download.productId), meter: new DownloadMeter(), progress, show }
    show(progress)
    const answer = await apiService.shopDownloadModel(download)
    this.#running = null
    console.log('[Shop] download:', answer.success)
    if (!answer.success) return { kind: 'failed', reason: withoutCode(reasonOf(answer)) || '下载失败' }
    if (!isShopExternalDownloadResult(answer)) return { kind: 'delivered' }
    return { kind: 'cloud-disk', info: getShopExternalDownloadInfo(answer) }
  }

  /** Other parts of the program download too. */
  #follow(event: ProgressMessage): void {
    const running = this.#running
    if (!running || event.scope !== 'shop_model' || event.packageId !== running.productId) return
    const { percent, text } = running.progress
    running.progress = { percent: event.percent ?? percent, text: running.meter.read(event) || text }
    running.show(running.progress)
  }
}

export const anotherDownload = '已有模型正在下载，请等待完成后再试'

/** Some reasons begin with a code for programs. */
function withoutCode(reason: string): string {
  return reason.replace(/^[A-Z_]+:/, '').trim()
}
