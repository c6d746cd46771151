import type { ShellWindow } from '../../platform/shell/types.ts'
import { reportCrash } from './diagnostics.ts'
import { log } from './shared.ts'
import { pageProblem } from './startup-error.ts'

const startTimeoutMs = 30_000
/** On a busy computer, a page can work for more than a minute on settings of many megabytes. */
const startTimeoutWithLongSettingsMs = 180_000

let lastProblem = ''
let startTimer: NodeJS.Timeout | undefined

/** Logs a problem that the browser reports, errors of the page included. */
export function logShellProblem(problem: string): void {
  lastProblem = problem
  log().warn('[Shell]', problem)
}

/**
 * Shows a box with a link to other versions if the page doesn't start in time: the page itself can't offer an update
 * then.
 */
export function watchPage(window: ShellWindow): void {
  reportProblemAfter(startTimeoutMs)
  window.on('closed', stopStartTimeout)
}

/** Restarts the timeout when the page reads its settings. Long settings are read in several portions. */
export function extendStartTimeout({ isLong }: { readonly isLong: boolean }): void {
  if (startTimer) reportProblemAfter(isLong ? startTimeoutWithLongSettingsMs : startTimeoutMs)
}

function reportProblemAfter(milliseconds: number): void {
  clearTimeout(startTimer)
  startTimer = setTimeout(() => {
    startTimer = undefined
    void reportCrash(new Error(`${pageProblem}: ${lastProblem}`), [pageProblem])
  }, milliseconds)
}

export function stopStartTimeout(): void {
  clearTimeout(startTimer)
  startTimer = undefined
}
