/** How long the assistant waits, in milliseconds. */
export const tuning = {
  pageEvalTimeoutMs: 12_000,
  cdpCommandTimeoutMs: 10_000,
  reachabilityTimeoutMs: 6000,
  /** So long one answer about the network is good for. */
  reachabilityCacheMs: 15_000,
  uploadPaceMs: [1800, 3600],
  /** Until the page shows an uploaded picture. */
  uploadConfirmTimeoutMs: 30_000,
  submitPaceMs: [1500, 3200],
  /** Until the site shows what came of the click. */
  submitConfirmTimeoutMs: 10_000,
} as const

/** A pause as a person makes it. */
export function randomPace([shortest, longest]: readonly [shortest: number, longest: number]): number {
  return shortest + Math.floor(Math.random() * (longest - shortest + 1))
}
