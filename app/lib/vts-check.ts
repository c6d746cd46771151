import path from 'node:path'
import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { callPython } from './python-bridge.ts'

const checks = new SingleFlightByKey<AnyAnswer>()

/**
 * Asks whether VTube Studio runs from this folder, or from any when none is given. Simultaneous callers share one
 * check.
 */
export function checkVtsRunning(vtsRoot = ''): Promise<AnyAnswer> {
  const key = installationKey(vtsRoot)
  return checks.run(key, () => callPython('check-vts', key ? { vts: vtsRoot } : {}, { timeoutMs: 8000 }))
}

/** Returns the same text for different spellings of one folder. */
export function installationKey(folder: string | null | undefined): string {
  const text = (folder ?? '').trim()
  if (!text) return ''
  const normal = path.win32.normalize(text)
  const isRoot = path.win32.parse(normal).root === normal
  return (isRoot ? normal : normal.replace(/\\+$/, '')).toLowerCase()
}
