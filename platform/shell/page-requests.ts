import type { Protocol } from 'devtools-protocol'
import { pageOrigin } from './browser-settings.ts'
import type { PageChannel } from './page-channel.ts'
import { type Answer, answerFile, answerPath, refusal, textAnswer } from './page-files.ts'
import { linkNames } from './page-link.ts'
import type { ProtocolSession } from './protocol.ts'
import type { SharedPictures } from './shared-pictures.ts'
import { stillPicture } from './still-picture.ts'
import { SynchronousAnswers } from './synchronous-answers.ts'

type PausedRequest = Protocol.Fetch.RequestPausedEvent

export interface PageSite {
  /** Until then nothing is answered. */
  readonly prepared: Promise<unknown>
  readonly topFrame: string
  readonly address: string
  readonly folder: string
  /** For a page that names no icon of its own. */
  readonly icon: string
  readonly contentPolicy: string
  readonly channel: PageChannel
  readonly pictures: SharedPictures
}

/** Stands in for the web server that the page's origin does not have, and keeps the window from leaving the page. */
export function answerPageRequests(page: ProtocolSession, site: PageSite): void {
  const synchronousAnswers = new SynchronousAnswers(text => site.channel.answerSynchronously(text))
  page.on('Fetch.requestPaused', async paused => {
    const { requestId } = paused
    const verdict = judge(paused, site)
    if (verdict === 'let pass') return page.tell('Fetch.continueRequest', { requestId })
    if (verdict === 'refuse') return page.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    const [{ status, contentType, body }] = await Promise.all([
      answer(paused.request, site, synchronousAnswers),
      site.prepared,
    ])
    page.tell('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: [
        { name: 'Content-Type', value: contentType },
        { name: 'X-Content-Type-Options', value: 'nosniff' },
        { name: 'Content-Security-Policy', value: site.contentPolicy },
      ],
      body: body.toString('base64'),
    })
  })
}

/** Frames may show other sites, but nothing of ours; the window itself may show nothing but the page. */
function judge({ request, frameId, resourceType }: PausedRequest, site: PageSite): 'answer' | 'refuse' | 'let pass' {
  const { origin, pathname } = new URL(request.url)
  if (frameId !== site.topFrame) return origin === pageOrigin ? 'refuse' : 'let pass'
  if (origin !== pageOrigin) return 'refuse'
  return resourceType === 'Document' && pathname !== new URL(site.address).pathname ? 'refuse' : 'answer'
}

async function answer(
  { url, postData }: Protocol.Network.Request,
  site: PageSite,
  synchronousAnswers: SynchronousAnswers,
): Promise<Answer> {
  const { pathname, searchParams } = new URL(url)
  if (pathname === linkNames.synchronousPath) return synchronousAnswers.next(postData ?? '')
  if (pathname.startsWith(linkNames.parcelPath)) {
    const piece = await site.channel.takePiece(pathname.slice(linkNames.parcelPath.length))
    if (!piece) return refusal(404, 'Already taken')
    return { ...textAnswer(piece.bytes), status: piece.isLast ? 200 : linkNames.moreToCome }
  }
  const picture = site.pictures.fileFor(pathname)
  if (picture) return answerPicture(picture, searchParams.has('moving'))
  if (pathname === '/favicon.ico') return answerFile(site.icon)
  return answerPath(site.folder, pathname)
}

async function answerPicture(file: string, mayMove: boolean): Promise<Answer> {
  const answer = await answerFile(file)
  return mayMove ? answer : { ...answer, body: stillPicture(answer.body) }
}
