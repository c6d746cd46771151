import type { ShellWindow } from '../../platform/shell/types.ts'
import { reportCrash } from './diagnostics.ts'
import { log } from './shared.ts'
import { pageProblem } from './startup-error.ts'

const startTimeoutMs = 30_000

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
  startTimer = setTimeout(() => {
    startTimer = undefined
    void reportCrash(new Error(`${pageProblem}: ${lastProblem}`), [pageProblem])
  }, startTimeoutMs)
  window.on('closed', stopStartTimeout)
}

/** Restarts the timeout while the page still reads its settings, which can take long on a busy computer. */
export function extendStartTimeout(): void {
  startTimer?.refresh()
}

export function stopStartTimeout(): void {
  clearTimeout(startTimer)
  startTimer = undefined
}
