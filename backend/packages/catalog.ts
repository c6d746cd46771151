import * as v from 'valibot'
import { openAddress } from '../../platform/web-request.ts'
import { isTooLarge, listOf, text } from '../../shared/outside-records.ts'
import { firstFilledText } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { shortAnswer } from '../../shared/short-answer.ts'
import { packageAddress } from '../downloads/package-address.ts'
import { ActionFailure } from '../failures.ts'
import { packageManifest } from './manifest.ts'
import { defaultCatalogues, packageUrlBeside } from './sources.ts'

/** Reads an entry of any catalogue version: the same members have had several names. */
export const catalogEntry = v.pipe(
  v.looseObject({ version: text, title: text, enabled: v.fallback(v.boolean(), true) }),
  v.transform(({ packageId, package_id, id, sha256, hash, downloadUrl, download_url, url, ...others }) => ({
    ...others,
    packageId: firstFilledText(packageId, package_id, id),
    sha256: firstFilledText(sha256, hash).toLowerCase(),
    downloadUrl: firstFilledText(downloadUrl, download_url, url),
  })),
  v.check(({ packageId }) => packageId !== ''),
)

export type CatalogEntry = Readonly<v.InferOutput<typeof catalogEntry>>

const catalogSchema = v.object({
  schema: text,
  version: v.fallback(v.union([v.string(), v.number()]), ''),
  packages: v.fallback(v.array(v.unknown()), []),
})

export interface Catalogue {
  readonly schema: string
  readonly version: string | number
  readonly catalogUrl: string
  readonly packages: readonly CatalogEntry[]
  /**
   * True if packages that the catalogue lacks are no longer published. A file server's manifest names only one package,
   * and a damaged entry can be any package.
   */
  readonly isComplete: boolean
}

export const catalogRequest = v.object({
  timeout: v.fallback(v.number(), 20),
  catalogUrl: text,
  /** Addresses of the package, used if the catalogue at `catalogUrl` doesn't give one. */
  packageAssetUrls: listOf(v.string()),
  fallbackUrls: listOf(v.string()),
  includeDefaultCatalogFallback: v.fallback(v.boolean(), true),
})
export type CatalogRequest = Readonly<v.InferOutput<typeof catalogRequest>>

/** Tries the catalogue addresses in order and returns the first catalogue that can be read. */
export async function readCatalog(request: CatalogRequest, log: (text: string) => void): Promise<Catalogue> {
  const further = request.includeDefaultCatalogFallback ? defaultCatalogues() : []
  const addresses = new Set([request.catalogUrl, ...request.fallbackUrls, ...further].filter(Boolean))
  for (const address of addresses) {
    try {
      const isOfRelease = address === request.catalogUrl
      const archiveAddress = isOfRelease ? request.packageAssetUrls[0] : undefined
      return await readCatalogAt(address, archiveAddress, isOfRelease, request.timeout * 1000)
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

async function readCatalogAt(
  address: string,
  archiveAddress: string | undefined,
  isOfRelease: boolean,
  timeoutMs: number,
): Promise<Catalogue> {
  const body = await openAddress(address, { addressOf: packageAddress }, AbortSignal.timeout(timeoutMs))
  const content: unknown = JSON.parse(await shortAnswer({ body }, maxCatalogBytes))
  if (isTooLarge(content)) throw new Error('The catalogue offers more than anybody could use')
  const onlyArchive = (packageId: string) => archiveAddress ?? packageUrlBeside(address, packageId)
  const manifest = v.safeParse(packageManifest, content)
  if (manifest.success) {
    const { schema, packageId, version, title } = manifest.output
    const single = { packageId, version, title, sha256: '', enabled: true, downloadUrl: onlyArchive(packageId) }
    return { schema, version, catalogUrl: address, packages: [single], isComplete: isOfRelease }
  }
  const { packages: entries, ...described } = v.parse(catalogSchema, content)
  const packages = v.parse(listOf(catalogEntry), entries)
  const offers = packages.map(offer => {
    const unnamed = entries.length === 1 ? onlyArchive(offer.packageId) : ''
    return { ...offer, downloadUrl: absoluteAddress(offer.downloadUrl, address) || unnamed }
  })
  return { ...described, catalogUrl: address, packages: offers, isComplete: packages.length === entries.length }
}

const maxCatalogBytes = 32 * 1024 ** 2

/**
 * Returns the full address, or an empty text. A catalogue from the web can't point to an `http:` server, such as one on
 * this computer.
 */
function absoluteAddress(address: string, base: string): string {
  const url = address === '' ? null : URL.parse(address, base)
  return url && (url.protocol === 'https:' || base.startsWith('http:')) ? url.href : ''
}
