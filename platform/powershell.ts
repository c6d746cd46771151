import { execFile } from 'node:child_process'
import path from 'node:path'
import { environmentWithout, windowsFolder } from './environment.ts'

export interface PowerShellAnswer {
  /** Null when PowerShell did not run to its end. */
  readonly exitCode: number | null
  readonly output: string
  readonly errors: string
}

/**
 * Runs a script in Windows' own PowerShell, which takes a second or more. Pass outside texts in `environment`, never
 * inside the script.
 */
export function runPowerShell(
  script: string,
  environment: Readonly<Record<string, string>> = {},
): Promise<PowerShellAnswer> {
  // A newer PowerShell may have set this variable, but its modules don't work in Windows' own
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

/** Returns the full path, since any folder of the search path could have a program of that name. */
function programFile(): string {
  return path.join(windowsFolder(), 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe')
}
