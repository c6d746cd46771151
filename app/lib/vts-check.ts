import path from 'node:path'
import { callPython } from './python-bridge.ts'

const checks = new Map<string, Promise<unknown>>()

/** Asks whether VTube Studio runs: exactly this installation, or any when none is given. Callers share a running check. */
export function checkVtsRunning(vtsRoot = ''): Promise<unknown> {
  const key = installationKey(vtsRoot)
  const running = checks.get(key)
  if (running) return running
  const check = callPython('check-vts', key ? { vts: vtsRoot } : {}, { timeoutMs: 8000 })
  checks.set(key, check)
  const forget = () => {
    if (checks.get(key) === check) checks.delete(key)
  }
  check.then(forget, forget)
  return check
}

/** One text for one folder, however it is written. */
export function installationKey(folder: string | null | undefined): string {
  const text = (folder ?? '').trim()
  if (!text) return ''
  const normal = path.win32.normalize(text)
  const isRoot = path.win32.parse(normal).root === normal
  return (isRoot ? normal : normal.replace(/\\+$/, '')).toLowerCase()
}
