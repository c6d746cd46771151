/*
 * Turns the byte counts of a progress message into translated text, and formats file sizes for the
 * details of a model.
 */
import type { ProgressMessage } from '../../../bridge/events.ts'
import { i18n } from '../../services/i18n.ts'

const megabyte = 1024 * 1024

/** Describes a download: received size, speed and remaining time. Empty while no data arrives. */
export function downloadStats({ downloaded = 0, total = 0, speed = 0 }: ProgressMessage): string {
  // Written as a negation so that NaN is caught too. It also keeps the division below from
  // dividing by zero.
  if (!(speed > 0)) return ''
  const rate = speed > megabyte ? `${inMegabytes(speed, 2)} MB/s` : `${(speed / 1024).toFixed(1)} KB/s`
  // An unknown total is 0 and would give negative time, hence the lower limit.
  const seconds = Math.max(0, Math.ceil((total - downloaded) / speed))
  return i18n.t('freeModels.figures', {
    downloaded: inMegabytes(downloaded, 2),
    total: inMegabytes(total, 2),
    speed: rate,
    seconds,
  })
}

export function formatFileSize(bytes: number | undefined): string {
  return bytes ? `${inMegabytes(bytes, 1)} MB` : i18n.t('freeModels.unknownSize')
}

function inMegabytes(bytes: number, digits: number): string {
  return (bytes / megabyte).toFixed(digits)
}
