/** Pauses and timeouts of the filing assistant, in milliseconds. */
export const tuning = {
  pageEvalTimeoutMs: 12_000,
  cdpCommandTimeoutMs: 10_000,
  reachabilityTimeoutMs: 6000,
  /** Time for which the result of a network check is reused. */
  reachabilityCacheMs: 15_000,
  uploadPaceMs: [1800, 3600],
  /** Timeout until the page shows an uploaded image. */
  uploadConfirmTimeoutMs: 30_000,
  submitPaceMs: [1500, 3200],
  /** Timeout until the site shows the result of a submission. */
  submitConfirmTimeoutMs: 10_000,
} as const

/** Returns a random pause within a range, so that the assistant clicks like a person. */
export function randomPace([min, max]: readonly [min: number, max: number]): number {
  return min + Math.floor(Math.random() * (max - min + 1))
}
