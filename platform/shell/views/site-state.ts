import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../protocol.ts'
import type { ViewState } from '../types.ts'

/** How long a site may leave the user with nothing to look at. */
const patienceMs = 30_000

/** Follows what happens in a view. */
export class SiteState {
  current: ViewState = {
    address: '',
    title: '',
    isLoading: false,
    canGoBack: false,
    canGoForward: false,
    trouble: null,
  }
  readonly #page: ProtocolSession
  readonly #onChange: () => void
  #patience: NodeJS.Timeout | undefined

  constructor(page: ProtocolSession, frame: string, onChange: () => void) {
    this.#page = page
    this.#onChange = onChange
    page.on('Page.frameStartedLoading', ({ frameId }) => frameId === frame && this.#begin())
    page.on('Page.frameStoppedLoading', ({ frameId }) => frameId === frame && this.#end())
    page.on('Page.frameNavigated', event => event.frame.id === frame && this.#arrive(event.frame))
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === frame) void this.#update({ address: url })
    })
    page.on('Inspector.targetCrashed', () => this.change({ trouble: 'crashed', isLoading: false }))
  }

  change(change: Partial<ViewState>): void {
    const next = { ...this.current, ...change }
    if (Object.entries(next).every(([name, value]) => this.current[name as keyof ViewState] === value)) return
    this.current = next
    this.#onChange()
  }

  #begin(): void {
    this.change({ isLoading: true })
  }

  #end(): void {}

  #arrive(frame: Protocol.Page.Frame): void {
    void frame
  }

  async #update(change: Partial<ViewState>): Promise<void> {
    this.change(change)
  }
}
void patienceMs
