/** What a child process inherits, without one variable. Windows takes letter case for nothing, a copy does not. */
export function environmentWithout(unwanted: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env)
  return Object.fromEntries(inherited.filter(([name]) => name.toUpperCase() !== unwanted.toUpperCase()))
}

/** Where Windows itself lies. Asked in a thread, whose environment is a copy, it may not know. */
export function windowsFolder(): string {
  return process.env.SystemRoot || process.env.WINDIR || String.raw`C:\Windows`
}
