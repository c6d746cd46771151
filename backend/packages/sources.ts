import * as v from 'valibot'
import { text } from '../../shared/outside-records.ts'

/** Addresses of the maker's file servers. The page is built with the same setting. */
const addresses = v.object({ fileServerPrimary: text, fileServerFallback: text, sellerNumber: text })

const releaseFolder = encodeURIComponent('国内启动器资源')

/**
 * Returns the catalogues on the file servers, for when the caller's own addresses fail. The primary server comes first.
 */
export function defaultCatalogues(): readonly string[] {
  const { fileServerPrimary, fileServerFallback } = configured()
  return [fileServerPrimary, fileServerFallback].filter(Boolean).map(base => `${base}/${releaseFolder}/manifest.json`)
}

/** Returns the address of the single package beside a file server's manifest. Its name never changes. */
export function packageUrlBeside(manifestAddress: string, packageId: string): string {
  const { sellerNumber } = configured()
  const name = sellerNumber ? `creator_${sellerNumber}_official_live_presets` : packageId
  return new URL(`${encodeURIComponent(name)}.zip`, manifestAddress).href
}

function configured(): v.InferOutput<typeof addresses> {
  const setting = v.safeParse(v.pipe(v.string(), v.parseJson(), addresses), process.env.LAUNCHER_ADDRESSES ?? '{}')
  return setting.success ? setting.output : { fileServerPrimary: '', fileServerFallback: '', sellerNumber: '' }
}
