import type { WebView } from '../../platform/shell/types.ts'
import { SingleFlightByKey } from '../../shared/async/single-flight.ts'
import type { WebSite } from '../bridge/web-views.ts'
import { openInSystem } from './external-links.ts'
import { navigationRules } from './report-navigation.ts'
import { sendToPage, state } from './shared.ts'

const open = new Map<string, WebView>()
const opening = new SingleFlightByKey<WebView>()

/** The foreign sites that the launcher shows, by the numbers that its page knows. */
export const webViews = {
  get: (id: number): WebView | undefined => [...open.values()].find(view => view.id === id),

  /** A store can serve one view only, so a page that was loaded anew gets the one that is there. */
  open: async (site: WebSite): Promise<WebView> =>
    open.get(site.partition) ?? opening.run(site.partition, () => openView(site)),
}

async function openView({ partition, address, popups }: WebSite): Promise<WebView> {
  if (!state.shell) throw new Error('The launcher has no window')
  const view = await state.shell.openView({ address, store: storeOf(partition), popups, rules: navigationRules })
  const { id } = view
  open.set(partition, view)
  view.on('changed', now => sendToPage('web-view', { id, state: now }))
  view.on('closed', () => open.delete(partition))
  view.on('popup', wanted => {
    if (/^https?:/i.test(wanted)) sendToPage('web-view', { id, popup: wanted })
    // payment programs, for one, are called that way
    else void openInSystem(wanted)
  })
  return view
}

function storeOf(partition: string): string {
  const [, store] = /^persist:([a-z0-9-]+)$/.exec(partition) ?? []
  if (!store) throw new Error(`No such store: ${partition}`)
  return store
}
