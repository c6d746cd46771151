/*
 * Offers Windows' dialogs to the main process without blocking it. Each method builds a request,
 * and `atDesk` starts a thread for it and waits for its single message. `ask` races that against
 * the `end` signal and turns failures into `null`, which the methods report as a cancelled dialog.
 * `openInWindows` goes straight to `atDesk`, so its caller learns of errors.
 */
import { Worker } from 'node:worker_threads'
import { errorText } from '../../shared/results.ts'
import { windowsFolder } from '../environment.ts'
import { nativeModuleBase } from '../koffi.ts'
import type { Dialogs } from './types.ts'
import type { WindowHandle } from './windows-calls.ts'
import { type DeskData, type DeskRequest, deskThread, type FileChoice } from './windows-desk-thread.ts'

/** Windows' own dialogs. One that fails counts as cancelled. They stay on screen until this process ends. */
export function windowsDialogs(owner: () => WindowHandle, end: AbortSignal, log: (text: string) => void): Dialogs {
  // Shared by all dialogs, so a single abort lets each waiting one return.
  const ended = new Promise<null>(resolve => end.addEventListener('abort', () => resolve(null)))
  const ask = async (request: DeskRequest) => {
    try {
      // The owner is looked up anew for each request, and inside the `try`, so an error there is
      // logged as well.
      return await Promise.race([atDesk(request, owner()), ended])
    } catch (error) {
      log(`No dialog could be shown: ${errorText(error)}`)
      return null
    }
  }
  const choose = async (choice: Partial<FileChoice> & Pick<FileChoice, 'kind' | 'title'>) => {
    // The defaults come first, so that the given choice overrides them.
    const files = await ask({ task: 'choose', startIn: '', suggestedName: '', filters: [], several: false, ...choice })
    // An empty list means that the user has cancelled.
    return Array.isArray(files) && files.length > 0 ? files : null
  }
  return {
    async showMessage(box) {
      const answer = await ask({ task: 'show message', box })
      return typeof answer === 'number' ? answer : box.cancel
    },
    chooseFolder: async options => (await choose({ kind: 'folder', ...options }))?.[0] ?? null,
    chooseFiles: options => choose({ kind: 'open', ...options }),
    chooseSaveFile: async options => (await choose({ kind: 'save', ...options }))?.[0] ?? null,
  }
}

export async function openInWindows(target: string): Promise<void> {
  // Opening a target shows no dialog that would need an owner, hence 0.
  await atDesk({ task: 'open', target }, 0)
}

/** These calls stop the thread that makes them, so each gets one of its own. It is started from text: a packaged program has no script files. */
function atDesk(request: DeskRequest, owner: WindowHandle): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const thread = new Worker(`(${deskThread})()`, {
      eval: true,
      workerData: {
        request,
        owner,
        moduleBase: nativeModuleBase,
        windowsFolder: windowsFolder(),
      } satisfies DeskData,
    })
    thread.once('message', resolve)
    thread.once('error', reject)
    // After a message, the thread's normal end comes here too, but a settled promise ignores it.
    // This matters for a thread that ends without a word, which would otherwise leave the caller
    // waiting.
    thread.once('exit', code => reject(new Error(`The dialog's thread ended with code ${code}`)))
  })
}
