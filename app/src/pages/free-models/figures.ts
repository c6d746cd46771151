/*
 * Formats download progress and file sizes as fixed Chinese text, without the translation service.
 */
import type { ProgressMessage } from '../../../bridge/events.ts'

const megabyte = 1024 * 1024

/** Empty while nothing moves. */
export function downloadFigures({ downloaded = 0, total = 0, speed = 0 }: ProgressMessage): string {
  if (!(speed > 0)) return ''
  // Exactly 1048576 bytes per second isn't above the limit and reads 1024.0 KB/s.
  const rate = speed > megabyte ? `${inMegabytes(speed, 2)} MB/s` : `${(speed / 1024).toFixed(1)} KB/s`
  const seconds = Math.max(0, Math.ceil((total - downloaded) / speed))
  return `${inMegabytes(downloaded, 2)} / ${inMegabytes(total, 2)} MB | ${rate} | 剩余 ${seconds}秒`
}

export function formatFileSize(bytes: number | undefined): string {
  // A size of 0 is treated like a missing one.
  return bytes ? `${inMegabytes(bytes, 1)} MB` : '未知'
}

function inMegabytes(bytes: number, digits: number): string {
  return (bytes / megabyte).toFixed(digits)
}
