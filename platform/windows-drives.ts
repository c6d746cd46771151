import { loadKoffi, onFirstUse } from './koffi.ts'

/**
 * Flags of `DefineDosDeviceW`, which the command `subst` uses too. That command fails for names outside the console's
 * code page.
 */
const removeDefinition = 2
const exactMatch = 4
const prefix = '\\??\\'

/** Returns the folder behind a drive letter. Null for a letter that is free or a real drive. */
export function folderBehind(letter: string): string | null {
  const target = Buffer.alloc(65_536)
  const length: number = calls().queryDosDevice(`${letter}:`, target, target.length / 2)
  const text = target.toString('utf16le', 0, length * 2).split('\0', 1)[0] ?? ''
  return text.startsWith(prefix) ? text.slice(prefix.length) : null
}

export function mount(letter: string, folder: string): void {
  if (calls().queryDosDevice(`${letter}:`, Buffer.alloc(65_536), 32_768)) throw new Error(`${letter}: is in use`)
  if (!calls().defineDosDevice(0, `${letter}:`, folder)) throw new Error(`${letter}: could not be set up`)
}

export function unmount(letter: string): void {
  const folder = folderBehind(letter)
  if (folder === null || calls().defineDosDevice(removeDefinition | exactMatch, `${letter}:`, folder)) return
  throw new Error(`${letter}: could not be taken away`)
}

const calls = onFirstUse(declare)

function declare() {
  const kernel = loadKoffi().load('kernel32.dll')
  return {
    queryDosDevice: kernel.func('uint32_t __stdcall QueryDosDeviceW(str16 device, _Out_ void* target, uint32_t n)'),
    defineDosDevice: kernel.func('int32_t __stdcall DefineDosDeviceW(uint32_t flags, str16 device, str16 target)'),
  }
}
