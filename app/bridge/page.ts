/*
 * Turns the request table into functions on the global `launcher`. A call fills in its arguments
 * and goes out as JSON text; the promise it returned settles when a reply with the same id
 * arrives. Synchronous requests skip that table of open promises and return or throw directly.
 * Events come through the same link and go to the listeners registered for their name.
 */
import { type PageLink, takePageLink } from '../../platform/shell/page-link.ts'
import { controlPanelRequests } from './control-panel.ts'
import type { LauncherEvents } from './events.ts'
import type { PageMessage, ReplyMessage, RequestMessage } from './messages.ts'
import { fileRequests } from './panel/files.ts'
import type { AnyRequest } from './request.ts'
import { type LauncherBridge, requests } from './table.ts'

/** The page's first script. It makes the global `launcher`, which is the page's only way to the main process. */
const link = takePageLink()

interface PendingRequest {
  readonly resolve: (answer: unknown) => void
  readonly reject: (error: Error) => void
}

/**
 * `never` lets listeners for different kinds of data share one type; `notify` casts the data in
 * return.
 */
type Listener = (data: never) => void

const pendingRequests = new Map<number, PendingRequest>()
/**
 * The mapped type demands an entry for each event. A `Map` keeps the order of registration, and a
 * function added twice is called twice.
 */
const listeners: { readonly [Name in keyof LauncherEvents]: Map<number, Listener> } = {
  progress: new Map(),
  'backend-log': new Map(),
  'update-progress': new Map(),
  'v1-download-progress': new Map(),
  'exclusive-command': new Map(),
  'web-view': new Map(),
  'vts-change': new Map(),
  'background-change': new Map(),
  'items-change': new Map(),
}
/**
 * Shared by request ids and listener handles. It starts at 1, so 0 stays free for synchronous
 * requests.
 */
let nextId = 1

link.listen(text => {
  const message: PageMessage = JSON.parse(text)
  if ('event' in message) {
    // Loops over a copy, so a listener that adds or removes listeners doesn't change who hears the
    // current event.
    for (const listener of [...listeners[message.event].values()]) notify(listener, message.data)
  } else {
    settle(message)
  }
})

const operations = Object.fromEntries(
  Object.entries(requests as Record<string, AnyRequest>).map(([name, request]) => [name, operation(name, request)]),
)

// The property isn't writable and the object is frozen, so later scripts can't replace an
// operation.
Object.defineProperty(globalThis, 'launcher', {
  value: Object.freeze({ ...operations, ...listenerOperations() }) as unknown as LauncherBridge,
  enumerable: true,
})

function operation(name: string, request: AnyRequest): (...args: unknown[]) => unknown {
  return (...given) => {
    const args = argumentsFor(request, given)
    if (request.form === 'synchronous') return askSynchronously(name, args)
    return ask(name, args, isForStage(name) ? link.postAtOnce : link.post)
  }
}

/**
 * A record request sends exactly one object, `{}` if the page gave none. A positional one is
 * filled up by index: with three values given and four defaults, the fourth default is added.
 */
function argumentsFor(request: AnyRequest, given: readonly unknown[]): unknown[] {
  if (request.form === 'record') {
    const [payload] = given
    return [typeof payload === 'object' && payload !== null ? payload : {}]
  }
  const length = Math.max(given.length, request.defaults.length)
  const args = Array.from({ length }, (_, index) =>
    given[index] === undefined ? request.defaults[index] : given[index],
  )
  // JSON would write undefined in an array as null, so undefined arguments at the end are dropped.
  while (args.length > 0 && args.at(-1) === undefined) args.pop()
  return args
}

/**
 * True for requests that change or read what VTube Studio shows. They don't wait until a workflow with its music is
 * sent, since viewers would notice.
 */
function isForStage(name: string): boolean {
  // `controlPanelRequests` contains the file requests too, so they have to be excluded by name.
  return name in controlPanelRequests && !(name in fileRequests)
}

function ask(name: string, args: unknown[], post: PageLink['post']): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const id = nextId++
    const message: RequestMessage = { id, name, args }
    const text = JSON.stringify(message)
    // Stored before posting, so that even an immediate reply finds its promise. Arguments that
    // JSON can't write have already thrown above, which rejects the promise and leaves no entry
    // behind.
    pendingRequests.set(id, { resolve, reject })
    post(text)
  })
}

/**
 * The reply is the return value of the link, so no id is needed to match it. A failure is thrown
 * at the caller.
 */
function askSynchronously(name: string, args: unknown[]): unknown {
  const message: RequestMessage = { id: 0, name, args }
  const reply: ReplyMessage = JSON.parse(link.requestSynchronously(JSON.stringify(message)))
  if ('failure' in reply) throw new Error(reply.failure)
  return reply.answer
}

function settle(reply: ReplyMessage): void {
  const caller = pendingRequests.get(reply.id)
  // Removed before settling; a second reply with this id, or one with an unknown id, has no
  // effect.
  pendingRequests.delete(reply.id)
  if ('failure' in reply) caller?.reject(new Error(reply.failure))
  else caller?.resolve(reply.answer)
}

/** Logs an error of a listener, so that the other listeners still get the event. */
function notify(listener: Listener, data: unknown): void {
  try {
    listener(data as never)
  } catch (error) {
    console.error('[Bridge]', error)
  }
}

function listenerOperations() {
  return {
    onProgress: (listener: Listener) => add('progress', listener),
    offProgress: (handle?: number) => {
      // Callers may pass the handle they never got; undefined is ignored.
      if (handle !== undefined) listeners.progress.delete(handle)
    },
    onBackendLog: (listener: Listener) => {
      add('backend-log', listener)
    },
    onUpdateProgress: (listener: Listener) => {
      add('update-progress', listener)
    },
    onExclusiveCommand: (listener: Listener) => {
      add('exclusive-command', listener)
    },
    onWebView: (listener: Listener) => {
      add('web-view', listener)
    },
    onVtsChange: (listener: Listener) => {
      add('vts-change', listener)
    },
    onBackgroundChange: (listener: Listener) => {
      add('background-change', listener)
    },
    onItemsChange: (listener: Listener) => {
      add('items-change', listener)
    },
    onV1DownloadProgress: (listener: Listener) => {
      const handle = add('v1-download-progress', listener)
      // Unlike `onProgress`, which returns a handle for `offProgress`, this returns the function
      // that removes the listener.
      return () => {
        listeners['v1-download-progress'].delete(handle)
      }
    },
  }
}

function add(event: keyof LauncherEvents, listener: Listener): number {
  const handle = nextId++
  listeners[event].set(handle, listener)
  return handle
}
