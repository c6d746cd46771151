import path from 'node:path'
import type { Shell, ShellWindow } from '../../platform/shell/types.ts'
import { errorText } from '../../shared/results.ts'
import { answerRequest, answerSynchronously } from '../bridge/host.ts'
import { openInSystem } from './external-links.ts'
import { playerHost, shopHosts } from './outside-hosts.ts'
import { pageFolder } from './page-folder.ts'
import { log, state } from './shared.ts'

let revealTimer: NodeJS.Timeout | undefined
let focusTimer: NodeJS.Timeout | undefined

/** Opens the launcher's window. It is shown at its first paint or when the page has loaded, at the latest after 6 s. */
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

/** Shows the window, and reloads its page if it hangs: that may be why the user starts the launcher again. */
export async function revealForSecondStart(): Promise<void> {
  await revealMainWindow()
  await state.mainWindow?.endIfHanging().catch(reportFailure)
}

export async function revealMainWindow(): Promise<void> {
  const window = state.mainWindow
  if (!window || window.destroyed) return
  clearTimeout(revealTimer)
  await window.show().catch(reportFailure)
  await window.focus().catch(reportFailure)
  clearTimeout(focusTimer)
  focusTimer = setTimeout(forceToFront, 800)
}

/** Windows sometimes denies a new window the focus. Keeping it on top of all others for a moment helps. */
async function forceToFront(): Promise<void> {
  const window = state.mainWindow
  if (!window || window.destroyed || (await window.isFocused())) return
  try {
    await window.setTopmost(true)
    await window.show()
    await window.focus()
    await window.focusContent()
    log().info('[Window] reveal 后仍无焦点，已强制前台')
  } catch (error) {
    reportFailure(error)
  }
  setTimeout(() => {
    if (!window.destroyed) window.setTopmost(false).catch(reportFailure)
  }, 400)
}

function reportFailure(error: unknown): void {
  if (!state.mainWindow?.destroyed) log().warn('[Window] 强制前台失败:', errorText(error))
}

/**
 * Allows only what the page itself needs. If the page ever showed a foreign text unescaped, its scripts could otherwise
 * use the bridge or send data away.
 */
const contentPolicy = [
  "default-src 'self'",
  "style-src-attr 'unsafe-inline'",
  `img-src 'self' data: blob: ${shopHosts()}`,
  `media-src 'self' data: blob: ${shopHosts()}`,
  // Product pages embed players of video sites
  `frame-src https: ${playerHost()}`,
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')
