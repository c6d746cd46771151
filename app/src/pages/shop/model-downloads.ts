import { ExclusiveGate } from '../../../../shared/async/exclusive-gate.ts'
import { delay } from '../../../../shared/async/time-limit.ts'
import type { ModelDelivery, ModelDownload } from '../../../../shared/shop.ts'
import type { ProgressMessage } from '../../../bridge/events.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { reasonOf } from '../../services/user-language.ts'
import { isProgressOf } from '../../utils/download-progress.ts'
import { type ExternalDownloadInfo, getShopExternalDownloadInfo, isShopExternalDownloadResult } from './cloud-disk.ts'
import { DownloadMeter } from './download-meter.ts'

export interface DownloadProgress {
  readonly percent: number
  readonly text: string
}

export type DownloadEnd =
  | { readonly kind: 'delivered' }
  | { readonly kind: 'cloud-disk'; readonly info: ExternalDownloadInfo }
  | { readonly kind: 'failed'; readonly reason: string }

interface Running {
  readonly productId: string | number
  readonly meter: DownloadMeter
  progress: DownloadProgress
  show(progress: DownloadProgress): void
}

/** Brings bought models into the VTube Studio folder, one at a time. */
export class ModelDownloads {
  #running: Running | null = null
  readonly #oneByOne = new ExclusiveGate()

  constructor() {
    apiService.onProgress(event => this.#follow(event))
  }

  get isDownloading(): boolean {
    return this.#oneByOne.pending > 0
  }

  /** Waits until an earlier one has ended: what was paid for just now arrives all the same. */
  run(download: ModelDownload, show: (progress: DownloadProgress) => void): Promise<DownloadEnd> {
    if (this.isDownloading) show({ percent: 0, text: i18n.t('shop.waitingForOther') })
    return this.#oneByOne.run(() => this.#run(download, show))
  }

  async #run(download: ModelDownload, show: (progress: DownloadProgress) => void): Promise<DownloadEnd> {
    const progress = { percent: 0, text: i18n.t('shop.preparing') }
    const running = { productId: download.productId, meter: new DownloadMeter(), progress, show }
    this.#running = running
    show(progress)
    const answer = await this.#fetch(download, running)
    this.#running = null
    console.log('[Shop] download:', answer.success)
    if (!answer.success)
      return { kind: 'failed', reason: withoutCode(reasonOf(answer)) || i18n.t('shop.downloadFailed') }
    if (!isShopExternalDownloadResult(answer)) return { kind: 'delivered' }
    return { kind: 'cloud-disk', info: getShopExternalDownloadInfo(answer) }
  }

  /** A launcher that has crashed may have left its own download of this model behind, which still goes on. */
  async #fetch(download: ModelDownload, running: Running): Promise<ModelDelivery> {
    for (;;) {
      const answer = await apiService.shopDownloadModel(download)
      if (answer.success || answer.code !== 'DOWNLOAD_RUNNING') return answer
      running.show({ ...running.progress, text: reasonOf(answer) })
      await delay(3000)
    }
  }

  /** Other parts of the program download too. */
  #follow(event: ProgressMessage): void {
    const running = this.#running
    if (!running || !isProgressOf(event, 'shop_model', running.productId)) return
    const { percent, text } = running.progress
    running.progress = { percent: event.percent ?? percent, text: running.meter.read(event) || text }
    running.show(running.progress)
  }
}

/** Some reasons begin with a code for programs. */
function withoutCode(reason: string): string {
  return reason.replace(/^[A-Z_]+:/, '').trim()
}
