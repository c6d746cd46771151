import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { existsIfReadable } from './file-lookup.ts'
import { applicationDataFolder } from './folders.ts'
import { runPowerShell } from './powershell.ts'
import { deleteRegistryValue, readRegistryBytes, readRegistryText } from './registry.ts'
import { joinCommandLine } from './windows-processes.ts'
import { type Shortcut, writeShortcut } from './windows-shortcut.ts'

/** Returns the path of a startup entry: a shortcut in the user's Startup folder. */
export function startupFile(name: string): string {
  const folder = path.join('Microsoft', 'Windows', 'Start Menu', 'Programs', 'Startup')
  return path.join(applicationDataFolder(), folder, `${name}.lnk`)
}

/** Makes Windows start a program, minimised, when the user signs in. */
export function writeStartupEntry(name: string, entry: Omit<Shortcut, 'isMinimised'>): void {
  const file = startupFile(name)
  mkdirSync(path.dirname(file), { recursive: true })
  if (process.platform === 'win32') writeShortcut(file, { ...entry, isMinimised: true })
  else writeFileSync(file, `${joinCommandLine([entry.program, ...entry.items])}\n`)
}

export function removeStartupEntry(name: string): void {
  rmSync(startupFile(name), { force: true })
}

/**
 * True when the user has switched off an entry in the Task Manager or in Windows' settings. An entry is a shortcut, or
 * a registry value of an earlier launcher. Windows keeps the switch of a deleted entry, so that switch is ignored.
 */
export function isStartupEntryOff(name: string): boolean {
  const [ofShortcut, ofValue] = approvalsOf(name)
  const isOff = (approval: RegistryValue) => ((readRegistryBytes(...approval)?.[0] ?? 0) & 1) === 1
  const isValueThere = readRegistryText(runKey, name) !== null
  return (existsIfReadable(startupFile(name)) && isOff(ofShortcut)) || (isValueThere && isOff(ofValue))
}

/** Lets Windows start an entry again that the user had switched off. */
export function allowStartupEntry(name: string): void {
  for (const approval of approvalsOf(name)) deleteRegistryValue(...approval)
}

type RegistryValue = readonly [key: string, name: string]

/** Returns the registry values in which Windows remembers whether an entry is off: the first byte is odd then. */
function approvalsOf(name: string): readonly [ofShortcut: RegistryValue, ofValue: RegistryValue] {
  const key = String.raw`SOFTWARE\Microsoft\Windows\CurrentVersion\Explorer\StartupApproved`
  return [
    [`${key}\\StartupFolder`, `${name}.lnk`],
    [`${key}\\Run`, name],
  ]
}

/**
 * Removes the entries that earlier launchers made under this name: a registry value and a scheduled task. `mayRemove`
 * is asked about the program that an entry starts.
 */
export async function removeEarlierEntries(
  name: string,
  mayRemove: (program: string) => Promise<boolean>,
): Promise<void> {
  const registered = programIn(readRegistryText(runKey, name) ?? '')
  if (registered && (await mayRemove(registered))) deleteRegistryValue(runKey, name)
  if (process.platform !== 'win32') return
  const task = { TASK: name }
  const { output } = await runPowerShell('(Get-ScheduledTask $env:TASK -ErrorAction Ignore).Actions.Execute', task)
  const scheduled = programIn(output)
  if (scheduled && (await mayRemove(scheduled))) {
    await runPowerShell('Unregister-ScheduledTask $env:TASK -Confirm:$false', task)
  }
}
const runKey = String.raw`SOFTWARE\Microsoft\Windows\CurrentVersion\Run`

/** Returns the program of a command line. Windows also starts programs whose path has spaces but no quotes. */
function programIn(commandLine: string): string | undefined {
  return /^\s*"?(.+?\.exe)/i.exec(commandLine)?.[1]
}
