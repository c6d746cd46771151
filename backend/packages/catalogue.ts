/*
 * Fetches a catalogue of packages and brings it into one shape, whichever generation of member
 * names it uses. readCatalogue goes through the addresses in order, and readOne downloads and
 * checks one of them; the first that succeeds ends the search. An address can answer with a full
 * list or with the manifest of a single package, which becomes a list of one. A failed address is
 * logged and the next one is tried, so the final failure means that none was left.
 */
import * as v from 'valibot'
import { isBoundless, listOf, text } from '../../shared/outside-records.ts'
import { firstFilledText } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { shortAnswer } from '../../shared/short-answer.ts'
import { openAddress, packageAddress } from '../downloads/web.ts'
import { ActionFailure } from '../vts/errors.ts'
import { packageManifest } from './manifest.ts'
import { defaultCatalogues, packageBeside } from './sources.ts'

/** Several generations of catalogues have named the same things differently. */
const entry = v.pipe(
  v.looseObject({ version: text, title: text, enabled: v.fallback(v.boolean(), true) }),
  v.transform(({ packageId, package_id, id, sha256, hash, downloadUrl, download_url, url, ...others }) => ({
    ...others,
    packageId: firstFilledText(packageId, package_id, id),
    sha256: firstFilledText(sha256, hash).toLowerCase(),
    downloadUrl: firstFilledText(downloadUrl, download_url, url),
  })),
  v.check(({ packageId }) => packageId !== ''),
)

export const catalogueEntry = entry
export type CatalogueEntry = Readonly<v.InferOutput<typeof entry>>

const list = v.object({
  schema: text,
  version: v.fallback(v.union([v.string(), v.number()]), ''),
  packages: listOf(entry),
})

export interface Catalogue {
  readonly schema: string
  readonly version: string | number
  readonly catalogUrl: string
  readonly packages: readonly CatalogueEntry[]
  /** Whether packages that it lacks are published no more. A file server tells of a single one. */
  readonly isComplete: boolean
}

export const catalogueRequest = v.object({
  timeout: v.fallback(v.number(), 20),
  catalogUrl: text,
  /** Where the package of that catalogue lies, when the catalogue does not say so itself. */
  packageAssetUrls: listOf(v.string()),
  fallbackUrls: listOf(v.string()),
  includeDefaultCatalogFallback: v.fallback(v.boolean(), true),
})
export type CatalogueRequest = Readonly<v.InferOutput<typeof catalogueRequest>>

/** Reads the first catalogue that can be read. */
export async function readCatalogue(request: CatalogueRequest, log: (text: string) => void): Promise<Catalogue> {
  const further = request.includeDefaultCatalogFallback ? defaultCatalogues() : []
  // The set keeps the first place of an address that is given twice, so none is tried again, and
  // the filter drops empty ones. Without a catalogUrl the search begins at the fallbacks.
  const addresses = new Set([request.catalogUrl, ...request.fallbackUrls, ...further].filter(Boolean))
  for (const address of addresses) {
    try {
      // The archive address in the request belongs to catalogUrl alone, so a fallback catalogue
      // must not get it.
      const isOfRelease = address === request.catalogUrl
      const archiveAddress = isOfRelease ? request.packageAssetUrls[0] : undefined
      // The timeout is in seconds and starts anew for each address: the default of 20 becomes
      // 20,000 ms, so three silent addresses can take a minute.
      const catalogue = await readOne(address, archiveAddress, request.timeout * 1000)
      return { ...catalogue, isComplete: isOfRelease || catalogue.isComplete }
    } catch (error) {
      log(`[catalogue] ${URL.parse(address)?.host}: ${errorText(error)}`)
    }
  }
  throw new ActionFailure({
    zh: '无法读取官方直播预设目录，请检查网络后重试',
    en: 'The catalogue of live presets cannot be read; check your connection and try again',
    ja: 'ライブプリセットのカタログを読み取れません。接続を確認してもう一度お試しください',
  })
}

async function readOne(address: string, archiveAddress: string | undefined, patience: number): Promise<Catalogue> {
  const response = await openAddress(packageAddress(address), {}, AbortSignal.timeout(patience))
  const content: unknown = JSON.parse(await shortAnswer(response, longestCatalogue))
  if (isBoundless(content)) throw new Error('The catalogue offers more than anybody could use')
  const onlyArchive = (packageId: string) => archiveAddress ?? packageBeside(address, packageId)
  // A failed check doesn't throw here, so that content which is no manifest can still be read as a
  // list.
  const manifest = v.safeParse(packageManifest, content)
  if (manifest.success) {
    const { schema, packageId, version, title } = manifest.output
    const single = { packageId, version, title, sha256: '', enabled: true, downloadUrl: onlyArchive(packageId) }
    return { schema, version, catalogUrl: address, packages: [single], isComplete: false }
  }
  const { packages, ...described } = v.parse(list, content)
  const offers = packages.map(offer => {
    // Only a list of one may borrow this address. Among several packages nobody could tell which
    // one the archive belongs to, so there an offer without its own address stays empty.
    const unnamed = packages.length === 1 ? onlyArchive(offer.packageId) : ''
    return { ...offer, downloadUrl: absolute(offer.downloadUrl, address) || unnamed }
  })
  return { ...described, catalogUrl: address, packages: offers, isComplete: true }
}

const longestCatalogue = 32 * 1024 ** 2

/** Empty where there is none. A server on the web has no business with programs on this computer. */
function absolute(address: string, base: string): string {
  const url = address === '' ? null : URL.parse(address, base)
  // Under an https catalogue, the relative address "a.zip" resolves to https and is kept, while an
  // address with the http or file scheme becomes empty.
  return url && (url.protocol === 'https:' || base.startsWith('http:')) ? url.href : ''
}
