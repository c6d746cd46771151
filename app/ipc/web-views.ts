import type { WebView } from '../../platform/shell/types.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { failure, type Result } from '../../shared/results.ts'
import { registerHandlers } from '../bridge/host.ts'
import { webViewRequests } from '../bridge/web-views.ts'
import { webViews } from '../lib/web-views.ts'

const screenshotTimeout = { milliseconds: 2000, error: () => new Error('The page hangs') }

export function register(): void {
  registerHandlers(webViewRequests, {
    webViewOpen: site =>
      answer(async () => {
        const { id, state } = await webViews.open(site)
        return { id, state }
      }),
    webViewLoad: (id, address) => act(id, view => view.load(address)),
    webViewGo: (id, where) =>
      act(id, view => {
        if (where === 'reload') return view.reload()
        return where === 'back' ? view.goBack() : view.goForward()
      }),
    webViewDeleteCookies: partition =>
      answer(async () => {
        await webViews.deleteCookies(partition)
        return {}
      }),
    webViewPlace: (id, place) => act(id, view => view.place(place)),
    webViewPicture: id =>
      answer(async () => {
        const picture = await withTimeLimit(viewOf(id).screenshot(), screenshotTimeout)
        return { picture: `data:image/jpeg;base64,${Buffer.from(picture).toString('base64')}` }
      }),
    webViewClick: (id, x, y) =>
      act(id, async view => {
        await view.focus()
        await view.click(x, y)
      }),
  })
}

function act(id: number, step: (view: WebView) => unknown): Promise<Result> {
  return answer(async () => {
    await step(viewOf(id))
    return {}
  })
}

function viewOf(id: number): WebView {
  const view = webViews.get(id)
  if (!view) throw new Error('This view is closed')
  return view
}

async function answer<Members extends object>(find: () => Promise<Members>): Promise<Result | (Result & Members)> {
  try {
    return { success: true, ...(await find()) }
  } catch (error) {
    return failure(error)
  }
}
