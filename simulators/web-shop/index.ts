import { once } from 'node:events'
import { createReadStream } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { insideFolder } from '../../platform/files.ts'
import { artFolder } from '../vts/sample-models.ts'
import { frontPage, itemPage, page } from './pages.ts'

/** One page that somebody looked at. */
export interface Visit {
  readonly path: string
  /** How often this visitor had been here before, as the cookie says. */
  readonly visitsBefore: number
}

/** A shop as large sites have it: it refuses frames in every way there is, and remembers its visitors. */
export async function startWebShop() {
  const visits: Visit[] = []
  const pictures: string[] = []
  const server = createServer((request, response) => answer(request, response, { visits, pictures }))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  return {
    address,
    /** Lead the launcher here for all that it shows of the world outside China. */
    addresses: {
      boothShop: address,
      etsyShop: `${address}items/mochi`,
      englishGuide: `${address}guide/en`,
      japaneseGuide: `${address}guide/ja`,
    },
    visits,
    /** That pages have asked for. Whichever asks has arrived itself. */
    pictures,
    async stop() {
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
    pictures.push(name)
    return void sendPicture(response, name)
  }
  if (first === 'favicon.ico') return void response.writeHead(404).end()
  if (request.headers['sec-fetch-dest'] !== 'document') return void response.writeHead(403).end('No frames')

  const visitsBefore = Number(/visits=(\d+)/.exec(request.headers.cookie ?? '')?.[1] ?? 0)
  visits.push({ path: pathname, visitsBefore })
  response.writeHead(200, {
    'Content-Type': 'text/html; charset=utf-8',
    'X-Frame-Options': 'DENY',
    'Content-Security-Policy': "frame-ancestors 'none'",
    'Set-Cookie': `visits=${visitsBefore + 1}; Max-Age=86400; Path=/; HttpOnly; SameSite=Strict`,
  })
  response.end(pages[first]?.(name) ?? page('Not found', '<h1>Not found</h1>'))
}

const pages: Readonly<Record<string, (name: string) => string>> = {
  '': frontPage,
  items: itemPage,
  guide: language => page('Guide', `<h1>${language === 'ja' ? 'ランチャーの使い方' : 'How to use the launcher'}</h1>`),
  // its script never comes to an end
  busy: () => page('Busy', '<h1>Busy</h1><script>setTimeout(() => { for (;;); }, 300)</script>'),
}

function sendPicture(response: ServerResponse, name: string): void {
  const file = insideFolder(artFolder, name)
  if (!file) return void response.writeHead(404).end()
  const picture = createReadStream(file)
  picture.once('open', () => response.writeHead(200, { 'Content-Type': 'image/svg+xml' }))
  picture.once('error', () => response.writeHead(404).end())
  picture.pipe(response)
}
