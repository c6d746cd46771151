import type { ProgressMessage } from '../../../bridge/events.ts'
import { i18n } from '../../services/i18n.ts'

const KB = 1024
const MB = 1024 * KB
const sampleCount = 10

/** Describes a download: received size, speed and remaining time. */
export class DownloadMeter {
  #lastTime = Date.now()
  #lastDownloaded = 0
  #samples: readonly number[] = []

  /** Returns the text for a progress message. Empty when the message contains no sizes. */
  read({ downloaded, total }: ProgressMessage): string {
    if (downloaded === undefined || total === undefined) return ''
    this.#measure(downloaded)
    const speed = this.#samples.reduce((sum, sample) => sum + sample, 0) / (this.#samples.length || 1)
    const size = `${inMegabytes(downloaded)} / ${inMegabytes(total)}`
    return speed > 0 ? `${size} · ${speedText(speed)} · ${timeText((total - downloaded) / speed)}` : size
  }

  #measure(downloaded: number): void {
    const now = Date.now()
    const seconds = (now - this.#lastTime) / 1000
    if (seconds > 0 && this.#lastDownloaded > 0) {
      this.#samples = [...this.#samples, (downloaded - this.#lastDownloaded) / seconds].slice(-sampleCount)
    }
    this.#lastTime = now
    this.#lastDownloaded = downloaded
  }
}

function inMegabytes(bytes: number): string {
  return `${(bytes / MB).toFixed(1)} MB`
}

function speedText(speed: number): string {
  if (speed >= MB) return `${(speed / MB).toFixed(1)} MB/s`
  return speed >= KB ? `${(speed / KB).toFixed(0)} KB/s` : `${speed.toFixed(0)} B/s`
}

/** Formats seconds as text. Rounds before it splits off the minutes, or a minute could have 60 seconds. */
function timeText(time: number): string {
  const seconds = Math.ceil(time)
  if (seconds < 60) return i18n.t('shop.secondsLeft', { seconds })
  if (seconds < 3600) return i18n.t('shop.minutesLeft', { minutes: Math.floor(seconds / 60), seconds: seconds % 60 })
  return i18n.t('shop.hoursLeft', { hours: (seconds / 3600).toFixed(1) })
}
