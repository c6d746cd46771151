import type { ProgressMessage } from '../../../bridge/events.ts'
import { formatSize } from '../../utils/format.ts'

/** How much has come and how fast, such as "119.2 / 186.3 MB · 8.1 MB/s". Empty where nothing is downloaded. */
export function downloadFigures({ downloaded = 0, total = 0, speed = 0 }: ProgressMessage): string {
  if (total <= 0) return ''
  const [part, partUnit] = formatSize(downloaded).split(' ')
  const [whole, unit] = formatSize(total).split(' ')
  const size = partUnit === unit ? `${part} / ${whole} ${unit}` : `${part} ${partUnit} / ${whole} ${unit}`
  return speed > 0 ? `${size} · ${formatSize(speed)}/s` : size
}
