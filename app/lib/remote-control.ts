/*
 * Lets the process that started the launcher drive its window over Node's message channel. Each
 * message passes through answerMessage to execute, which calls the matching window method; the
 * value or the error text goes back under the same id. Commands look up the window in the shared
 * state when they run, while the window given at the start serves for the ready signal and for
 * closing on disconnect.
 */
import type { ShellWindow } from '../../platform/shell/types.ts'
import { errorText } from '../../shared/results.ts'
import { state } from './shared.ts'

/** Commands that a test or benchmark can send to the running program. */
export type ControlRequest =
  | { readonly ask: 'evaluate'; readonly expression: string }
  | { readonly ask: 'screenshot' }
  | { readonly ask: 'click'; readonly x: number; readonly y: number; readonly times?: number }
  | { readonly ask: 'drop'; readonly x: number; readonly y: number; readonly files: readonly string[] }
  | { readonly ask: 'type'; readonly text: string }
  | { readonly ask: 'press'; readonly key: string }
  | { readonly ask: 'slow-down'; readonly times: number }
  | { readonly ask: 'close' }

export type ControlMessage = { readonly id: number } & ControlRequest
export type ControlReply = { readonly id: number; readonly value?: unknown; readonly error?: string }

/**
 * Carries out commands of the process that started this one with a Node message channel. No other program can open that
 * channel, and a launcher that its user started has none.
 */
export function obeyParentProcess(window: ShellWindow): void {
  if (!process.send) return
  // Commands aren't queued: a second one can begin while the first still waits, so replies may
  // come out of order and need the id to be matched.
  process.on('message', async (message: ControlMessage) => {
    sendToParent(await answerMessage(message))
  })
  process.once('disconnect', () => {
    if (!window.destroyed) window.close()
  })
  window.on('loaded', () => sendToParent('ready'))
}

function sendToParent(message: ControlReply | 'ready'): void {
  // The parent may have gone while a command ran, and sending on a closed channel raises an error.
  if (process.connected) process.send?.(message)
}

async function answerMessage(message: ControlMessage): Promise<ControlReply> {
  try {
    // The await must stay inside the try, or a rejected command would send no reply.
    return { id: message.id, value: await execute(message) }
  } catch (error) {
    return { id: message.id, error: errorText(error) }
  }
}

async function execute(request: ControlRequest): Promise<unknown> {
  const window = state.mainWindow
  if (!window || window.destroyed) throw new Error('The launcher has no window')
  switch (request.ask) {
    case 'evaluate':
      return window.evaluate(request.expression)
    case 'screenshot':
      // The channel carries JSON by default, so the image bytes travel as base64 text.
      return Buffer.from(await window.screenshot()).toString('base64')
    case 'click':
      return window.click(request.x, request.y, request.times)
    case 'drop':
      return window.dropFiles(request.x, request.y, request.files)
    case 'type':
      return window.type(request.text)
    case 'press':
      return window.press(request.key)
    case 'slow-down':
      return window.slowDown(request.times)
    case 'close':
      return window.close()
  }
}
