import { clamp } from '../../../../../shared/numbers.ts'
import type { ModelPosition } from '../../../../bridge/control-panel.ts'
import { numberOr } from '../workflow/values.ts'

/** The model's position, rotation and size in VTube Studio's units. */
export type ModelPlacement = ModelPosition

export const defaultPlacement: ModelPlacement = { positionX: 0, positionY: 0, rotation: 0, size: 0 }

/** Missing and invalid numbers become 0. */
export function placementOf(values: object): ModelPlacement {
  const { positionX, positionY, rotation, size }: { readonly [Member in keyof ModelPlacement]?: unknown } = values
  return {
    positionX: numberOr(positionX, 0),
    positionY: numberOr(positionY, 0),
    rotation: numberOr(rotation, 0),
    size: numberOr(size, 0),
  }
}

/** Returns the shorter way from one angle to another, in degrees. Keeps the direction for exactly half a turn. */
export function shortestTurn(from: number, to: number): number {
  const turn = wholeTurn(to) - wholeTurn(from)
  if (turn > 180) return turn - 360
  return turn < -180 ? turn + 360 : turn
}

function wholeTurn(angle: number): number {
  return ((angle % 360) + 360) % 360
}

/** Returns the difference of two placements in each of their numbers. */
export function distance(one: ModelPlacement, other: ModelPlacement): ModelPlacement {
  return {
    positionX: Math.abs(other.positionX - one.positionX),
    positionY: Math.abs(other.positionY - one.positionY),
    rotation: Math.abs(shortestTurn(one.rotation, other.rotation)),
    size: Math.abs(other.size - one.size),
  }
}

export function isWithin(length: ModelPlacement, limits: ModelPlacement): boolean {
  return (
    length.positionX <= limits.positionX &&
    length.positionY <= limits.positionY &&
    length.rotation <= limits.rotation &&
    length.size <= limits.size
  )
}

/** Returns the placement at `share` of the way, from 0 to 1. */
export function between(from: ModelPlacement, to: ModelPlacement, share: number): ModelPlacement {
  const mix = (start: number, end: number) => start + (end - start) * share
  return {
    positionX: mix(from.positionX, to.positionX),
    positionY: mix(from.positionY, to.positionY),
    rotation: wholeTurn(from.rotation + shortestTurn(from.rotation, to.rotation) * share),
    size: mix(from.size, to.size),
  }
}

/** Viewers can't see a smaller difference, so the model needn't be moved. */
export const unseenDistance: ModelPlacement = { positionX: 0.003, positionY: 0.003, rotation: 0.01, size: 0.003 }

/** A model that moves less than this between two checks counts as standing still. */
export const restingDistance: ModelPlacement = { positionX: 0.16, positionY: 0.16, rotation: 0.24, size: 0.16 }

/**
 * Returns the smallest change that is worth a frame. It is a little less than the average change per frame, so that a
 * slow move doesn't send the same position again and again.
 */
export function frameThreshold(way: ModelPlacement, durationMs: number, frameMs: number): ModelPlacement {
  const frames = Math.max(1, Math.round(Math.max(1, durationMs) / Math.max(1, frameMs)))
  const share = (length: number, least: number) => Math.max(least, (length / frames) * 0.45)
  return {
    positionX: share(way.positionX, 0.0005),
    positionY: share(way.positionY, 0.0005),
    rotation: share(way.rotation, 0.001),
    size: share(way.size, 0.0005),
  }
}

export interface FrameRhythm {
  /** Milliseconds from one frame to the next. */
  readonly everyMs: number
  /** Time in which VTube Studio moves the model to the frame's position. Longer than a frame, to avoid stops. */
  readonly seconds: number
}

export function frameRhythm(requestIntervalMs: number): FrameRhythm {
  const everyMs = clamp(requestIntervalMs, 16, 33)
  return { everyMs, seconds: clamp((everyMs / 1000) * 1.6, 0.035, 0.08) }
}
