import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import { constants, deflateRaw, type ZlibOptions } from 'node:zlib'
import type { Protocol } from 'devtools-protocol'
import { pageOrigin } from './browser-settings.ts'
import { linkNames } from './page-link.ts'
import type { ProtocolSession } from './protocol.ts'
import type { BridgeEnd } from './types.ts'

/**
 * Longest text, in characters, that is sent to the page inside a command. A longer one arrives faster through a request
 * of its own.
 */
const maxDirectTextLength = 256 * 1024

/**
 * Size of a chunk in bytes. Everything else that is sent to the browser waits behind a chunk, and a much longer one
 * would end the connection.
 */
const maxChunkBytes = 8 * 1024 * 1024

const compress = promisify(deflateRaw) as (text: string, options: ZlibOptions) => Promise<Buffer>

export interface PageListener {
  readonly bridge: BridgeEnd
  onExternalLink(address: string): void
}

interface ParcelChunk {
  readonly bytes: Buffer
  readonly isLast: boolean
}

/**
 * The main process's end of the link to the page. Accepts messages only from the page's own scripts, never from a
 * frame.
 */
export class PageChannel {
  readonly #topFrame: string
  readonly #listener: PageListener
  #run: PageRun | undefined

  /** Until `prepared` resolves, the window doesn't show the launcher's page, whatever its address says. */
  constructor(page: ProtocolSession, topFrame: string, prepared: Promise<unknown>, listener: PageListener) {
    this.#topFrame = topFrame
    this.#listener = listener
    const follow = () =>
      page.on('Runtime.executionContextCreated', ({ context }) => {
        if (this.#isPage(context)) this.#run = new PageRun(page, context.id)
      })
    prepared.then(follow, () => {})
    page.on('Runtime.executionContextsCleared', () => this.leave())
    page.on('Runtime.bindingCalled', call => this.#handleBindingCall(call))
    page.on('Runtime.consoleAPICalled', call => {
      const [marker, receiver] = call.args
      if (marker?.value !== linkNames.receiverMarker || !receiver?.objectId) return
      if (call.executionContextId === this.#run?.contextId) this.#run.connect(receiver.objectId)
    })
  }

  /** Sends a text to the page. False when there is no page to receive it. */
  post(text: string): boolean {
    return this.#run?.deliver(text) ?? false
  }

  /** Stops sending texts until the page is loaded again. */
  leave(): void {
    this.#run = undefined
  }

  answerSynchronously(text: string): string {
    return this.#listener.bridge.onSynchronousRequest(text)
  }

  /** Returns the next compressed chunk of a long text. Each chunk can be read once. */
  async nextChunk(parcel: string): Promise<ParcelChunk | undefined> {
    return this.#run?.nextChunk(parcel)
  }

  /** A frame can share the page's process, and with it the bindings, but never the default context of the top frame. */
  #isPage(context: Protocol.Runtime.ExecutionContextDescription): boolean {
    const { frameId, isDefault } = context.auxData as { frameId?: string; isDefault?: boolean }
    return frameId === this.#topFrame && isDefault === true && context.origin === pageOrigin
  }

  #handleBindingCall({ name, payload, executionContextId }: Protocol.Runtime.BindingCalledEvent): void {
    const run = this.#run
    if (!run || executionContextId !== run.contextId) return
    const text = name === linkNames.partBinding ? run.textAfter(payload) : payload
    if (name === linkNames.openBinding) this.#listener.onExternalLink(payload)
    else if (text) this.#listener.bridge.onMessage(text, answer => run === this.#run && run.deliver(answer))
  }
}

/** One run of the page, from its load to the next one. */
class PageRun {
  readonly contextId: number
  readonly #page: ProtocolSession
  readonly #receiver = Promise.withResolvers<string>()
  readonly #parcels = new Map<string, Promise<Buffer>>()
  #parts: string[] = []

  constructor(page: ProtocolSession, contextId: number) {
    this.#page = page
    this.contextId = contextId
  }

  /** Sets the page's function that receives messages. Only the first call counts. */
  connect(receiver: string): void {
    // Keep a reference of our own: `console.clear()` drops those that the console has handed out
    const kept = this.#page.send('Runtime.callFunctionOn', {
      objectId: receiver,
      functionDeclaration: 'function () { return this }',
      objectGroup: linkNames.receiverMarker,
    })
    this.#receiver.resolve(kept.then(({ result }) => result.objectId ?? ''))
  }

  /** Adds a part of a long text from the page. Returns the text after its last part, which is empty. */
  textAfter(part: string): string | undefined {
    if (part) {
      this.#parts.push(part)
      return undefined
    }
    const text = this.#parts.join('')
    this.#parts = []
    return text
  }

  deliver(text: string): boolean {
    const sent = text.length <= maxDirectTextLength ? [{ value: text }] : this.#storeParcel(text)
    this.#receiver.promise
      .then(objectId =>
        this.#page.send('Runtime.callFunctionOn', {
          objectId,
          functionDeclaration: 'function (...sent) { this(...sent) }',
          arguments: sent,
          silent: true,
        }),
      )
      // fails only when the page is gone, and with it everything that waits for the text
      .catch(() => {})
    return true
  }

  async nextChunk(parcel: string): Promise<ParcelChunk | undefined> {
    const compressed = await this.#parcels.get(parcel)
    if (!compressed) return undefined
    const isLast = compressed.length <= maxChunkBytes
    if (isLast) this.#parcels.delete(parcel)
    else this.#parcels.set(parcel, Promise.resolve(compressed.subarray(maxChunkBytes)))
    return { bytes: compressed.subarray(0, maxChunkBytes), isLast }
  }

  #storeParcel(text: string): Protocol.Runtime.CallArgument[] {
    const parcel = randomUUID()
    this.#parcels.set(parcel, compress(text, { level: constants.Z_BEST_SPEED }))
    return [{ value: '' }, { value: parcel }]
  }
}
