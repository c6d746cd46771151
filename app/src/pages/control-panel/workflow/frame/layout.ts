import { clamp } from '../../../../../../shared/numbers.ts'
import { isRecord } from '../../../../../../shared/records.ts'
import type { WorkflowLayout } from '../host.ts'
import { boundedScale } from '../timeline/geometry.ts'
import { numberOr } from '../values.ts'

const usualSidebarWidth = 240
export const narrowestSidebar = 180
const usualSplit = 0.5

/** What was stored, or the usual arrangement. */
export function readLayout(stored: unknown): WorkflowLayout {
  const { sidebarCollapsed, sidebarWidth, splitRatio, timelineScale } = isRecord(stored) ? stored : {}
  return {
    sidebarCollapsed: Boolean(sidebarCollapsed),
    sidebarWidth: clamp(numberOr(sidebarWidth, 0) || usualSidebarWidth, narrowestSidebar, 480),
    splitRatio: boundedSplit(numberOr(splitRatio, 0) || usualSplit),
    timelineScale: boundedScale(timelineScale),
  }
}

/** The list never takes more than its share of a small window. */
export function boundedSidebar(width: number, shellWidth: number): number {
  const widest = Math.min(480, Math.max(260, shellWidth * 0.42))
  return clamp(Math.round(width), narrowestSidebar, Math.round(widest))
}

export function boundedSplit(ratio: number): number {
  return clamp(ratio, 0.2, 0.85)
}

export type LayoutMode = 'compact' | 'medium' | 'wide'

export function layoutModeOf(width: number): LayoutMode {
  if (width < 680) return 'compact'
  return width < 1180 ? 'medium' : 'wide'
}
