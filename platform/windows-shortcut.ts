import type { TypeObject } from 'koffi'
import { loadKoffi } from './koffi.ts'
import type { StartupEntry } from './startup-entry.ts'

const shellLink = '00021401-0000-0000-C000-000000000046'
const shellLinkInterface = '000214F9-0000-0000-C000-000000000046'
const fileInterface = '0000010B-0000-0000-C000-000000000046'
const minimisedWithoutFocus = 7

/** Windows writes the file itself, through its own shell objects. */
export function writeShortcut(file: string, { program, items, folder }: StartupEntry): void {
  const koffi = loadKoffi()
  const library = koffi.load('ole32.dll')
  library.func('int32_t __stdcall CoInitializeEx(void* reserved, uint32_t mode)')(null, 2)
  const create = library.func(
    'int32_t __stdcall CoCreateInstance(void* kind, void* outer, uint32_t context, void* wanted, _Out_ void** made)',
  )
  const link = [null]
  check(create(identifier(shellLink), null, 1, identifier(shellLinkInterface), link))
  const shortcut = link[0]
  call(shortcut, 20, ['str16'], program)
  call(shortcut, 11, ['str16'], items)
  call(shortcut, 9, ['str16'], folder)
  call(shortcut, 15, ['int'], minimisedWithoutFocus)
  const stored = [null]
  call(shortcut, 0, ['void *', koffi.out(koffi.pointer('void *'))], identifier(fileInterface), stored)
  call(stored[0], 6, ['str16', 'int'], file, 1)
  call(stored[0], 2, [])
  call(shortcut, 2, [])
}

type Types = (string | TypeObject | ReturnType<ReturnType<typeof loadKoffi>['out']>)[]

/** Calls the method that stands at this place in the object's table. Counting up and down gives no error code. */
function call(object: unknown, place: number, types: Types, ...given: readonly unknown[]): void {
  const koffi = loadKoffi()
  const method = koffi.decode(koffi.decode(object, 'void *'), place * 8, 'void *')
  const form = koffi.proto('__stdcall', null, 'int', ['void *', ...types])
  const result: number = koffi.call(method, form, object, ...given)
  if (place > 2 || place === 0) check(result)
}

function check(result: number): void {
  if (result < 0) throw new Error(`Windows could not make the shortcut (0x${(result >>> 0).toString(16)})`)
}

/** The first three groups are numbers with the lowest byte first. */
function identifier(text: string): Buffer {
  const [first = '', second = '', third = '', ...rest] = text.split('-')
  const numbers = [first, second, third].map(group => Buffer.from(group, 'hex').reverse())
  return Buffer.concat([...numbers, Buffer.from(rest.join(''), 'hex')])
}
