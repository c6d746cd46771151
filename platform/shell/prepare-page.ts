import { pageOrigin } from './browser-settings.ts'
import { linkNames } from './page-link.ts'
import type { ProtocolSession } from './protocol.ts'

/** Wait for all these commands before the launcher's page is loaded: one that is still under way would miss it. */
export function preparePage(page: ProtocolSession): Promise<unknown> {
  return Promise.all([
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: linkNames.postBinding }),
    page.send('Runtime.addBinding', { name: linkNames.partBinding }),
    page.send('Runtime.addBinding', { name: linkNames.openBinding }),
    page.send('Fetch.enable', {
      patterns: [{ urlPattern: `${pageOrigin}/*` }, { urlPattern: '*', resourceType: 'Document' }],
    }),
  ])
}
