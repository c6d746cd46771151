import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import { constants, deflateRaw, type ZlibOptions } from 'node:zlib'
import type { Protocol } from 'devtools-protocol'
import { pageOrigin } from './browser-settings.ts'
import { linkNames } from './page-link.ts'
import type { ProtocolSession } from './protocol.ts'
import type { BridgeEnd } from './types.ts'

/** Longer texts reach the page faster by a request of its own than inside a command. */
const longestDirectText = 256 * 1024

/** Whatever else is said to the browser waits behind a piece; a much longer one would end the connection. */
const longestPiece = 8 * 1024 * 1024

const pack = promisify(deflateRaw) as (text: string, options: ZlibOptions) => Promise<Buffer>

export interface PageListener {
  readonly bridge: BridgeEnd
  onExternalLink(address: string): void
}

interface ParcelPiece {
  readonly bytes: Buffer
  readonly isLast: boolean
}

/** The main process's end of the page link. It hears only the page's own scripts, never a frame. */
export class PageChannel {
  readonly #topFrame: string
  readonly #listener: PageListener
  #run: PageRun | undefined

  /** What the window shows until it is `prepared` is no page of ours, whatever its address. */
  constructor(page: ProtocolSession, topFrame: string, prepared: Promise<unknown>, listener: PageListener) {
    this.#topFrame = topFrame
    this.#listener = listener
    const follow = () =>
      page.on('Runtime.executionContextCreated', ({ context }) => {
        if (this.#isPage(context)) this.#run = new PageRun(page, context.id)
      })
    prepared.then(follow, () => {})
    page.on('Runtime.executionContextsCleared', () => this.leave())
    page.on('Runtime.bindingCalled', call => this.#hear(call))
    page.on('Runtime.consoleAPICalled', call => {
      const [mark, receiver] = call.args
      if (mark?.value !== linkNames.receiverMark || !receiver?.objectId) return
      if (call.executionContextId === this.#run?.contextId) this.#run.connect(receiver.objectId)
    })
  }

  /** False when no page is there to take the text. */
  post(text: string): boolean {
    return this.#run?.deliver(text) ?? false
  }

  /** Until the page is loaded anew there is nobody to talk to. */
  leave(): void {
    this.#run = undefined
  }

  answerSynchronously(text: string): string {
    return this.#listener.bridge.onSynchronousRequest(text)
  }

  /** The next piece of a long text, packed; each can be taken once. */
  async takePiece(parcel: string): Promise<ParcelPiece | undefined> {
    return this.#run?.takePiece(parcel)
  }

  /** A frame can share the page's process, and with it the bindings, but never the top frame's own context. */
  #isPage(context: Protocol.Runtime.ExecutionContextDescription): boolean {
    const { frameId, isDefault } = context.auxData as { frameId?: string; isDefault?: boolean }
    return frameId === this.#topFrame && isDefault === true && context.origin === pageOrigin
  }

  #hear({ name, payload, executionContextId }: Protocol.Runtime.BindingCalledEvent): void {
    const run = this.#run
    if (!run || executionContextId !== run.contextId) return
    if (name === linkNames.openBinding) this.#listener.onExternalLink(payload)
    else this.#listener.bridge.onMessage(payload, text => run === this.#run && run.deliver(text))
  }
}

/** The page from one load to the next. */
class PageRun {
  readonly contextId: number
  readonly #page: ProtocolSession
  readonly #receiver = Promise.withResolvers<string>()
  readonly #parcels = new Map<string, Promise<Buffer>>()

  constructor(page: ProtocolSession, contextId: number) {
    this.#page = page
    this.contextId = contextId
  }

  /** Takes the page's receiving function, once. */
  connect(receiver: string): void {
    // `console.clear()` drops the references that the console gave away, so this is one of our own
    const kept = this.#page.send('Runtime.callFunctionOn', {
      objectId: receiver,
      functionDeclaration: 'function () { return this }',
      objectGroup: linkNames.receiverMark,
    })
    this.#receiver.resolve(kept.then(({ result }) => result.objectId ?? ''))
  }

  deliver(text: string): boolean {
    const sent = text.length <= longestDirectText ? [{ value: text }] : this.#wrap(text)
    this.#receiver.promise
      .then(objectId =>
        this.#page.send('Runtime.callFunctionOn', {
          objectId,
          functionDeclaration: 'function (...sent) { this(...sent) }',
          arguments: sent,
          silent: true,
        }),
      )
      // fails only when the page is gone, and with it whoever waits
      .catch(() => {})
    return true
  }

  async takePiece(parcel: string): Promise<ParcelPiece | undefined> {
    const packed = await this.#parcels.get(parcel)
    if (!packed) return undefined
    const isLast = packed.length <= longestPiece
    if (isLast) this.#parcels.delete(parcel)
    else this.#parcels.set(parcel, Promise.resolve(packed.subarray(longestPiece)))
    return { bytes: packed.subarray(0, longestPiece), isLast }
  }

  #wrap(text: string): Protocol.Runtime.CallArgument[] {
    const parcel = randomUUID()
    this.#parcels.set(parcel, pack(text, { level: constants.Z_BEST_SPEED }))
    return [{ value: '' }, { value: parcel }]
  }
}
