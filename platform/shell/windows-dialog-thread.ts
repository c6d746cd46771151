/*
 * Carries out one request in a thread: it shows a message box or a file dialog, or opens a target
 * with its usual program. `dialogThread` reads the request from `workerData`, sets up the thread's
 * scaling and its use of Windows objects, and posts one result. File dialogs are Windows objects
 * without plain functions, so `createObject` makes one, `invoke` calls its methods through their
 * table, and `call` and `check` turn failures into exceptions. An exception ends the thread.
 */
import type { FileFilter, MessageBox } from './types.ts'
import type { WindowHandle } from './windows-calls.ts'

/**
 * The result depends on `task`: a button's index for a message, a list of paths for a choice and
 * `null` for an opened target.
 */
export type DialogRequest =
  | { readonly task: 'show message'; readonly box: MessageBox }
  | ({ readonly task: 'choose' } & FileChoice)
  | { readonly task: 'open'; readonly target: string }

export interface FileChoice {
  readonly kind: 'folder' | 'open' | 'save'
  readonly title: string
  /** `startIn` and `suggestedName` are empty when there is none. */
  readonly startIn: string
  readonly suggestedName: string
  readonly filters: readonly FileFilter[]
  readonly several: boolean
}

/**
 * All that the thread learns from outside. Every value must survive being copied to another
 * thread, so there can be no functions among them.
 */
export interface DialogThreadData {
  readonly request: DialogRequest
  readonly owner: WindowHandle
  readonly moduleBase: string
  readonly windowsFolder: string
}

/** Runs as the text of a thread, so it may use nothing from outside itself but types. */
export function dialogThread(): void {
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const { createRequire } = process.getBuiltinModule('node:module')
  // `moduleBase` gives `require` a starting point, since a thread made from text has no file of
  // its own.
  const { request, owner, moduleBase, windowsFolder }: DialogThreadData = workerData
  const koffi: typeof import('koffi') = createRequire(moduleBase)('koffi')
  const ole32 = koffi.load('ole32.dll')
  const shell32 = koffi.load('shell32.dll')

  type ValueType = import('koffi').TypeObject | ReturnType<typeof koffi.out> | string
  type MethodName = keyof typeof methodIndexes
  // Positions in the objects' method tables, counted from 0. The names belong to three kinds of
  // objects, and nothing checks that a method fits the object it is called on: a wrong pair would
  // run some other method.
  const methodIndexes = {
    Show: 3,
    SetFileTypes: 4,
    SetOptions: 9,
    SetFolder: 12,
    SetFileName: 15,
    SetTitle: 17,
    GetResult: 20,
    SetDefaultExtension: 22,
    GetResults: 27,
    // methods of the list of results
    GetCount: 7,
    GetItemAt: 8,
    // methods of a single result
    GetDisplayName: 5,
  }

  // Use the screen's real resolution. By default, Windows enlarges the dialog, which blurs its text
  const perMonitor = -4
  // Applies to windows that this thread creates afterwards, so it has to precede every dialog.
  koffi.load('user32.dll').func('intptr_t __stdcall SetThreadDpiAwarenessContext(intptr_t context)')(perMonitor)
  const singleThreaded = 2
  // File dialogs need a thread that is set up for Windows objects in this mode. It must happen
  // before `createObject`.
  ole32.func('int32_t __stdcall CoInitializeEx(void *reserved, uint32_t model)')(null, singleThreaded)
  parentPort?.postMessage(runRequest())

  function runRequest(): number | string[] | null {
    if (request.task === 'show message') return showMessage(request.box)
    if (request.task === 'choose') return chooseFiles(request)
    openTarget(request.target)
    return null
  }

  function openTarget(target: string): void {
    const requestType = koffi.struct({
      cbSize: 'uint32_t',
      fMask: 'uint32_t',
      hwnd: 'intptr_t',
      lpVerb: 'str16',
      lpFile: 'str16',
      lpParameters: 'str16',
      lpDirectory: 'str16',
      nShow: 'int',
      hInstApp: 'intptr_t',
      lpIDList: 'void *',
      lpClass: 'str16',
      hkeyClass: 'intptr_t',
      dwHotKey: 'uint32_t',
      hMonitor: 'intptr_t',
      hProcess: 'intptr_t',
    })
    // Passed in both directions, because Windows writes its code into `hInstApp`, which the error
    // message below reads.
    const ShellExecuteExW = shell32.func('__stdcall', 'ShellExecuteExW', 'int32_t', [
      koffi.inout(koffi.pointer(requestType)),
    ])
    // Let Windows finish before this thread ends with the call, and show no error box of its own
    const untilDone = 0x100
    const withoutBox = 0x400
    // Hides the thread's own `request` within this function. Fields left out are passed as zero.
    const request = {
      cbSize: requestType.size,
      fMask: untilDone | withoutBox,
      lpVerb: 'open',
      lpFile: target,
      nShow: 1,
      hInstApp: 0,
    }
    if (!ShellExecuteExW(request)) throw new Error(`Windows cannot open ${target} (code ${request.hInstApp})`)
  }

  function showMessage(box: MessageBox): number {
    // The dialog below exists only in the newer controls, so they have to be enabled before its
    // library is loaded.
    useNewControls()
    // These two types have no gaps between their fields. With normal alignment, Windows would look
    // for the texts in the wrong places.
    const buttonType = koffi.pack({ nButtonID: 'int', pszButtonText: 'str16' })
    const configType = koffi.pack({
      cbSize: 'uint32_t',
      hwndParent: 'intptr_t',
      hInstance: 'intptr_t',
      dwFlags: 'uint32_t',
      dwCommonButtons: 'uint32_t',
      pszWindowTitle: 'str16',
      mainIcon: 'intptr_t',
      pszMainInstruction: 'str16',
      pszContent: 'str16',
      cButtons: 'uint32_t',
      pButtons: koffi.pointer(buttonType),
      nDefaultButton: 'int',
      cRadioButtons: 'uint32_t',
      pRadioButtons: 'void *',
      nDefaultRadioButton: 'int',
      pszVerificationText: 'str16',
      pszExpandedInformation: 'str16',
      pszExpandedControlText: 'str16',
      pszCollapsedControlText: 'str16',
      footerIcon: 'intptr_t',
      pszFooter: 'str16',
      pfCallback: 'void *',
      lpCallbackData: 'intptr_t',
      cxWidth: 'uint32_t',
    })
    const TaskDialogIndirect = koffi
      .load('comctl32.dll')
      .func('__stdcall', 'TaskDialogIndirect', 'int32_t', [
        koffi.pointer(configType),
        koffi.out(koffi.pointer('int')),
        'void *',
        'void *',
      ])
    // Leaves the low numbers to Windows, which reports 2 when the user cancels.
    const firstId = 100
    const cancellable = 0x8
    const overOwner = 0x1000
    const icons = { information: 0xfffd, question: 0, warning: 0xffff, error: 0xfffe }
    const pressed = [0]
    // With a detail, the message becomes the headline and the detail the text below it. Without
    // one, or with an empty one, there is no headline and the message is the text.
    const config = {
      cbSize: configType.size,
      hwndParent: owner,
      dwFlags: cancellable | overOwner,
      pszWindowTitle: box.title,
      mainIcon: icons[box.kind],
      pszMainInstruction: box.detail ? box.message : null,
      pszContent: box.detail || box.message,
      cButtons: box.buttons.length,
      pButtons: box.buttons.map((text, index) => ({ nButtonID: firstId + index, pszButtonText: text })),
      nDefaultButton: firstId,
    }
    check(TaskDialogIndirect(config, pressed, null, null))
    // Turns the button's number back into its index: 102 gives 2. A number from Windows itself
    // gives a negative index, which no button has, so the box's `cancel` is returned.
    const index = (pressed[0] ?? 0) - firstId
    return index in box.buttons ? index : box.cancel
  }

  /**
   * Enables the newer controls, which buttons with free texts need. Windows gives them only to programs that ask for
   * them.
   */
  function useNewControls(): void {
    const kernel32 = koffi.load('kernel32.dll')
    // The fields and their order follow Windows' own layout. `cbSize` tells Windows how large the
    // structure is.
    const contextType = koffi.struct({
      cbSize: 'uint32_t',
      dwFlags: 'uint32_t',
      lpSource: 'str16',
      wProcessorArchitecture: 'uint16_t',
      wLangId: 'uint16_t',
      lpAssemblyDirectory: 'str16',
      lpResourceName: 'intptr_t',
      lpApplicationName: 'str16',
      hModule: 'intptr_t',
    })
    const CreateActCtxW = kernel32.func('__stdcall', 'CreateActCtxW', 'intptr_t', [koffi.pointer(contextType)])
    const ActivateActCtx = kernel32.func('int32_t __stdcall ActivateActCtx(intptr_t context, _Out_ intptr_t *cookie)')
    const namesResource = 0x8
    // Resource 124 of Windows' own shell asks for the newer controls
    const lpSource = `${windowsFolder}\\System32\\shell32.dll`
    const context = CreateActCtxW({ cbSize: contextType.size, dwFlags: namesResource, lpSource, lpResourceName: 124 })
    // Holds for the current thread until it ends, so there is no need to switch back.
    ActivateActCtx(context, [0])
  }

  /** Shows a file dialog. Returns an empty list when the user cancels. */
  function chooseFiles({ kind, title, startIn, suggestedName, filters, several }: FileChoice): string[] {
    // Saving has a dialog class of its own. Folders are chosen with the dialog for opening, which
    // `details` switches over.
    const dialog =
      kind === 'save'
        ? createObject('C0B4E2F3-BA21-4773-8DBA-335EC946EB8B', '84BCCD23-5FDE-4CDB-AEA4-AF64B83D78AB')
        : createObject('DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7', 'D57C7288-D4AD-4768-BE02-9D969532D960')
    const realFiles = 0x40
    const keepCurrentFolder = 0x8
    // Choosing several files adds 0x200 to the 0x1000 for opening. For a folder, the three parts
    // make 0x40 | 0x8 | 0x820 = 0x868.
    const details = { folder: 0x820, open: several ? 0x1200 : 0x1000, save: 0x802 }
    call(dialog, 'SetOptions', ['uint32_t'], realFiles | keepCurrentFolder | details[kind])
    call(dialog, 'SetTitle', ['str16'], title)
    if (suggestedName) call(dialog, 'SetFileName', ['str16'], suggestedName)
    if (startIn) startDialogIn(dialog, startIn)
    if (filters.length > 0) offerFilters(dialog, filters)

    // Outcomes arrive as signed numbers, so the code has to be turned into one: 0x800704c7 becomes
    // -2147023673. Without `| 0`, the comparison below would never be true.
    const cancelled = 0x800704c7 | 0
    // Uses `invoke` and not `call`, because cancelling also comes back as a negative number and
    // would be thrown as an error. The call returns when the user has closed the dialog.
    const outcome = invoke(dialog, 'Show', ['intptr_t'], owner)
    if (outcome === cancelled) return []
    check(outcome)
    // A dialog for a single choice has one result, which is returned as a list of one path.
    if (!several) return [pathOf(objectFrom(dialog, 'GetResult'))]
    const results = objectFrom(dialog, 'GetResults')
    // Filled by the call below. The items are then fetched by index, from 0 to one less than the
    // count.
    const count = [0]
    call(results, 'GetCount', [koffi.out(koffi.pointer('uint32_t'))], count)
    return Array.from({ length: count[0] ?? 0 }, (_, index) => pathOf(objectFrom(results, 'GetItemAt', index)))
  }

  function startDialogIn(dialog: bigint, folder: string): void {
    const SHCreateItemFromParsingName = shell32.func(
      'int32_t __stdcall SHCreateItemFromParsingName(str16 path, void *context, void *kind, _Out_ void **item)',
    )
    // Room for the address that Windows writes. It is used only if the outcome is 0.
    const item = [0n]
    const shellItem = identifier('43826D1E-E718-42EE-BC55-A1E261C37BFE')
    // the dialog also works without a folder to start in, which may be gone
    if (SHCreateItemFromParsingName(folder, null, shellItem, item) === 0) call(dialog, 'SetFolder', ['void *'], item[0])
  }

  function offerFilters(dialog: bigint, filters: readonly FileFilter[]): void {
    const filterType = koffi.struct({ name: 'str16', patterns: 'str16' })
    // Joins the extensions the way Windows expects them: `png` and `jpg` become `*.png;*.jpg`.
    const offered = filters.map(({ name, extensions }) => ({
      name,
      patterns: extensions.map(extension => `*.${extension}`).join(';'),
    }))
    call(dialog, 'SetFileTypes', ['uint32_t', koffi.pointer(filterType)], offered.length, offered)
    // a saved file gets the extension of the first filter when its name has none
    const defaultExtension = filters[0]?.extensions[0]
    // `*` stands for all files and is no extension that could be added to a name.
    if (defaultExtension && defaultExtension !== '*') call(dialog, 'SetDefaultExtension', ['str16'], defaultExtension)
  }

  function pathOf(item: bigint): string {
    // Asks for the complete path in the file system, not for the name that Windows displays.
    const fullPath = 0x80058000
    const text = [0n]
    call(item, 'GetDisplayName', ['uint32_t', koffi.out(koffi.pointer('void *'))], fullPath, text)
    // The text must be copied into a string before the next line frees it. Windows has allocated
    // the memory, and the caller has to give it back.
    const path = koffi.decode.string16(text[0])
    ole32.func('void __stdcall CoTaskMemFree(void *text)')(text[0])
    return path
  }

  function createObject(classId: string, interfaceId: string): bigint {
    // The first id says which class to create, the second through which interface to use it. The
    // interface decides which method table the object shows, so it has to fit `methodIndexes`.
    const CoCreateInstance = ole32.func(
      'int32_t __stdcall CoCreateInstance(void *class, void *outer, uint32_t context, void *kind, _Out_ void **object)',
    )
    const inThisProcess = 1
    const object = [0n]
    // Checked before the address is used, as it stays 0 after a failure.
    check(CoCreateInstance(identifier(classId), null, inThisProcess, identifier(interfaceId), object))
    return object[0] ?? 0n
  }

  /**
   * Converts an id such as `00112233-4455-6677-8899-AABBCCDDEEFF` into bytes. Its first three groups are little-endian
   * numbers.
   */
  function identifier(text: string): Buffer {
    // 16 bytes in the order in which they are written. `subarray` shares their memory, so each
    // `reverse` below changes them in place: `00112233` becomes 33 22 11 00, and the last eight
    // bytes stay as they are.
    const bytes = Buffer.from(text.replaceAll('-', ''), 'hex')
    bytes.subarray(0, 4).reverse()
    bytes.subarray(4, 6).reverse()
    bytes.subarray(6, 8).reverse()
    return bytes
  }

  // For methods that hand out another object through their last parameter. `GetResult` takes no
  // index, so only that parameter is passed, while `GetItemAt` gets the index before it.
  function objectFrom(source: bigint, method: MethodName, ...index: number[]): bigint {
    const object = [0n]
    const types = [...index.map(() => 'uint32_t'), koffi.out(koffi.pointer('void *'))]
    call(source, method, types, ...index, object)
    return object[0] ?? 0n
  }

  function call(object: bigint, method: MethodName, types: ValueType[], ...values: unknown[]): void {
    // For methods whose failure should end the request. `Show` goes around this to tell cancelling
    // from errors.
    check(invoke(object, method, types, ...values))
  }

  /** Calls a method of a Windows object. The object begins with the address of its table of methods. */
  function invoke(object: bigint, method: MethodName, types: ValueType[], ...values: unknown[]): number {
    const table = koffi.decode(object, 'void *')
    // An address takes 8 bytes in a 64-bit program, so `SetTitle` at position 17 is read from byte
    // 136.
    const address = koffi.decode(table, methodIndexes[method] * 8, 'void *')
    // The object itself is the first argument of its methods. `types` describes the remaining ones
    // and must match `values` in number and order, because the call trusts it. The prototype has
    // no name, so one can be made for every call without clashing.
    return koffi.call(address, koffi.proto('__stdcall', null, 'int32_t', ['void *', ...types]), object, ...values)
  }

  function check(outcome: number): void {
    // Negative outcomes are failures, while 0 and above count as success. `>>> 0` makes the number
    // unsigned, so that -2147023673 appears as the familiar 800704c7.
    if (outcome < 0) throw new Error(`Windows reports error ${(outcome >>> 0).toString(16)}`)
  }
}
