import type { TemplateResult } from 'lit-html'
import { isSet } from '../../config/addresses.ts'
import { pageContainer } from '../../js/page-containers.ts'
import type { PageId } from '../../js/page-definitions.ts'
import { ensureLazyWebview, type LazyWebview, type WebviewOptions } from '../../utils/lazy-webview.ts'
import { showView } from '../show-view.ts'

interface SitePage {
  readonly page: PageId
  readonly address: string
  /** Id of the place that `view` draws for the site. */
  readonly placeId: string
  readonly partition: WebviewOptions['partition']
  /** Drawn again whenever the site has got on. */
  view(webview: LazyWebview | null): TemplateResult
}

/** Draws a page around a web site. Null when this build does not know where the site is. */
export function showSite({ page, address, placeId, partition, view }: SitePage): LazyWebview | null {
  let webview: LazyWebview | null = null
  const redraw = showView(pageContainer(page), () => view(webview), 'window')
  if (!isSet(address)) return null
  webview = ensureLazyWebview(placeId, { src: address, partition, allowpopups: true })
  webview?.addEventListener('statechange', redraw)
  redraw()
  return webview
}
