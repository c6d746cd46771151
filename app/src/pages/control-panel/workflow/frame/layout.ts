import { clamp } from '../../../../../../shared/numbers.ts'
import { isRecord } from '../../../../../../shared/records.ts'
import type { WorkflowLayout } from '../host.ts'
import { boundedScale } from '../timeline/geometry.ts'
import { numberOr } from '../values.ts'

const defaultSidebarWidth = 240
export const minSidebarWidth = 180
const defaultSplit = 0.5

/** Returns the stored layout, with defaults for values that are missing or invalid. */
export function readLayout(stored: unknown): WorkflowLayout {
  const { sidebarCollapsed, sidebarWidth, splitRatio, timelineScale } = isRecord(stored) ? stored : {}
  return {
    sidebarCollapsed: Boolean(sidebarCollapsed),
    sidebarWidth: clamp(numberOr(sidebarWidth, 0) || defaultSidebarWidth, minSidebarWidth, 480),
    splitRatio: boundedSplit(numberOr(splitRatio, 0) || defaultSplit),
    timelineScale: boundedScale(timelineScale),
  }
}

/** Limits the workflow list to 42 % of the tab's width, but not to less than 260 px or more than 480 px. */
export function boundedSidebar(width: number, shellWidth: number): number {
  const maxWidth = Math.min(480, Math.max(260, shellWidth * 0.42))
  return clamp(Math.round(width), minSidebarWidth, Math.round(maxWidth))
}

export function boundedSplit(ratio: number): number {
  return clamp(ratio, 0.2, 0.85)
}

export type LayoutMode = 'compact' | 'medium' | 'wide'

export function layoutModeOf(width: number): LayoutMode {
  if (width < 680) return 'compact'
  return width < 1180 ? 'medium' : 'wide'
}
