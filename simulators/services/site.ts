/*
 * Builds the table of page handlers that the server looks up by the first part of the path. The
 * handlers read the shop, the letters and the mails directly and put the HTML together from text,
 * so values from requests are escaped before they go in. The payment page and the desk also accept
 * POST requests, which act on the same objects that the pages show.
 */
import { createReadStream } from 'node:fs'
import path from 'node:path'
import { renderSVG } from 'uqr'
import { insideFolder } from '../../platform/files.ts'
import { artFolder } from '../vts/sample-models.ts'
import type { Accounts } from './accounts.ts'
import { drawingSite } from './drawing-site.ts'
import type { Letters } from './letters.ts'
import type { MailCodes } from './mail-codes.ts'
import type { ModelFiles } from './model-files.ts'
import type { Site, Visit } from './service.ts'
import type { Shop } from './shop.ts'

interface Parts {
  readonly codes: MailCodes
  readonly accounts: Accounts
  readonly shop: Shop
  readonly letters: Letters
  readonly files: ModelFiles
}

/** Pages and files of the web site: images, downloads, the payment page, and a control page for the demo. */
export function siteOf({ codes, accounts, shop, letters, files }: Parts): Site {
  return {
    files: visit => files.send(visit),
    pictures: sendPicture,
    guides: visit =>
      show(visit, `<h1>${visit.address.pathname.includes('filing') ? '手动填报教程' : '直播伴侣使用教程'}</h1>`),
    api: visit => accounts.useTicket(visit),
    // The cookie comes from the browser, so it is escaped before it becomes part of the page.
    ai: visit => send(visit, drawingSite(escaped(cookieOf(visit)))),
    help: visit => show(visit, '<h1>使用教程</h1>'),
    pay: visit => {
      // `/pay/123/code.svg` splits into an empty text, `pay`, `123` and `code.svg`. Any fourth
      // part asks for the QR code, which holds the address of the payment page itself.
      const [, , id = '', image] = visit.address.pathname.split('/')
      if (image) return sendCode(visit, `${visit.address.origin}/pay/${id}`)
      if (visit.request.method === 'POST') shop.pay(id)
      // The order is looked up after the payment, so the answer to the button already shows the
      // new state instead of the button.
      const order = shop.orders.find(order => order.id === id)
      if (!order) return void visit.response.writeHead(404).end()
      const isOpen = order.state === 'open'
      show(
        visit,
        `<h1>¥${order.amount.toFixed(2)}</h1>`,
        isOpen ? button(`/pay/${id}`, '支付') : `<p>${order.state}</p>`,
      )
    },
    desk: visit => {
      const [, , act = '', id = ''] = visit.address.pathname.split('/')
      if (visit.request.method === 'POST') {
        if (act === 'pay') shop.pay(id)
        if (act === 'approve') letters.approve(id)
        if (act === 'refuse') letters.refuse(id)
        // Status 303 makes the browser load the desk with GET, so reloading the page doesn't
        // repeat the decision.
        return void visit.response.writeHead(303, { Location: '/desk' }).end()
      }
      show(visit, '<h1>Desk of the simulated services</h1>', mailsOf(codes), paymentsIn(shop), reviewsIn(letters))
    },
  }
}

function mailsOf({ sent }: MailCodes): string {
  // The newest mail comes first. `toReversed` makes a copy, so the list of sent mails keeps its
  // order. Notices without a code get an empty bold element.
  const rows = sent
    .toReversed()
    .map(({ to, subject, code }) => `${escaped(to)}: ${escaped(subject)} <b>${code ?? ''}</b>`)
  return section('Mails', rows)
}

function paymentsIn({ orders }: Shop): string {
  const open = orders.filter(({ state }) => state === 'open')
  const rows = open.map(
    ({ id, mail, amount }) => `${escaped(mail)}: ¥${amount.toFixed(2)} ${button(`/desk/pay/${id}`, 'Pay')}`,
  )
  return section('Open payments', rows)
}

function reviewsIn({ letters }: Letters): string {
  // Letters with 0 still wait for a decision. Decided ones drop out of the list together with
  // their buttons.
  const waiting = letters.filter(({ is_auth }) => is_auth === 0)
  const rows = waiting.map(({ order_id, characterenum, streamer_name }) => {
    // The number becomes part of a path inside an attribute, so it is encoded instead of escaped.
    const id = encodeURIComponent(order_id)
    const decisions = `${button(`/desk/approve/${id}`, 'Approve')} ${button(`/desk/refuse/${id}`, 'Refuse')}`
    return `${escaped(characterenum)}, ${escaped(streamer_name ?? '')} ${decisions}`
  })
  return section('Letters under review', rows)
}

function section(title: string, rows: readonly string[]): string {
  // Without rows the joined text is empty, and the dash is shown in its place.
  return `<h2>${title}</h2>${rows.map(row => `<p>${row}</p>`).join('') || '<p>–</p>'}`
}

function button(action: string, text: string): string {
  // Both texts go into the HTML unchanged, so callers must pass an action that is already encoded.
  return `<form method="post" action="${action}" style="display: inline"><button>${text}</button></form>`
}

function show(visit: Visit, ...parts: readonly string[]): void {
  const head = '<!doctype html><meta charset="utf-8"><style>body { font: 16px sans-serif; margin: 3em }</style>'
  send(visit, head + parts.join(''))
}

/** Sends a page that can't be shown in a frame. */
function send({ response }: Visit, page: string): void {
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'X-Frame-Options': 'DENY' }).end(page)
}

function sendCode({ response }: Visit, address: string): void {
  const headers = { 'Content-Type': 'image/svg+xml', 'Cache-Control': 'no-store' }
  response.writeHead(200, headers).end(renderSVG(address))
}

function sendPicture({ address, response }: Visit): void {
  // Taking just the last part of the path drops any folders, and `insideFolder` then checks the
  // result against the art folder.
  const file = insideFolder(artFolder, path.posix.basename(address.pathname))
  if (!file) return void response.writeHead(404).end()
  const image = createReadStream(file)
  const type = file.endsWith('.svg') ? 'image/svg+xml' : 'image/png'
  // The headers wait until the file is open, because a missing file must still be able to answer
  // with 404.
  image.once('open', () => response.writeHead(200, { 'Content-Type': type }))
  image.once('error', () => response.writeHead(404).end())
  image.pipe(response)
}

function cookieOf({ request }: Visit): string {
  // `site_user=%E4%BA%91; a=1` gives 云, as the match ends at the semicolon. Without the cookie the
  // result is empty.
  return decodeURIComponent(/site_user=([^;]*)/.exec(request.headers.cookie ?? '')?.[1] ?? '')
}

function escaped(text: string): string {
  // The ampersand must be replaced first. Otherwise `<` would become `&lt;` and then `&amp;lt;`.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')
}
