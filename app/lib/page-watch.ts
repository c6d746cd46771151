import type { ShellWindow } from '../../platform/shell/types.ts'
import { reportCrash } from './diagnostics.ts'
import { log } from './shared.ts'
import { pageTrouble } from './startup-error.ts'

const patienceMs = 30_000

let lastTrouble = ''
let patience: NodeJS.Timeout | undefined

/** What the window's browser complains of, errors of the page among it. */
export function hearShell(trouble: string): void {
  lastTrouble = trouble
  log().warn('[Shell]', trouble)
}

/** The way to a repaired version leads through the page. Where that does not come up, a box of the system shows another. */
export function watchPage(window: ShellWindow): void {
  patience = setTimeout(() => void reportCrash(new Error(`${pageTrouble}: ${lastTrouble}`), [pageTrouble]), patienceMs)
  window.on('closed', () => clearTimeout(patience))
}

export function pageHasStarted(): void {
  clearTimeout(patience)
}
