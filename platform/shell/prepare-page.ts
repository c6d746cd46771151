import type { Browser } from './browser.ts'
import { pageOrigin } from './browser-settings.ts'
import { linkNames } from './page-link.ts'

/** All of this must be in force before the launcher's page loads: a command still under way then would miss it. */
export async function preparePage(browser: Browser): Promise<Browser> {
  const { page } = browser
  await Promise.all([
    page.send('Page.enable'),
    page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: linkNames.postBinding }),
    page.send('Runtime.addBinding', { name: linkNames.openBinding }),
    page.send('Fetch.enable', {
      patterns: [{ urlPattern: `${pageOrigin}/*` }, { urlPattern: '*', resourceType: 'Document' }],
    }),
  ])
  return browser
}
