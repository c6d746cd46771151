import path from 'node:path'
import type { Shell, ShellWindow } from '../../platform/shell/types.ts'
import { errorText } from '../../shared/results.ts'
import { answerRequest, answerSynchronously } from '../bridge/host.ts'
import { openInSystem } from './external-links.ts'
import { playerHost, shopHosts } from './outside-hosts.ts'
import { pageFolder } from './page-folder.ts'
import { state } from './shared.ts'

let revealTimer: NodeJS.Timeout | undefined
let focusTimer: NodeJS.Timeout | undefined

/** Opens the one launcher window. It shows at its first paint, at the end of its load, or after 6 s at the latest. */
export async function createWindow(shell: Shell, onClosed: () => void): Promise<ShellWindow> {
  const window = await shell.openWindow({
    title: 'Launcher',
    icon: path.join(pageFolder(), 'assets', 'logo.jpg'),
    width: 1440,
    height: 960,
    backgroundColor: '#0F172A',
    pageFolder: pageFolder(),
    page: 'index.html',
    contentPolicy,
    onExternalLink: openInSystem,
    bridge: {
      onMessage: async (text, answer) => answer(await answerRequest(text)),
      onSynchronousRequest: answerSynchronously,
    },
  })
  state.mainWindow = window
  window.on('closed', () => {
    clearTimeout(revealTimer)
    clearTimeout(focusTimer)
    onClosed()
  })
  window.on('first-paint', revealMainWindow)
  window.on('loaded', revealMainWindow)
  revealTimer = setTimeout(revealMainWindow, 6000)
  return window
}

/** Whoever starts the program again may do so because its window does nothing any more. */
export async function revealForSecondStart(): Promise<void> {
  await revealMainWindow()
  await state.mainWindow?.hurry().catch(reportFailure)
}

/** Brings the window to the user. */
export async function revealMainWindow(): Promise<void> {
  const window = state.mainWindow
  if (!window || window.destroyed) return
  clearTimeout(revealTimer)
  await window.show().catch(reportFailure)
  await window.focus().catch(reportFailure)
  clearTimeout(focusTimer)
  focusTimer = setTimeout(forceToFront, 800)
}

/** Windows sometimes denies the focus to a new window; a moment on top of all others brings it. */
async function forceToFront(): Promise<void> {
  const window = state.mainWindow
  if (!window || window.destroyed || (await window.isFocused())) return
  try {
    await window.setTopmost(true)
    await window.show()
    await window.focus()
    await window.focusContent()
    console.log('[Window] reveal 后仍无焦点，已强制前台')
  } catch (error) {
    reportFailure(error)
  }
  setTimeout(() => {
    if (!window.destroyed) window.setTopmost(false).catch(reportFailure)
  }, 400)
}

function reportFailure(error: unknown): void {
  if (!state.mainWindow?.destroyed) console.warn('[Window] 强制前台失败:', errorText(error))
}

/** What the page itself needs: a slip of ours must not give a stranger's text the bridge, or a way out for what it finds. */
const contentPolicy = [
  "default-src 'self'",
  "style-src-attr 'unsafe-inline'",
  `img-src 'self' data: blob: ${shopHosts()}`,
  `media-src 'self' data: blob: ${shopHosts()}`,
  // players of video sites, as products name them
  `frame-src https: ${playerHost()}`,
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')
