import type { WebView } from '../../platform/shell/types.ts'
import { ExclusiveGate } from '../../shared/async/exclusive-gate.ts'
import type { WebSite } from '../bridge/web-views.ts'
import { openInSystem } from './external-links.ts'
import { navigationRules } from './report-navigation.ts'
import { sendToPage, state } from './shared.ts'

const open = new Map<string, WebView>()
/** Keep a view from opening while the cookies of its store are being deleted, by partition. */
const gates = new Map<string, ExclusiveGate>()

/** Websites that the page shows, by the ids that the page knows. */
export const webViews = {
  get: (id: number): WebView | undefined => [...open.values()].find(view => view.id === id),

  /** A store can be used by one view only. After a reload, the page gets the view that is already open. */
  open: (site: WebSite): Promise<WebView> =>
    gateOf(site.partition).run(async () => open.get(site.partition) ?? openView(site)),

  /** Signs the user out of a website, also while it is closed. */
  deleteCookies: (partition: string): Promise<void> =>
    gateOf(partition).run(async () => {
      const view = open.get(partition)
      if (!view) return state.shell?.deleteCookies(storeOf(partition))
      await view.clearCookies()
      // The page still looks signed in
      view.reload()
    }),
}

function gateOf(partition: string): ExclusiveGate {
  const gate = gates.get(partition) ?? new ExclusiveGate()
  gates.set(partition, gate)
  return gate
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
    // Websites open payment programs by such addresses, for example
    else void openInSystem(wanted)
  })
  return view
}

function storeOf(partition: string): string {
  const [, store] = /^persist:([a-z0-9-]+)$/.exec(partition) ?? []
  if (!store) throw new Error(`No such store: ${partition}`)
  return store
}
