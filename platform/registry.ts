import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { replaceFileSync } from './files.ts'
import { userDataFolder } from './folders.ts'

type Hive = 'HKCU' | 'HKLM'

/** A text value of the current user's registry, or null when there is none. */
export function readRegistryText(key: string, name: string): string | null {
  return store.read('HKCU', key, name)
}

export function readMachineRegistryText(key: string, name: string): string | null {
  return store.read('HKLM', key, name)
}

export function writeRegistryText(key: string, name: string, value: string): boolean {
  return store.write(key, name, value)
}

/** True when the value is gone, also when it never was there. */
export function deleteRegistryValue(key: string, name: string): boolean {
  return store.delete(key, name)
}

interface RegistryStore {
  read(hive: Hive, key: string, name: string): string | null
  write(key: string, name: string, value: string): boolean
  delete(key: string, name: string): boolean
}

const windowsStore: RegistryStore = {
  /** `reg query` loses texts outside the console's code page; an exported file keeps them. */
  read(hive, key, name) {
    const folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-reg-'))
    try {
      const file = path.join(folder, 'key.reg')
      if (runReg(['export', `${hive}\\${key}`, file, '/y']) !== 0) return null
      return valueInExport(readFileSync(file, 'utf16le'), `${fullHiveNames[hive]}\\${key}`, name)
    } catch {
      return null
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  },
  write: (key, name, value) => runReg(['add', `HKCU\\${key}`, '/v', name, '/t', 'REG_SZ', '/d', value, '/f']) === 0,
  /** Exit code 1 means that there was no such value. */
  delete: (key, name) => [0, 1].includes(runReg(['delete', `HKCU\\${key}`, '/v', name, '/f'])),
}

const fullHiveNames: Record<Hive, string> = { HKCU: 'HKEY_CURRENT_USER', HKLM: 'HKEY_LOCAL_MACHINE' }

/** Finds a REG_SZ value in the text of an exported key; subkeys follow in the same file under headers of their own. */
export function valueInExport(text: string, fullKey: string, name: string): string | null {
  const lines = text.replace(/^\ufeff/, '').split(/\r?\n/)
  const header = `[${fullKey}]`.toLowerCase()
  const start = lines.findIndex(line => line.toLowerCase() === header)
  if (start < 0) return null
  for (const line of lines.slice(start + 1)) {
    if (line.startsWith('[')) return null
    const match = /^"((?:[^"\\]|\\.)*)"="((?:[^"\\]|\\.)*)"$/.exec(line)
    if (match && unescaped(match[1] ?? '').toLowerCase() === name.toLowerCase()) return unescaped(match[2] ?? '')
  }
  return null
}

function unescaped(text: string): string {
  return text.replace(/\\(.)/g, '$1')
}

/** Gives the exit code, or -1 when the tool could not run. */
function runReg(items: readonly string[]): number {
  try {
    execFileSync(registryTool(), items, { windowsHide: true, stdio: 'ignore', timeout: 10_000 })
    return 0
  } catch (error) {
    return (error as { status?: number | null }).status ?? -1
  }
}

function registryTool(): string {
  const windows = process.env.SystemRoot || process.env.WINDIR
  return windows ? path.join(windows, 'System32', 'reg.exe') : 'reg.exe'
}

/** Other systems have no registry; a file in the user's data takes its place. */
const fileStore: RegistryStore = {
  read(hive, key, name) {
    return readStore()[`${hive}\\${key}`]?.[name] ?? null
  },
  write(key, name, value) {
    return changeStore(`HKCU\\${key}`, values => ({ ...values, [name]: value }))
  },
  delete(key, name) {
    return changeStore(`HKCU\\${key}`, ({ [name]: _, ...others }) => others)
  },
}

type StoredKeys = Readonly<Record<string, Readonly<Record<string, string>>>>

function changeStore(key: string, change: (values: Readonly<Record<string, string>>) => Record<string, string>) {
  try {
    const keys = readStore()
    replaceFileSync(storeFile(), JSON.stringify({ ...keys, [key]: change(keys[key] ?? {}) }, null, 2))
    return true
  } catch {
    return false
  }
}

function readStore(): StoredKeys {
  try {
    return JSON.parse(readFileSync(storeFile(), 'utf8'))
  } catch {
    return {}
  }
}

function storeFile(): string {
  return path.join(userDataFolder(), 'registry.json')
}

const store = process.platform === 'win32' ? windowsStore : fileStore
