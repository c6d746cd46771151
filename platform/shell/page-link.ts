/** What both ends of the link must know; the main process imports it from here. */
export const linkNames = {
  postBinding: '__launcherPost',
  openBinding: '__launcherOpen',
  receiverMark: '__launcherReceiver',
  synchronousPath: '/__launcher/synchronous',
  parcelPath: '/__launcher/parcels/',
  /** The status of a piece that is not the last one. */
  moreToCome: 206,
  /** Asks for it where the page stands still. */
  nextPiece: 'next',
} as const

/** The page's end of the way to the main process. */
export interface PageLink {
  post(text: string): void
  listen(receive: (text: string) => void): void
  /** The page stands still until the answer is there. */
  requestSynchronously(text: string): string
}

type Binding = (text: string) => void

/** For the page's first script, once. Afterwards no other script can reach the link. */
export function takePageLink(): PageLink {
  const post = takeBinding(linkNames.postBinding)
  sendNewWindowsOutside(takeBinding(linkNames.openBinding))
  keepBrowserFeaturesAway()
  stayAwake()
  return { post, listen, requestSynchronously }
}

function takeBinding(name: string): Binding {
  const scope = globalThis as unknown as Record<string, Binding | undefined>
  const binding = scope[name]
  if (!binding) throw new Error('This page runs in the launcher window only, and its link can be taken once')
  delete scope[name]
  return binding
}

/** The console gives the main process a live reference to the receiver, so that no global has to hold it. */
function listen(receive: (text: string) => void): void {
  let previous = Promise.resolve()
  const deliver = (text: string, parcel?: string) => {
    const whole = parcel ? fetchParcel(parcel) : text
    previous = previous.then(async () => receive(await whole)).catch(error => console.error('[Link]', error))
  }
  console.debug(linkNames.receiverMark, deliver)
}

/** A long text waits at an address of its own, packed. A very long one comes in pieces. */
async function fetchParcel(parcel: string): Promise<string> {
  const { readable, writable } = new DecompressionStream('deflate-raw')
  const text = readText(readable)
  for (let isLast = false; !isLast; ) {
    const { ok, status, body } = await fetch(`${linkNames.parcelPath}${parcel}`)
    if (!ok || !body) throw new Error('A long message is missing')
    isLast = status !== linkNames.moreToCome
    await body.pipeTo(writable, { preventClose: !isLast })
  }
  return text
}

async function readText(bytes: ReadableStream<BufferSource>): Promise<string> {
  const pieces = bytes.pipeThrough(new TextDecoderStream()).getReader()
  let text = ''
  for (let piece = await pieces.read(); !piece.done; piece = await pieces.read()) text += piece.value
  return text
}

/** A long answer comes in pieces. Nobody else can ask meanwhile. */
function requestSynchronously(text: string): string {
  const pieces: string[] = []
  for (let isLast = false; !isLast; ) {
    const request = new XMLHttpRequest()
    request.open('POST', linkNames.synchronousPath, false)
    request.send(pieces.length === 0 ? text : linkNames.nextPiece)
    isLast = request.status === 200
    if (!isLast && request.status !== linkNames.moreToCome) {
      throw new Error(request.responseText || 'The main process does not answer')
    }
    pieces.push(request.responseText)
  }
  return pieces.join('')
}

/** The browser would open a window with tabs and an address bar. */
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

/** Edge puts pages to sleep that nobody has seen for two hours, but none that holds a lock. */
function stayAwake(): void {
  void navigator.locks.request('awake', { mode: 'shared' }, () => new Promise(() => {}))
}

/** Shortcuts, the page menu and dropped files would show that a browser is at work, or leave the page. */
function keepBrowserFeaturesAway(): void {
  // Last of all, since the page's own shortcuts leave alone what counts as handled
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

/** Editing and zoom stay. With Alt held, Control makes letters on many keyboards. */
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
