import { clamp } from '../../../../../../shared/numbers.ts'
import type { WorkflowAudioClip } from '../workflow-records.ts'

type Sound = Pick<WorkflowAudioClip, 'id' | 'name' | 'waveform'>

/** Height of the highest bar in pixels. */
export const maxBarHeight = 50

/** Returns the height of one bar per three pixels of the clip. Clips without waveform data get a made-up one. */
export function barHeights({ id, name, waveform }: Sound, width: number): readonly number[] {
  const count = clamp(Math.round(width / 3), 96, 1600)
  const peakAt = (bar: number) => {
    if (waveform.length === 0) return Math.abs(Math.sin((bar + (id || name).length) * 0.73) * Math.cos(bar * 0.19))
    const point = waveform[Math.min(waveform.length - 1, Math.floor((bar / (count - 1)) * waveform.length))]
    return point ? point.amp || Math.max(Math.abs(point.pos), Math.abs(point.neg)) : 0
  }
  return Array.from({ length: count }, (_, bar) => 12 + Math.round(clamp(peakAt(bar), 0.08, 1) * 38))
}

/** Returns all bars as one SVG path. Each bar is one unit wide, with the gap behind it. */
export function wavePath(heights: readonly number[]): string {
  return heights.map((height, bar) => `M${bar} ${(maxBarHeight - height) / 2}h.67v${height}h-.67z`).join('')
}
