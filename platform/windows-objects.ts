import type { TypeObject } from 'koffi'
import { loadKoffi } from './koffi.ts'

type Types = (string | TypeObject | ReturnType<ReturnType<typeof loadKoffi>['out']>)[]

/** Calls a method of a Windows object by its index in the object's table of methods. */
export function callMethod(object: unknown, methodIndex: number, types: Types, ...given: readonly unknown[]): void {
  const koffi = loadKoffi()
  const method = koffi.decode(koffi.decode(object, 'void *'), methodIndex * 8, 'void *')
  const form = koffi.proto('__stdcall', null, 'int32_t', ['void *', ...types])
  expectSuccess(koffi.call(method, form, object, ...given))
}

/** Frees a Windows object unless something else still uses it. */
export function release(object: unknown): void {
  const koffi = loadKoffi()
  const method = koffi.decode(koffi.decode(object, 'void *'), 2 * 8, 'void *')
  koffi.call(method, koffi.proto('__stdcall', null, 'uint32_t', ['void *']), object)
}

export function expectSuccess(result: number): void {
  if (result < 0) throw new Error(`Windows reports error 0x${(result >>> 0).toString(16)}`)
}

/**
 * Converts an id such as `00112233-4455-6677-8899-AABBCCDDEEFF` into bytes. Its first three groups are little-endian
 * numbers.
 */
export function identifier(text: string): Buffer {
  const bytes = Buffer.from(text.replaceAll('-', ''), 'hex')
  for (const [start, end] of [
    [0, 4],
    [4, 6],
    [6, 8],
  ]) {
    bytes.subarray(start, end).reverse()
  }
  return bytes
}
