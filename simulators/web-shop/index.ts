/*
 * Serves a small shop on a loopback port that the system chooses, and records what browsers ask of
 * it. The first part of the path selects the behaviour: some paths stay silent or cut the
 * connection, `pictures` sends images, and the rest are pages for top-level documents only. The
 * lists of visits and pictures are shared with the caller, who sees them grow while the shop runs.
 */
import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { insideFolder } from '../../platform/files.ts'
import { artFolder } from '../vts/sample-models.ts'
import { frontPage, itemPage, page } from './pages.ts'

export interface Visit {
  readonly path: string
  /** Earlier visits according to the visitor's cookie. */
  readonly visitsBefore: number
}

/** Starts a web shop that refuses to be shown in frames, and recognises visitors by a cookie. */
export async function startWebShop() {
  const visits: Visit[] = []
  const pictures: string[] = []
  const server = createServer((request, response) => answer(request, response, { visits, pictures }))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  return {
    address,
    /** Addresses of this shop for the launcher's global edition. */
    addresses: {
      boothShop: address,
      etsyShop: `${address}items/mochi`,
      englishGuide: `${address}guide/en`,
      japaneseGuide: `${address}guide/ja`,
    },
    visits,
    /** Images requested by pages. A request shows that the page was loaded. */
    pictures,
    async stop() {
      // Requests to `silent` are never answered, so their connections stay open, and `close` would
      // wait for them.
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
    },
  }
}

interface Seen {
  readonly visits: Visit[]
  readonly pictures: string[]
}

function answer(request: IncomingMessage, response: ServerResponse, { visits, pictures }: Seen): void {
  const { pathname } = new URL(request.url ?? '/', 'http://shop')
  const [, first = '', name = ''] = pathname.split('/')
  if (first === 'silent') return
  if (first === 'gone') return void request.socket.destroy()
  if (first === 'pictures') {
    // Noted before the file is looked up, so requests for missing pictures are listed too.
    pictures.push(name)
    return void sendPicture(response, name)
  }
  if (first === 'favicon.ico') return void response.writeHead(404).end()
  // Browsers send `iframe` here for a frame, and `document` for a page in a tab or window. Refused
  // requests leave no visit and no cookie.
  if (request.headers['sec-fetch-dest'] !== 'document') return void response.writeHead(403).end('No frames')

  // Without a cookie this is 0 and the answer sets `visits=1`; a visitor who returns with
  // `visits=2` is recorded with 2 and gets `visits=3`.
  const visitsBefore = Number(/visits=(\d+)/.exec(request.headers.cookie ?? '')?.[1] ?? 0)
  visits.push({ path: pathname, visitsBefore })
  response.writeHead(200, {
    'Content-Type': 'text/html; charset=utf-8',
    'X-Frame-Options': 'DENY',
    'Content-Security-Policy': "frame-ancestors 'none'",
    'Set-Cookie': `visits=${visitsBefore + 1}; Max-Age=86400; Path=/; HttpOnly; SameSite=Strict`,
  })
  // Unknown paths get the "Not found" page with status 200, and count as visits.
  response.end(pages[first]?.(name) ?? page('Not found', '<h1>Not found</h1>'))
}

const pages: Readonly<Record<string, (name: string) => string>> = {
  '': frontPage,
  items: itemPage,
  guide: language => page('Guide', `<h1>${language === 'ja' ? 'ランチャーの使い方' : 'How to use the launcher'}</h1>`),
  // Hangs after 300 ms: the page's script never ends
  busy: () => page('Busy', '<h1>Busy</h1><script>setTimeout(() => { for (;;); }, 300)</script>'),
}

function sendPicture(response: ServerResponse, name: string): void {
  const file = insideFolder(artFolder, name)
  if (!file) return void response.writeHead(404).end()
  const image = createReadStream(file)
  // The status waits until the file is open, so that a file that can't be opened can still be
  // answered with 404.
  image.once('open', () => response.writeHead(200, { 'Content-Type': 'image/svg+xml' }))
  image.once('error', () => response.writeHead(404).end())
  image.pipe(response)
}
