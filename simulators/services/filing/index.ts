import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { buffer, json } from 'node:stream/consumers'
import { renderSVG } from 'uqr'
import { makeCertificate } from './certificate.ts'
import { type Filing, formPage, listPage, styles } from './pages.ts'
import { type FilingFault, runSite } from './site-script.ts'

export type FilingSite = Awaited<ReturnType<typeof startFilingSite>>

/** The platform's page for filing letters. It is served with TLS, as only such a page is trusted with clicks. */
export async function startFilingSite() {
  const { cert, key, fingerprint } = makeCertificate()
  const folder = mkdtempSync(path.join(os.tmpdir(), 'filing-site-'))
  const certificateFile = path.join(folder, 'certificate.pem')
  writeFileSync(certificateFile, cert)

  const site = new Site()
  const server = createServer({ cert, key }, (request, response) => {
    site.answer(request, response).catch(error => {
      console.error('[filing]', error)
      response.destroy()
    })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const origin = `https://127.0.0.1:${(server.address() as AddressInfo).port}`
  return {
    origin,
    site,
    /** Lets browser and main process trust this one site. */
    environment: {
      LAUNCHER_BROWSER_FLAGS: `--ignore-certificate-errors-spki-list=${fingerprint} --test-type`,
      NODE_EXTRA_CA_CERTS: certificateFile,
    },
    async stop() {
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
      rmSync(folder, { recursive: true })
    },
  }
}

class Site {
  /** For every page that is loaded from now on. */
  faults: readonly FilingFault[] = []
  /** Newest first. */
  filings: readonly Filing[] = []
  #isScanned = false
  #session = ''
  readonly #pictures = new Map<string, Buffer>()

  /** The streamer holds the phone to the code. */
  scan(): void {
    this.#isScanned = true
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname } = new URL(request.url ?? '/', 'https://filing')
    const send = (type: string, content: string | Buffer) =>
      // as on the real site, scripts can add no style sheet
      response
        .writeHead(200, {
          'Content-Type': type,
          'Content-Security-Policy': "default-src 'self'; img-src 'self' blob:; frame-src *",
        })
        .end(content)
    switch (`${request.method} ${pathname}`) {
      case 'HEAD /v/copyright':
      case 'GET /v/copyright':
        return void send('text/html; charset=utf-8', formPage())
      case 'GET /v/copyright/list':
        return void send('text/html; charset=utf-8', listPage(this.filings))
      case 'GET /elsewhere':
        return void send('text/html; charset=utf-8', '<title>Elsewhere</title><button>提交</button>')
      case 'GET /site.css':
        return void send('text/css', styles)
      case 'GET /site.js':
        return void send('text/javascript', `(${runSite})(${JSON.stringify(this.faults)})`)
      case 'GET /code.svg':
        return void send('image/svg+xml', renderSVG(`https://${request.headers.host}/scan`))
      case 'GET /account':
        return void send('application/json', JSON.stringify({ isSignedIn: this.#signIn(request, response) }))
      case 'POST /scan':
        this.scan()
        return void response.end()
      case 'POST /pictures':
        return void response.writeHead((await this.#take(request)) ? 200 : 400).end()
      case 'POST /filings':
        this.filings = [
          { pictures: (await json(request)) as string[], time: new Date().toISOString() },
          ...this.filings,
        ]
        return void response.end()
      default:
        return void this.#sendPicture(decodeURIComponent(pathname.slice('/pictures/'.length)), response)
    }
  }

  #signIn({ headers }: IncomingMessage, response: ServerResponse): boolean {
    const isKnown = this.#session !== '' && headers.cookie?.includes(`sessionid=${this.#session}`) === true
    if (isKnown || !this.#isScanned) return isKnown
    this.#isScanned = false
    this.#session = randomUUID()
    const lasting = 'Max-Age=86400; Path=/; HttpOnly; Secure; SameSite=Lax'
    response.setHeader('Set-Cookie', `sessionid=${this.#session}; ${lasting}`)
    return true
  }

  async #take(request: IncomingMessage): Promise<boolean> {
    const picture = await buffer(request)
    this.#pictures.set(decodeURIComponent(String(request.headers['x-name'])), picture)
    return picture.length > 0
  }

  #sendPicture(name: string, response: ServerResponse): void {
    const picture = this.#pictures.get(name)
    response.writeHead(picture ? 200 : 404, { 'Content-Type': 'image/png' }).end(picture)
  }
}
