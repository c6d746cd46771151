import path from 'node:path'
import { startWebShop } from '../web-shop/index.ts'
import { Accounts } from './accounts.ts'
import { Faults } from './faults.ts'
import { startFilingSite } from './filing/index.ts'
import { FreeModels } from './free-models.ts'
import { Letters } from './letters.ts'
import { Releases } from './live-presets/releases.ts'
import { MailCodes } from './mail-codes.ts'
import { Memory } from './memory.ts'
import { ModelCopies } from './model-copies.ts'
import { ModelFiles } from './model-files.ts'
import { serve } from './server.ts'
import type { Service } from './service.ts'
import { Shop } from './shop.ts'
import { siteOf } from './site.ts'
import { startV1Hosts } from './v1-hosts.ts'

export type SimulatedServices = Awaited<ReturnType<typeof startServices>>

/** Starts the maker's web services on this computer. With a folder they go on where they were left there. */
export async function startServices({ folder }: { readonly folder: string | null } = { folder: null }) {
  const memory = new Memory(folder && path.join(folder, 'services.json'))
  const faults = new Faults()
  const codes = new MailCodes()
  const files = new ModelFiles(faults)
  const accounts = new Accounts(memory, codes)
  const letters = new Letters(memory, codes)
  const shop = new Shop({ memory, codes, accounts, letters, files })
  const services: Readonly<Record<string, Service>> = {
    account: accounts,
    shop,
    letters,
    'free-models': new FreeModels(files),
    models: new ModelCopies(files),
  }

  const releases = new Releases(faults)
  const site = { ...siteOf({ codes, accounts, shop, letters, files }), ...releases.site }
  const webShop = await startWebShop()
  const v1Hosts = await startV1Hosts()
  const { server, origin } = await serve({ services, site, faults, onChange: () => memory.save() })
  const filing = await startFilingSite()
  const settings = Object.entries(services).flatMap(([name, service]) =>
    service.settings.map(setting => [setting, `${origin}/${name}`] as const),
  )
  return {
    origin,
    /** Leads the launcher here. */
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
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
    },
  }
}
