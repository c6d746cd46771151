import type { TypeObject } from 'koffi'
import { loadKoffi } from './koffi.ts'

type Types = (string | TypeObject | ReturnType<ReturnType<typeof loadKoffi>['out']>)[]

/** Calls the method that stands at this place in the table of one of Windows' objects. */
export function callMethod(object: unknown, place: number, types: Types, ...given: readonly unknown[]): void {
  const koffi = loadKoffi()
  const method = koffi.decode(koffi.decode(object, 'void *'), place * 8, 'void *')
  const form = koffi.proto('__stdcall', null, 'int32_t', ['void *', ...types])
  expectSuccess(koffi.call(method, form, object, ...given))
}

/** Every object counts its users. */
export function release(object: unknown): void {
  const koffi = loadKoffi()
  const method = koffi.decode(koffi.decode(object, 'void *'), 2 * 8, 'void *')
  koffi.call(method, koffi.proto('__stdcall', null, 'uint32_t', ['void *']), object)
}

export function expectSuccess(result: number): void {
  if (result < 0) throw new Error(`Windows reports error 0x${(result >>> 0).toString(16)}`)
}

/** The bytes of `00112233-4455-6677-8899-AABBCCDDEEFF`, whose first three groups are numbers. */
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
