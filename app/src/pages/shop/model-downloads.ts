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
  | {
      readonly kind: 'failed'
      readonly reason: string
      /** True when the shop doesn't know of the purchase, as after a refund. */
      readonly isNotFound?: boolean
    }

interface RunningDownload {
  readonly productId: string | number
  readonly meter: DownloadMeter
  progress: DownloadProgress
  show(progress: DownloadProgress): void
}

/** Downloads bought models into the VTube Studio folder, one at a time. */
export class ModelDownloads {
  #running: RunningDownload | null = null
  readonly #queue = new ExclusiveGate()

  constructor() {
    apiService.onProgress(event => this.#handleProgress(event))
  }

  get isDownloading(): boolean {
    return this.#queue.pending > 0
  }

  /** Downloads a model after all earlier downloads have ended. */
  run(download: ModelDownload, show: (progress: DownloadProgress) => void): Promise<DownloadEnd> {
    if (this.isDownloading) show({ percent: 0, text: i18n.t('shop.waitingForOther') })
    return this.#queue.run(() => this.#run(download, show))
  }

  async #run(download: ModelDownload, show: (progress: DownloadProgress) => void): Promise<DownloadEnd> {
    const progress = { percent: 0, text: i18n.t('shop.preparing') }
    const running = { productId: download.productId, meter: new DownloadMeter(), progress, show }
    this.#running = running
    show(progress)
    const answer = await this.#fetch(download, running)
    this.#running = null
    console.log('[Shop] download:', answer.success)
    if (!answer.success) {
      const reason = withoutErrorCode(reasonOf(answer)) || i18n.t('shop.downloadFailed')
      return { kind: 'failed', reason, isNotFound: answer.code === 'NOT_PURCHASED' }
    }
    if (!isShopExternalDownloadResult(answer)) return { kind: 'delivered' }
    return { kind: 'cloud-disk', info: getShopExternalDownloadInfo(answer) }
  }

  /** Requests the download. Waits if a crashed launcher has left its own download of this model running. */
  async #fetch(download: ModelDownload, running: RunningDownload): Promise<ModelDelivery> {
    for (;;) {
      const answer = await apiService.shopDownloadModel(download)
      if (answer.success || answer.code !== 'DOWNLOAD_RUNNING') return answer
      running.show({ ...running.progress, text: reasonOf(answer) })
      await delay(3000)
    }
  }

  /** Shows the progress of the current download. Other downloads send progress messages too. */
  #handleProgress(event: ProgressMessage): void {
    const running = this.#running
    if (!running || !isProgressOf(event, 'shop_model', running.productId)) return
    const { percent, text } = running.progress
    running.progress = { percent: event.percent ?? percent, text: running.meter.read(event) || text }
    running.show(running.progress)
  }
}

/** Removes an error code such as `DOWNLOAD_BROKEN:` from the beginning of a message. */
function withoutErrorCode(reason: string): string {
  return reason.replace(/^[A-Z_]+:/, '').trim()
}
