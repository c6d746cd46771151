import { readFileSync } from 'node:fs'
import path from 'node:path'
import { isThereSync } from './file-lookup.ts'
import { replaceFileSync } from './files.ts'
import { userDataFolder } from './folders.ts'
import * as windows from './windows-registry.ts'

export type Hive = 'HKCU' | 'HKLM'

/** Reads a text value of the current user's registry. Null when there is none. */
export function readRegistryText(key: string, name: string): string | null {
  return store.read('HKCU', key, name)
}

/** Reads a binary value of the current user's registry. Null when there is none. */
export function readRegistryBytes(key: string, name: string): Buffer | null {
  return store.readBytes(key, name)
}

export function readMachineRegistryText(key: string, name: string): string | null {
  return store.read('HKLM', key, name)
}

export function writeRegistryText(key: string, name: string, value: string): boolean {
  return store.write(key, name, value)
}

/** True when the value is gone, also when it never existed. */
export function deleteRegistryValue(key: string, name: string): boolean {
  return store.delete(key, name)
}

interface RegistryStore {
  read(hive: Hive, key: string, name: string): string | null
  readBytes(key: string, name: string): Buffer | null
  write(key: string, name: string, value: string): boolean
  delete(key: string, name: string): boolean
}

/** Stands in for the registry on other systems: a file in the user's data, with binary values in hexadecimal. */
const fileStore: RegistryStore = {
  read(hive, key, name) {
    return readStore()[`${hive}\\${key}`]?.[name] ?? null
  },
  readBytes(key, name) {
    const text = fileStore.read('HKCU', key, name)
    return text === null ? null : Buffer.from(text, 'hex')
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

/** Throws when the file can't be read, so that no change replaces what is in it. */
function readStore(): StoredKeys {
  return isThereSync(storeFile()) ? JSON.parse(readFileSync(storeFile(), 'utf8')) : {}
}

function storeFile(): string {
  return path.join(userDataFolder(), 'registry.json')
}

const store: RegistryStore =
  process.platform === 'win32'
    ? { read: windows.readText, readBytes: windows.readBytes, write: windows.writeText, delete: windows.deleteValue }
    : fileStore
