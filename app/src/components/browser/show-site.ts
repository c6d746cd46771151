import type { TemplateResult } from 'lit-html'
import { isSet } from '../../config/addresses.ts'
import { pageContainer } from '../../js/page-containers.ts'
import type { PageId } from '../../js/page-definitions.ts'
import { ensureLazyWebview, type LazyWebview, type WebviewOptions } from '../../utils/lazy-webview.ts'
import { showView } from '../show-view.ts'

interface SitePage {
  readonly page: PageId
  readonly address: string
  /** Id of the element in `view` that the site replaces. */
  readonly placeholderId: string
  readonly partition: WebviewOptions['partition']
  /** Called again whenever the state of the web view changes. */
  view(webview: LazyWebview | null): TemplateResult
}

/** Shows a page with a web site in it. Null when this build has no address for the site. */
export function showSite({ page, address, placeholderId, partition, view }: SitePage): LazyWebview | null {
  let webview: LazyWebview | null = null
  const redraw = showView(pageContainer(page), () => view(webview), 'window')
  if (!isSet(address)) return null
  webview = ensureLazyWebview(placeholderId, { src: address, partition, allowpopups: true })
  webview?.addEventListener('statechange', redraw)
  redraw()
  return webview
}
