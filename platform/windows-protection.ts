/*
 * Encrypts bytes into base64 text and decrypts them again through two functions of Windows that
 * take the same arguments, so one helper serves both directions.
 */
import { loadKoffi } from './koffi.ts'

/** Encrypts with a key of Windows that only this user's sign-in unlocks. */
export function protect(content: Uint8Array): string {
  return call('CryptProtectData', content).toString('base64')
}

/**
 * Throws when Windows can't decrypt the content, for instance because it was damaged or encrypted
 * by another user.
 */
export function unprotect(text: string): Buffer {
  return call('CryptUnprotectData', Buffer.from(text, 'base64'))
}

interface Blob {
  readonly size: number
  readonly data: unknown
}

function call(name: 'CryptProtectData' | 'CryptUnprotectData', content: Uint8Array): Buffer {
  const koffi = loadKoffi()
  const blob = koffi.struct({ size: 'uint32_t', data: 'void *' })
  const pointer = koffi.pointer(blob)
  const operation = koffi
    .load('crypt32.dll')
    .func('__stdcall', name, 'int32_t', [
      pointer,
      'void *',
      'void *',
      'void *',
      'void *',
      'uint32_t',
      koffi.out(pointer),
    ])
  const made: Partial<Blob> = {}
  const withoutQuestions = 1
  const input = { size: content.length, data: content }
  if (!operation(input, null, null, null, null, withoutQuestions, made)) throw new Error(`${name} failed`)
  try {
    // Windows allocates the result, so `Buffer.from` copies the bytes before `finally` frees that
    // memory. Without the copy, the returned buffer would point to freed memory.
    return Buffer.from(koffi.decode(made.data, koffi.array('uint8_t', made.size ?? 0, 'Typed')))
  } finally {
    koffi.load('kernel32.dll').func('void * __stdcall LocalFree(void *memory)')(made.data)
  }
}
