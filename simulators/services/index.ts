/*
 * Starts the simulated services together and returns their addresses, the objects behind them and
 * a way to stop them. Storage, mail codes, faults and model files are created first, because the
 * services share these instances. The main server gets its address before the environment
 * variables are built from it.
 */
import path from 'node:path'
import { startWebShop } from '../web-shop/index.ts'
import { Accounts } from './accounts.ts'
import { Faults } from './faults.ts'
import { startFilingSite } from './filing/index.ts'
import { FreeModels } from './free-models.ts'
import { Letters } from './letters.ts'
import { Releases } from './live-presets/releases.ts'
import { MailCodes } from './mail-codes.ts'
import { ModelCopies } from './model-copies.ts'
import { ModelFiles } from './model-files.ts'
import { serve } from './server.ts'
import type { Service } from './service.ts'
import { ServiceStorage } from './service-storage.ts'
import { Shop } from './shop.ts'
import { siteOf } from './site.ts'
import { startV1Hosts } from './v1-hosts.ts'

export type SimulatedServices = Awaited<ReturnType<typeof startServices>>

/** Starts the simulated web services. With a folder they store their state there. */
export async function startServices({ folder }: { readonly folder: string | null } = { folder: null }) {
  const storage = new ServiceStorage(folder && path.join(folder, 'services.json'))
  const faults = new Faults()
  const codes = new MailCodes()
  const files = new ModelFiles(faults)
  const accounts = new Accounts(storage, codes)
  const letters = new Letters(storage, codes)
  const shop = new Shop({ memory: storage, codes, accounts, letters, files })
  // The keys become the first part of the path in each service's address, so renaming one changes
  // the environment variables below.
  const services: Readonly<Record<string, Service>> = {
    account: accounts,
    shop,
    letters,
    'free-models': new FreeModels(files),
    models: new ModelCopies(files),
  }

  const releases = new Releases(faults)
  // Entries of the releases win over those of `siteOf` with the same key.
  const site = { ...siteOf({ codes, accounts, shop, letters, files }), ...releases.site }
  const webShop = await startWebShop()
  const v1Hosts = await startV1Hosts()
  const { server, origin } = await serve({ services, site, faults, onChange: () => storage.save() })
  const filing = await startFilingSite()
  // Pairs each setting with its service's address: `QUOREL_FREE_MODEL_SERVICE` gets the origin
  // followed by `/free-models`.
  const settings = Object.entries(services).flatMap(([name, service]) =>
    service.settings.map(setting => [setting, `${origin}/${name}`] as const),
  )
  // In `LAUNCHER_ADDRESSES` later entries win, so addresses from the web shop replace the two shop
  // origins above them where the keys agree.
  return {
    origin,
    /** Environment variables with the addresses of these services. */
    environment: {
      ...Object.fromEntries(settings),
      ...filing.environment,
      LAUNCHER_ADDRESSES: JSON.stringify({
        shopWebOrigin: origin,
        shopFileOrigin: origin,
        ...webShop.addresses,
        filingOrigin: filing.origin,
        filingGuide: `${origin}/guides/filing`,
        companionGuide: `${origin}/guides/companion`,
        streamerIdPicture: `${origin}/pictures/streamer-id-guide.svg`,
        ...releases.addressesAt(origin),
        v1Releases: v1Hosts.addresses,
      }),
    },
    faults,
    codes,
    files,
    accounts,
    shop,
    letters,
    releases,
    webShop,
    v1Hosts,
    filing: filing.site,
    async stop() {
      await Promise.all([webShop.stop(), v1Hosts.stop(), filing.stop()])
      // `close` waits for open connections to end, so they are cut first; a long request could
      // otherwise hold up the stop.
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
    },
  }
}
