/*
 * Creates a shell link object through COM, fills in its properties and saves it to a file. The
 * numbers passed to `callMethod` are positions in the method table of the COM interface, so they
 * must match the interface that the pointer belongs to.
 */
import { loadKoffi } from './koffi.ts'
import { callMethod, expectSuccess, identifier, release } from './windows-objects.ts'
import { joinCommandLine } from './windows-processes.ts'

export interface Shortcut {
  readonly program: string
  readonly items: readonly string[]
  readonly folder: string
  /** Starts the program minimised, without taking the focus from another window. */
  readonly isMinimised: boolean
}

const shellLink = '00021401-0000-0000-C000-000000000046'
const shellLinkInterface = '000214F9-0000-0000-C000-000000000046'
const fileInterface = '0000010B-0000-0000-C000-000000000046'
const [shown, minimisedWithoutFocus] = [1, 7]

/** Writes a shortcut file with Windows' own shell objects. */
export function writeShortcut(file: string, { program, items, folder, isMinimised }: Shortcut): void {
  const koffi = loadKoffi()
  const library = koffi.load('ole32.dll')
  library.func('int32_t __stdcall CoInitializeEx(void* reserved, uint32_t mode)')(null, 2)
  const create = library.func(
    'int32_t __stdcall CoCreateInstance(void* kind, void* outer, uint32_t context, void* wanted, _Out_ void** made)',
  )
  const link = [null]
  expectSuccess(create(identifier(shellLink), null, 1, identifier(shellLinkInterface), link))
  const shortcut = link[0]
  callMethod(shortcut, 20, ['str16'], program)
  // The link takes its arguments as one text, so items with spaces or quotes need quoting to stay
  // whole.
  callMethod(shortcut, 11, ['str16'], joinCommandLine(items))
  callMethod(shortcut, 9, ['str16'], folder)
  callMethod(shortcut, 15, ['int'], isMinimised ? minimisedWithoutFocus : shown)
  const stored = [null]
  // Method 0 asks the same object for its file interface, whose method 6 saves it. That pointer
  // holds a reference of its own, hence the two releases at the end.
  callMethod(shortcut, 0, ['void *', koffi.out(koffi.pointer('void *'))], identifier(fileInterface), stored)
  callMethod(stored[0], 6, ['str16', 'int'], file, 1)
  release(stored[0])
  release(shortcut)
}
