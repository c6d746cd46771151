/*
 * Reads, writes and deletes single registry values. Reads share one helper that lets Windows check
 * the kind of the value and gives null on failure. Writing and deleting work on the current user's
 * hive only and report success as a boolean.
 */
import { loadKoffi, onFirstUse } from './koffi.ts'
import type { Hive } from './registry.ts'

/**
 * Reads a text from the registry. Null for a value that is missing or no plain text. An empty name reads the key's own
 * value.
 */
export function readText(hive: Hive, key: string, name: string): string | null {
  return read(hive, key, name, 0x2)?.toString('utf16le').replace(/\0+$/, '') ?? null
}

export function readNumber(hive: Hive, key: string, name: string): number | null {
  // 0x10 admits only 32-bit numbers, so four bytes are there to read. A stored 0 comes back as 0,
  // not null.
  return read(hive, key, name, 0x10)?.readUInt32LE() ?? null
}

/** Reads a binary value of the current user. */
export function readBytes(key: string, name: string): Buffer | null {
  return read('HKCU', key, name, 0x8)
}

/**
 * Creates the key first if it doesn't exist yet.
 */
export function writeText(key: string, name: string, value: string): boolean {
  const { createKey, setValue, closeKey } = calls()
  const opened = [0]
  const writeAccess = 0x0002
  if (createKey(hives.HKCU, key, 0, null, 0, writeAccess, null, opened, null) !== 0) return false
  // The size counts bytes and includes the closing zero character: "ab" takes 6 bytes.
  const text = Buffer.from(`${value}\0`, 'utf16le')
  const plainText = 1
  const result = setValue(opened[0], name, 0, plainText, text, text.length)
  closeKey(opened[0])
  return result === 0
}

/** Deletes a registry value. True also when the value never existed. */
export function deleteValue(key: string, name: string): boolean {
  const notFound = 2
  return [0, notFound].includes(calls().deleteValue(hives.HKCU, key, name))
}

/**
 * Asks twice: without a buffer to learn the size, then with one of that size. If the value grows
 * in between, the second call fails and the result is null.
 */
function read(hive: Hive, key: string, name: string, kind: number): Buffer | null {
  const size = [0]
  if (calls().getValue(hives[hive], key, name, kind, null, null, size) !== 0) return null
  const data = Buffer.alloc(size[0] ?? 0)
  // The second call stores the real size, which can be smaller than the first answer, so the rest
  // is cut off.
  return calls().getValue(hives[hive], key, name, kind, null, data, size) === 0 ? data.subarray(0, size[0]) : null
}

/**
 * The predefined handles 0x80000001 and 0x80000002, sign-extended to the width of a 64-bit
 * pointer.
 */
const hives = { HKCU: -2147483647n, HKLM: -2147483646n }

const calls = onFirstUse(declare)

function declare() {
  const library = loadKoffi().load('advapi32.dll')
  return {
    getValue: library.func(
      'int32_t __stdcall RegGetValueW(intptr_t hive, str16 key, str16 name, uint32_t kinds, void* kind, _Out_ void* data, _Inout_ uint32_t* size)',
    ),
    createKey: library.func(
      'int32_t __stdcall RegCreateKeyExW(intptr_t hive, str16 key, uint32_t r, void* c, uint32_t o, uint32_t access, void* s, _Out_ intptr_t* opened, void* d)',
    ),
    setValue: library.func(
      'int32_t __stdcall RegSetValueExW(intptr_t key, str16 name, uint32_t r, uint32_t kind, void* data, uint32_t size)',
    ),
    closeKey: library.func('int32_t __stdcall RegCloseKey(intptr_t key)'),
    deleteValue: library.func('int32_t __stdcall RegDeleteKeyValueW(intptr_t hive, str16 key, str16 name)'),
  }
}
