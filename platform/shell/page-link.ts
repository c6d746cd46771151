import { Outbox } from './outbox.ts'

/** Names that both ends of the link use. The main process imports them from this file. */
export const linkNames = {
  postBinding: '__launcherPost',
  partBinding: '__launcherPart',
  openBinding: '__launcherOpen',
  receiverMarker: '__launcherReceiver',
  synchronousPath: '/__launcher/synchronous',
  parcelPath: '/__launcher/parcels/',
  /** Status of a chunk that is not the last one. */
  partialStatus: 206,
  /** Request for the next chunk of a synchronous answer. */
  nextChunk: 'next',
} as const

/** The page's end of the link to the main process. */
export interface PageLink {
  post(text: string): void
  /** Sends a text before longer ones that are still on their way. Blocks the page until the whole text is sent. */
  postAtOnce(text: string): void
  listen(receive: (text: string) => void): void
  /** Sends a text to the main process. Blocks the page until the answer arrives. */
  requestSynchronously(text: string): string
}

type Binding = (text: string) => void

/** Returns the link to the page's first script. Works only once, so that no other script can reach the link. */
export function takePageLink(): PageLink {
  const postAtOnce = removeBinding(linkNames.postBinding)
  const outbox = new Outbox(postAtOnce, removeBinding(linkNames.partBinding))
  sendNewWindowsOutside(removeBinding(linkNames.openBinding))
  disableBrowserFeatures()
  stayAwake()
  return {
    post: text => outbox.post(text),
    postAtOnce,
    listen,
    requestSynchronously(text) {
      outbox.flush()
      return requestSynchronously(text)
    },
  }
}

function removeBinding(name: string): Binding {
  const scope = globalThis as unknown as Record<string, Binding | undefined>
  const binding = scope[name]
  if (!binding) throw new Error('This page runs in the launcher window only, and its link can be taken once')
  delete scope[name]
  return binding
}

/** Hands the main process a reference to `deliver` through the console, so that no global variable has to hold it. */
function listen(receive: (text: string) => void): void {
  let previous = Promise.resolve()
  const deliver = (text: string, parcel?: string) => {
    const fullText = parcel ? fetchParcel(parcel) : text
    previous = previous.then(async () => receive(await fullText)).catch(error => console.error('[Link]', error))
  }
  console.debug(linkNames.receiverMarker, deliver)
}

/** Fetches a long text from an address of its own, compressed and in one or more chunks. */
async function fetchParcel(parcel: string): Promise<string> {
  const { readable, writable } = new DecompressionStream('deflate-raw')
  const text = readText(readable)
  for (let isLast = false; !isLast; ) {
    const { ok, status, body } = await fetch(`${linkNames.parcelPath}${parcel}`)
    if (!ok || !body) throw new Error('A long message is missing')
    isLast = status !== linkNames.partialStatus
    await body.pipeTo(writable, { preventClose: !isLast })
  }
  return text
}

async function readText(bytes: ReadableStream<BufferSource>): Promise<string> {
  const chunks = bytes.pipeThrough(new TextDecoderStream()).getReader()
  let text = ''
  for (let chunk = await chunks.read(); !chunk.done; chunk = await chunks.read()) text += chunk.value
  return text
}

/** A long answer arrives in chunks. No other request can come between them, since the page is blocked. */
function requestSynchronously(text: string): string {
  const chunks: string[] = []
  for (let isLast = false; !isLast; ) {
    const request = new XMLHttpRequest()
    request.open('POST', linkNames.synchronousPath, false)
    request.send(chunks.length === 0 ? text : linkNames.nextChunk)
    isLast = request.status === 200
    if (!isLast && request.status !== linkNames.partialStatus) {
      throw new Error(request.responseText || 'The main process does not answer')
    }
    chunks.push(request.responseText)
  }
  return chunks.join('')
}

/** Opens new windows in the user's own browser. The launcher's browser would show them with tabs and an address bar. */
function sendNewWindowsOutside(openOutside: Binding): void {
  window.open = address => {
    if (address) openOutside(new URL(address, document.baseURI).href)
    return null
  }
  const followLink = (event: MouseEvent) => {
    const link = event.composedPath().find(node => node instanceof HTMLAnchorElement)
    if (!link?.href || event.defaultPrevented || !wantsNewWindow(link, event)) return
    event.preventDefault()
    openOutside(link.href)
  }
  addEventListener('click', followLink)
  addEventListener('auxclick', followLink)
}

function wantsNewWindow(link: HTMLAnchorElement, event: MouseEvent): boolean {
  if (event.button > 1) return false
  if (event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey) return true
  return !['', '_self', '_top', '_parent'].includes(link.target)
}

/**
 * Holds a lock for as long as the page exists: Edge suspends pages without one when nobody has seen them for two hours.
 */
function stayAwake(): void {
  void navigator.locks.request('awake', { mode: 'shared' }, () => new Promise(() => {}))
}

/**
 * Disables the browser's shortcuts, context menu and file drops, which would leave the page or show that a browser is
 * at work.
 */
function disableBrowserFeatures(): void {
  // Listen on the window, so that this runs last: the page's own shortcuts ignore events that are already handled
  addEventListener('keydown', event => isBrowserShortcut(event) && event.preventDefault())
  addEventListener('contextmenu', event => {
    if (!isEditable(event.target) && !getSelection()?.toString()) event.preventDefault()
  })
  for (const name of ['dragover', 'drop'] as const) {
    addEventListener(name, event => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files') || isFileInput(event.target)) return
      event.dataTransfer.dropEffect = 'none'
      event.preventDefault()
    })
  }
}

/**
 * True for keys that the browser would handle itself. Editing and zoom stay allowed, and so do keys with Alt: on many
 * keyboards, Control and Alt type characters.
 */
function isBrowserShortcut({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
  if (altKey) return false
  if (/^F([1-9]|1[12])$/.test(key)) return true
  const isEditing = (shiftKey ? /^[vz]$/i : /^[acvxyz]$/i).test(key)
  return (ctrlKey || metaKey) && /^[a-z]$/i.test(key) && !isEditing
}

function isEditable(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))
}

function isFileInput(target: EventTarget | null): boolean {
  return target instanceof HTMLInputElement && target.type === 'file'
}
