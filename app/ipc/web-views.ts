import type { WebView } from '../../platform/shell/types.ts'
import { failure, type Result } from '../../shared/results.ts'
import { registerHandlers } from '../bridge/host.ts'
import { webViewRequests } from '../bridge/web-views.ts'
import { webViews } from '../lib/web-views.ts'

export function register(): void {
  registerHandlers(webViewRequests, {
    webViewOpen: site =>
      attempt(async () => {
        const { id, state } = await webViews.open(site)
        return { id, state }
      }),
    webViewLoad: (id, address) => withView(id, view => view.load(address)),
    webViewGo: (id, where) =>
      withView(id, view => {
        if (where === 'reload') return view.reload()
        return where === 'back' ? view.goBack() : view.goForward()
      }),
    webViewPlace: (id, place) => withView(id, view => view.place(place)),
    webViewPicture: id =>
      withView(id, async view => {
        const picture = Buffer.from(await view.picture()).toString('base64')
        return { picture: `data:image/jpeg;base64,${picture}` }
      }),
    webViewClick: (id, x, y) =>
      withView(id, async view => {
        await view.focus()
        await view.click(x, y)
      }),
  })
}

function withView<Answer extends object | void>(id: number, act: (view: WebView) => Answer | Promise<Answer>) {
  return attempt(async () => {
    const view = webViews.get(id)
    if (!view) throw new Error('This view is closed')
    return act(view)
  })
}

async function attempt<Answer extends object | void>(act: () => Promise<Answer>): Promise<Result | (Result & Answer)> {
  try {
    return { success: true, ...(await act()) }
  } catch (error) {
    return failure(error)
  }
}
