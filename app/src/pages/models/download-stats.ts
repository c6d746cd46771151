import type { ProgressMessage } from '../../../bridge/events.ts'
import { formatSize } from '../../utils/format.ts'

/**
 * Returns the size and speed of a download, such as "119.2 / 186.3 MB · 8.1 MB/s". Empty when nothing is being
 * downloaded.
 */
export function downloadStats({ downloaded = 0, total = 0, speed = 0 }: ProgressMessage): string {
  if (total <= 0) return ''
  const [downloadedSize, downloadedUnit] = formatSize(downloaded).split(' ')
  const [totalSize, totalUnit] = formatSize(total).split(' ')
  const size =
    downloadedUnit === totalUnit
      ? `${downloadedSize} / ${totalSize} ${totalUnit}`
      : `${downloadedSize} ${downloadedUnit} / ${totalSize} ${totalUnit}`
  return speed > 0 ? `${size} · ${formatSize(speed)}/s` : size
}
