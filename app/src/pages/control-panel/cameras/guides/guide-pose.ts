import { clamp } from '../../../../../../shared/numbers.ts'
import { isRecord } from '../../../../../../shared/records.ts'
import type { CameraGuideEntry } from './official-guides.ts'

/** Centre and width of the reference figure, in percent of the frame. */
export interface GuidePose {
  readonly x: number
  readonly y: number
  readonly scale: number
}

type Guide = Pick<CameraGuideEntry, 'layout'> | null

const poses: Readonly<Record<string, GuidePose>> = {
  'close-face': { x: 50, y: 190, scale: 145 },
  'half-body': { x: 50, y: 112, scale: 80 },
  'full-body': { x: 50, y: 56, scale: 34 },
  'left-face': { x: 35, y: 190, scale: 145 },
  'right-face': { x: 65, y: 190, scale: 145 },
  'desk-talk': { x: 50, y: 116, scale: 72 },
}

export const ownPose: GuidePose = { x: 50, y: 82, scale: 52 }

export function defaultPose(guide: Guide): GuidePose {
  const layout = guide?.layout ?? ''
  return (Object.hasOwn(poses, layout) && poses[layout]) || ownPose
}

/** Missing and invalid numbers come from `fallback`. */
export function normalizedPose(pose: unknown, fallback: GuidePose = ownPose): GuidePose {
  const given = isRecord(pose) ? pose : {}
  const value = (member: keyof GuidePose) => {
    const number = given[member]
    return typeof number === 'number' && Number.isFinite(number) ? number : fallback[member]
  }
  return {
    x: clamp(value('x'), -500, 600),
    y: clamp(value('y'), -900, 1000),
    scale: clamp(value('scale'), 10, 900),
  }
}

/** Returns true if a creator has moved the figure of an official framing. */
export function isCustomised(pose: unknown, guide: Guide): boolean {
  if (!guide || !isRecord(pose)) return false
  const defaults = defaultPose(guide)
  const given = normalizedPose(pose, defaults)
  return (['x', 'y', 'scale'] as const).some(member => Math.abs(given[member] - defaults[member]) > 0.5)
}

/** The CSS variables that position the figure. */
export function styleOfPose({ x, y, scale }: GuidePose): string {
  const height = Math.min(2600, scale * 2.92)
  return `--guide-x: ${x}%; --guide-y: ${y}%; --guide-scale: ${scale}%; --guide-height: ${height}%`
}
