/**
 * Returns the environment for a child process, without one variable. Windows ignores the case of variable names, but a
 * copied environment doesn't.
 */
export function environmentWithout(unwanted: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env)
  return Object.fromEntries(inherited.filter(([name]) => name.toUpperCase() !== unwanted.toUpperCase()))
}

/**
 * Returns the folder of Windows itself. In a worker thread, whose environment is a copy, both variables may be missing.
 */
export function windowsFolder(): string {
  return process.env.SystemRoot || process.env.WINDIR || String.raw`C:\Windows`
}
