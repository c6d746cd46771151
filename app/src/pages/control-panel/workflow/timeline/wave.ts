import { clamp } from '../../../../../../shared/numbers.ts'
import type { WorkflowAudioClip } from '../workflow-records.ts'

type Sound = Pick<WorkflowAudioClip, 'id' | 'name' | 'waveform'>

/** Pixels of the highest bar. */
export const highestBar = 50

/** One bar for three pixels of the clip, as high as the music is loud there. */
export function barHeights({ id, name, waveform }: Sound, width: number): readonly number[] {
  const count = clamp(Math.round(width / 3), 96, 1600)
  const peakAt = (bar: number) => {
    if (waveform.length === 0) return Math.abs(Math.sin((bar + (id || name).length) * 0.73) * Math.cos(bar * 0.19))
    const point = waveform[Math.min(waveform.length - 1, Math.floor((bar / (count - 1)) * waveform.length))]
    return point ? point.amp || Math.max(Math.abs(point.pos), Math.abs(point.neg)) : 0
  }
  return Array.from({ length: count }, (_, bar) => 12 + Math.round(clamp(peakAt(bar), 0.08, 1) * 38))
}

/** All bars as one drawing, each one unit wide with a gap behind it. */
export function wavePath(heights: readonly number[]): string {
  return heights.map((height, bar) => `M${bar} ${(highestBar - height) / 2}h.67v${height}h-.67z`).join('')
}
