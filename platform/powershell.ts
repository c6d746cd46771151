import { execFile } from 'node:child_process'
import path from 'node:path'
import { environmentWithout, windowsFolder } from './environment.ts'

export interface PowerShellAnswer {
  /** Null when it did not run to its end. */
  readonly exitCode: number | null
  readonly output: string
  readonly errors: string
}

/** Runs a script in Windows' own PowerShell, which takes a second or more. Outside texts go into the environment. */
export function runPowerShell(
  script: string,
  environment: Readonly<Record<string, string>> = {},
): Promise<PowerShellAnswer> {
  // modules of a newer PowerShell, whose settings we may have inherited, do not run in this one
  const inherited = environmentWithout('PSModulePath')
  const items = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script]
  const options = { env: { ...inherited, ...environment }, windowsHide: true, timeout: 60_000 }
  return new Promise(resolve => {
    execFile(programFile(), items, options, (error, output, errors) => {
      const exitCode = error ? error.code : 0
      resolve({
        exitCode: typeof exitCode === 'number' ? exitCode : null,
        output,
        errors: errors || error?.message || '',
      })
    })
  })
}

/** By its full path: a program of that name may lie in any folder of the search path. */
function programFile(): string {
  return path.join(windowsFolder(), 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}
