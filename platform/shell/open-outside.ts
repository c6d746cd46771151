import { spawn } from 'node:child_process'
import { openInWindows } from './windows-dialogs.ts'

/** Opens an address, a folder or a file with the program that the user has chosen for it. */
export function openOutside(target: string): Promise<void> {
  return process.platform === 'win32' ? openInWindows(target) : openInLinuxDesktop(target)
}

/** `xdg-open` may run as long as the opened program, but reports a failure within moments. */
function openInLinuxDesktop(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn('xdg-open', [target], { stdio: 'ignore', detached: true })
    const started = setTimeout(resolve, 3000)
    child.once('error', error => settle(new Error(`The desktop's opener is missing: ${error.message}`)))
    child.once('exit', code => settle(code === 0 ? null : new Error(`No program could open ${target}`)))
    child.unref()

    function settle(error: Error | null): void {
      clearTimeout(started)
      if (error) reject(error)
      else resolve()
    }
  })
}
