import * as v from 'valibot'
import { text } from '../../shared/outside-records.ts'

/** Where the maker publishes the live presets. The page is built from the same setting. */
const addresses = v.object({ fileServerPrimary: text, fileServerFallback: text, sellerNumber: text })

const releaseFolder = encodeURIComponent('国内启动器资源')

/** Used when the caller's own sources fail: the file servers, the primary one first. */
export function defaultCatalogues(): readonly string[] {
  const { fileServerPrimary, fileServerFallback } = configured()
  return [fileServerPrimary, fileServerFallback].filter(Boolean).map(base => `${base}/${releaseFolder}/manifest.json`)
}

/** A file server has one package beside its manifest, under a name that never changes. */
export function packageBeside(manifestAddress: string, packageId: string): string {
  const { sellerNumber } = configured()
  const name = sellerNumber ? `creator_${sellerNumber}_official_live_presets` : packageId
  return new URL(`${encodeURIComponent(name)}.zip`, manifestAddress).href
}

function configured(): v.InferOutput<typeof addresses> {
  const setting = v.safeParse(v.pipe(v.string(), v.parseJson(), addresses), process.env.LAUNCHER_ADDRESSES ?? '{}')
  return setting.success ? setting.output : { fileServerPrimary: '', fileServerFallback: '', sellerNumber: '' }
}
