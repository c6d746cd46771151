/*
 * Answers the requests that the browser pauses for the launcher's page. Each one is let pass,
 * refused or answered, and an answer comes from the page's channel, a shared image, the icon or
 * the page's folder. The requests share one `SynchronousAnswers`, which keeps the rest of a long
 * answer, so its chunks must be fetched one after another. The listener must be in place before
 * `Fetch.enable` takes effect, since a paused request hangs until somebody decides about it.
 */
import type { Protocol } from 'devtools-protocol'
import { isTooLargeToShow } from '../image-size.ts'
import { pageOrigin } from './browser-settings.ts'
import type { PageChannel } from './page-channel.ts'
import { type Answer, answerFile, answerPath, refusal, textAnswer } from './page-files.ts'
import { linkNames } from './page-link.ts'
import type { ProtocolSession } from './protocol.ts'
import type { SharedImages } from './shared-images.ts'
import { stillImage } from './still-image.ts'
import { SynchronousAnswers } from './synchronous-answers.ts'

type PausedRequest = Protocol.Fetch.RequestPausedEvent

export interface PageSite {
  /** Requests of the page wait until this has resolved. */
  readonly prepared: Promise<unknown>
  readonly topFrame: string
  readonly address: string
  readonly folder: string
  /** Path of the window's icon, for a page that names none. */
  readonly icon: string
  readonly contentPolicy: string
  readonly channel: PageChannel
  readonly images: SharedImages
}

/** Answers the page's requests, since its origin has no web server, and keeps the window from leaving the page. */
export function answerPageRequests(page: ProtocolSession, site: PageSite): void {
  const synchronousAnswers = new SynchronousAnswers(text => site.channel.answerSynchronously(text))
  page.on('Fetch.requestPaused', async paused => {
    const { requestId } = paused
    const decision = decide(paused, site)
    if (decision === 'let pass') return page.sendAndForget('Fetch.continueRequest', { requestId })
    if (decision === 'refuse') return page.sendAndForget('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    // The answer is worked out at once and only the reply waits for `prepared`, so a synchronous
    // request reaches the channel even while that is pending.
    const [{ status, contentType, body }] = await Promise.all([
      answer(paused.request, site, synchronousAnswers),
      site.prepared,
    ])
    page.sendAndForget('Fetch.fulfillRequest', {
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

/**
 * Decides about a request. Frames may show other sites but no files of the launcher; the window itself may show only
 * the launcher's page.
 */
function decide({ request, frameId, resourceType }: PausedRequest, site: PageSite): 'answer' | 'refuse' | 'let pass' {
  const { origin, pathname } = new URL(request.url)
  if (frameId !== site.topFrame) return origin === pageOrigin ? 'refuse' : 'let pass'
  // `preparePage` pauses foreign addresses only for documents, so this stops the window from
  // navigating away, not the page from loading a foreign image.
  if (origin !== pageOrigin) return 'refuse'
  // Only paths are compared, so the page may load with a different query. Scripts and styles
  // aren't documents and get an answer at any path.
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
    const chunk = await site.channel.nextChunk(pathname.slice(linkNames.parcelPath.length))
    if (!chunk) return refusal(404, 'Already taken')
    // The status tells the page whether to ask again: 200 comes with the last chunk,
    // `partialStatus` with those before it.
    return { ...textAnswer(chunk.bytes), status: chunk.isLast ? 200 : linkNames.partialStatus }
  }
  const image = site.images.fileFor(pathname)
  // The mere presence of `moving` counts, so `?moving=0` keeps the animation too.
  if (image) return answerImage(image, searchParams.has('moving'))
  if (pathname === '/favicon.ico') return answerFile(site.icon)
  return answerPath(site.folder, pathname)
}

async function answerImage(file: string, mayBeAnimated: boolean): Promise<Answer> {
  // A file whose size can't be determined counts as too large, so the page gets a 404 instead of
  // no reply.
  if (await isTooLargeToShow(file).catch(() => true)) return refusal(404, 'Not a picture that the page can show')
  const answer = await answerFile(file)
  return mayBeAnimated ? answer : { ...answer, body: stillImage(answer.body) }
}
