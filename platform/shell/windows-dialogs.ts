import { Worker } from 'node:worker_threads'
import { errorText } from '../../shared/results.ts'
import { windowsFolder } from '../environment.ts'
import { nativeModuleBase } from '../koffi.ts'
import type { Dialogs } from './types.ts'
import type { WindowHandle } from './windows-calls.ts'
import { type DialogRequest, type DialogThreadData, dialogThread, type FileChoice } from './windows-dialog-thread.ts'

/**
 * Shows Windows' own dialogs. A dialog that fails counts as cancelled. Open dialogs stay on screen until this process
 * ends.
 */
export function windowsDialogs(owner: () => WindowHandle, end: AbortSignal, log: (text: string) => void): Dialogs {
  const ended = new Promise<null>(resolve => end.addEventListener('abort', () => resolve(null)))
  const ask = async (request: DialogRequest) => {
    try {
      return await Promise.race([inDialogThread(request, owner()), ended])
    } catch (error) {
      log(`No dialog could be shown: ${errorText(error)}`)
      return null
    }
  }
  const choose = async (choice: Partial<FileChoice> & Pick<FileChoice, 'kind' | 'title'>) => {
    const files = await ask({ task: 'choose', startIn: '', suggestedName: '', filters: [], several: false, ...choice })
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
  await inDialogThread({ task: 'open', target }, 0)
}

/**
 * Runs a request in a thread of its own, since these calls block their thread. The thread is started from text: a
 * packaged program has no script files.
 */
function inDialogThread(request: DialogRequest, owner: WindowHandle): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const thread = new Worker(`(${dialogThread})()`, {
      eval: true,
      workerData: {
        request,
        owner,
        moduleBase: nativeModuleBase,
        windowsFolder: windowsFolder(),
      } satisfies DialogThreadData,
    })
    thread.once('message', resolve)
    thread.once('error', reject)
    thread.once('exit', code => reject(new Error(`The dialog's thread ended with code ${code}`)))
  })
}
