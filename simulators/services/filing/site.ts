/*
 * Answers the requests of the simulated filing site from state held in one object. A scan leaves a
 * mark, which a later `/account` request turns into a session cookie; the page's script polls that
 * path, so signing in and pressed texts reach the page without a reload. Uploaded pictures are
 * stored by name first, and a filing then refers to them by those names. Handlers write the head
 * and the body, while `answer` ends the response.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { buffer, json } from 'node:stream/consumers'
import { renderSVG } from 'uqr'
import { earlierFilings, formPage, listPage, styles } from './pages.ts'
import { type FilingFault, runSite } from './site-script.ts'

/** Sample images that the site has without an upload. */
const ownPictures = { 'sample.png': 'kohaku.png', '授权书_春樱.png': 'yuzu.png', '授权书_夏柠.png': 'mochi.png' }
const readArt = (name: string) => readFileSync(new URL(`../../models/art/${name}`, import.meta.url))

type Answers = Readonly<Record<string, (request: IncomingMessage, response: ServerResponse) => unknown>>

export class Site {
  /** Faults of the pages that are loaded from now on. */
  faults: readonly FilingFault[] = []
  /** Filed letters, newest first. */
  filings = earlierFilings
  #isScanned = false
  #session = ''
  /**
   * Text of the link or button to click. It is handed out once, with the next answer of
   * `/account`.
   */
  #wanted = ''
  /**
   * Sample art and uploads share this map, so an upload with an existing name replaces that
   * picture.
   */
  readonly #pictures = new Map(Object.entries(ownPictures).map(([name, art]) => [name, readArt(art)]))

  /** Signs in like a streamer who scans the code with the phone. */
  scan(): void {
    this.#isScanned = !this.faults.includes('no sign-in')
  }

  /** Has the page click a link or button, like the streamer. */
  press(text: string): void {
    this.#wanted = text
  }

  /** Signs the streamer out. */
  endSession(): void {
    this.#session = ''
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? '/', 'https://filing')
    const answer = (request.method === 'POST' ? this.#posts : this.#pages)[pathname]
    // The last part of the path alone selects a picture, so `/pictures/sample.png` finds
    // `sample.png`, whose art is `kohaku.png`.
    const image = this.#pictures.get(decodeURIComponent(pathname.split('/').at(-1) ?? ''))
    // The wait matters for handlers that read a request body: otherwise the response would end
    // before they could set a status.
    if (answer) await answer(request, response)
    else if (image) send(response, 'image/png', image)
    else response.writeHead(404)
    response.end()
  }

  readonly #pages: Answers = {
    '/v/copyright': (_, response) => send(response, 'text/html', formPage()),
    '/v/copyright/list': (_, response) => {
      // Has to come before `send`, which writes the head.
      if (this.faults.includes('no frames')) response.setHeader('X-Frame-Options', 'DENY')
      send(response, 'text/html', listPage(this.filings))
    },
    '/elsewhere': (_, response) => send(response, 'text/html', '<title>Elsewhere</title><button>提交</button>'),
    '/site.css': (_, response) => send(response, 'text/css', styles),
    '/site.js': (_, response) => send(response, 'text/javascript', `(${runSite})(${JSON.stringify(this.faults)})`),
    '/code.svg': ({ headers }, response) => send(response, 'image/svg+xml', renderSVG(`https://${headers.host}/scan`)),
    '/account': (request, response) => {
      // Signing in may set a cookie, so it has to happen before `send` writes the head.
      const isSignedIn = this.#signIn(request, response)
      send(response, 'application/json', JSON.stringify({ isSignedIn, wanted: this.#wanted }))
      this.#wanted = ''
    },
  }

  readonly #posts: Answers = {
    '/scan': () => this.scan(),
    '/pictures': async (request, response) => {
      const image = await buffer(request)
      this.#pictures.set(decodeURIComponent(String(request.headers['x-name'])), image)
      if (image.length === 0) response.writeHead(400)
    },
    '/filings': async request => {
      const pictures = (await json(request)) as string[]
      // Makes a new array instead of adding to the old one, which is at first the imported
      // `earlierFilings`.
      this.filings = [{ pictures, time: new Date().toISOString(), state: '审核中' }, ...this.filings]
    },
  }

  #signIn({ headers }: IncomingMessage, response: ServerResponse): boolean {
    const isKnown = this.#session !== '' && headers.cookie?.includes(`sessionid=${this.#session}`) === true
    if (isKnown || !this.#isScanned) return isKnown
    // A scan is good for one sign-in. After `endSession` the page needs a new one.
    this.#isScanned = false
    this.#session = randomUUID()
    const attributes = 'Max-Age=86400; Path=/; HttpOnly; Secure; SameSite=Lax'
    response.setHeader('Set-Cookie', `sessionid=${this.#session}; ${attributes}`)
    return true
  }
}

/** Like the real site, forbids scripts to add style sheets. */
const contentPolicy = "default-src 'self'; img-src 'self' blob:; frame-src *"

function send(response: ServerResponse, type: string, content: string | Buffer): void {
  response.writeHead(200, { 'Content-Type': `${type}; charset=utf-8`, 'Content-Security-Policy': contentPolicy })
  response.write(content)
}
