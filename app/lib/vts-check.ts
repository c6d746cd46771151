import path from 'node:path'
import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { callPython } from './python-bridge.ts'

const checks = new SingleFlightByKey<AnyAnswer>()

/** Asks whether VTube Studio runs: exactly this installation, or any when none is given. Callers share a running check. */
export function checkVtsRunning(vtsRoot = ''): Promise<AnyAnswer> {
  const key = installationKey(vtsRoot)
  return checks.run(key, () => callPython('check-vts', key ? { vts: vtsRoot } : {}, { timeoutMs: 8000 }))
}

/** One text for one folder, however it is written. */
export function installationKey(folder: string | null | undefined): string {
  const text = (folder ?? '').trim()
  if (!text) return ''
  const normal = path.win32.normalize(text)
  const isRoot = path.win32.parse(normal).root === normal
  return (isRoot ? normal : normal.replace(/\\+$/, '')).toLowerCase()
}
