/*
 * Carries out one request to Windows, such as a message box or opening a target, in a thread of
 * its own. The request arrives in `workerData` with the owner's handle and the place to load koffi
 * from. `deskThread` prepares the thread for such calls, lets `carryOut` pick the function by the
 * request's task, and posts a single result. An exception ends the thread and reaches its starter
 * as an error.
 */
import type { FileFilter, MessageBox } from './types.ts'
import type { WindowHandle } from './windows-calls.ts'

/**
 * `task` tells the kinds of request apart. The whole object is copied to the thread, so it holds
 * plain data.
 */
export type DeskRequest =
  | { readonly task: 'show message'; readonly box: MessageBox }
  | ({ readonly task: 'choose' } & FileChoice)
  | { readonly task: 'open'; readonly target: string }

export interface FileChoice {
  readonly kind: 'folder' | 'open' | 'save'
  readonly title: string
  /** Empty texts for none. */
  readonly startIn: string
  readonly suggestedName: string
  readonly filters: readonly FileFilter[]
  readonly several: boolean
}

export interface DeskData {
  readonly request: DeskRequest
  readonly owner: WindowHandle
  /**
   * The path from which `require` looks for koffi. A thread started from text has no place of its
   * own to search from.
   */
  readonly moduleBase: string
}

/** Runs as the text of a thread: it may use nothing from outside itself but types. */
export function deskThread(): void {
  // The imports at the top of a module do not travel with the function's text, so built-in modules
  // are fetched at run time.
  const { parentPort, workerData } = process.getBuiltinModule('node:worker_threads')
  const { createRequire } = process.getBuiltinModule('node:module')
  const { request, owner, moduleBase }: DeskData = workerData
  const koffi: typeof import('koffi') = createRequire(moduleBase)('koffi')

  const ole32 = koffi.load('ole32.dll')
  const shell32 = koffi.load('shell32.dll')
  const CoInitializeEx = ole32.func('int32_t __stdcall CoInitializeEx(void *reserved, uint32_t model)')
  const apartmentThreaded = 2
  // Has to come before the first dialog: parts of the Windows shell expect the calling thread to
  // have been set up this way.
  CoInitializeEx(null, apartmentThreaded)

  // The call blocks this thread until the user has answered, so the message is posted only after
  // that.
  parentPort?.postMessage(carryOut())

  function carryOut(): number | string[] | null {
    if (request.task === 'show message') return showMessage(request.box)
    if (request.task === 'choose') return chooseFiles(request)
    openTarget(request.target)
    return null
  }

  function openTarget(target: string): void {
    const ShellExecuteW = shell32.func(
      'intptr_t __stdcall ShellExecuteW(intptr_t owner, str16 verb, str16 file, str16 detail, str16 folder, int show)',
    )
    const code = Number(ShellExecuteW(0, 'open', target, null, null, 1))
    // ShellExecuteW reports success with a number above 32. Smaller ones are error codes, such as
    // 2 for a file that was not found.
    if (code <= 32) throw new Error(`Windows cannot open ${target} (code ${code})`)
  }

  /** The dialog with free button texts needs the newer controls, which Windows gives only to programs that ask. */
  function showMessage(box: MessageBox): number {
    // Must happen before comctl32.dll is loaded below, or the older version without this dialog
    // could be used.
    useNewControls()
    // Packed without gaps, as Windows expects for this dialog: a button takes 4 + 8 = 12 bytes in
    // a 64-bit program, not 16.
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
    // Button numbers start far above those that Windows uses itself, such as 2 for cancelling.
    const firstId = 100
    const canBeCancelled = 0x8
    const overOwner = 0x1000
    const icons = { information: 0xfffd, question: 0, warning: 0xffff, error: 0xfffe }
    const pressed = [0]
    const outcome = TaskDialogIndirect(
      {
        cbSize: configType.size,
        hwndParent: owner,
        dwFlags: canBeCancelled | overOwner,
        pszWindowTitle: box.title,
        mainIcon: icons[box.kind],
        pszMainInstruction: box.detail ? box.message : null,
        pszContent: box.detail ?? box.message,
        cButtons: box.buttons.length,
        pButtons: box.buttons.map((text, index) => ({ nButtonID: firstId + index, pszButtonText: text })),
        nDefaultButton: firstId,
      },
      pressed,
      null,
      null,
    )
    if (outcome !== 0) throw new Error(`code ${outcome}`)
    const index = (pressed[0] ?? 0) - firstId
    // With two buttons, 101 gives index 1. Closing the dialog with Escape reports 2, which gives
    // -98, is not in the list and so counts as the box's `cancel`.
    return index in box.buttons ? index : box.cancel
  }

  function useNewControls(): void {
    const kernel32 = koffi.load('kernel32.dll')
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
    const ActivateActCtx = kernel32.func('bool __stdcall ActivateActCtx(intptr_t context, _Out_ intptr_t *cookie)')
    const namesResource = 0x8
    // Windows' own shell carries the request as its resource 124
    const lpSource = `${process.env.SystemRoot}\\System32\\shell32.dll`
    const context = CreateActCtxW({ cbSize: contextType.size, dwFlags: namesResource, lpSource, lpResourceName: 124 })
    // Takes effect for this thread alone and is not undone, as the thread ends after its one
    // request.
    ActivateActCtx(context, [0])
  }

  function chooseFiles(choice: FileChoice): string[] {
    throw new Error(String(choice))
  }
}
