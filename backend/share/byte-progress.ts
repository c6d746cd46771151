import type { Progress, Step } from '../command.ts'

/** Returns a function that counts bytes and reports the progress to the page, at most five times a second. */
export function byteProgress(
  step: Step,
  total: number,
  progress: (progress: Progress) => void,
): (bytes: number) => void {
  let downloaded = 0
  let reportedAt = 0
  return bytes => {
    downloaded += bytes
    if (Date.now() - reportedAt < 200) return
    reportedAt = Date.now()
    const percent = Math.min(99, Math.floor((100 * downloaded) / total))
    progress({ scope: 'share_bundle', ...step, percent, downloaded, total })
  }
}
