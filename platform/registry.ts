import { readFileSync } from 'node:fs'
import path from 'node:path'
import { replaceFileSync } from './files.ts'
import { userDataFolder } from './folders.ts'
import * as windows from './windows-registry.ts'

export type Hive = 'HKCU' | 'HKLM'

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

const store: RegistryStore =
  process.platform === 'win32'
    ? { read: windows.readText, write: windows.writeText, delete: windows.deleteValue }
    : fileStore
