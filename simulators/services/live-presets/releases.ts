import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { withArchive } from '../../../backend/archives/read-archive.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import type { Fault, Faults } from '../faults.ts'
import type { Site, Visit } from '../service.ts'
import { makeSamplePackages } from './sample-packages.ts'

/** What GitHub and Gitee tell of a release, as far as the launcher reads it. */
export interface Release {
  readonly tag_name: string
  readonly name: string
  readonly body: string
  /** Names of files among `files`. */
  readonly assets: readonly string[]
}

const repository = 'repos/launcher/launcher'
const fileServerFolder = '国内启动器资源'
const sellerNumber = '7'
const manifestName = 'manifest.json'
/** On the file servers. */
const singleManifest = 'single-package.json'

export interface CatalogueDraft extends Readonly<Record<string, unknown>> {
  readonly packageId: string
  readonly version: string
  /** Of the package, among `files`. */
  readonly fileName: string
}

/**
 * The code hosts with the maker's releases, and his file servers. One release carries the catalogue of live presets and
 * their packages; the file servers have one package beside its own manifest.
 */
export class Releases {
  /** The newest first. */
  releases: readonly Release[] = []
  /** By name. Tests may put in others. */
  readonly files = new Map<string, Buffer>()
  /** Zero sends as fast as it can. */
  bytesPerSecond = 0
  /** What was asked for: the file's name and the first byte. */
  readonly sent: { readonly fileName: string; readonly from: number }[] = []
  readonly #faults: Faults
  #ready: Promise<void> | undefined

  constructor(faults: Faults) {
    this.#faults = faults
  }

  /** Settings that lead the launcher here. */
  addressesAt(origin: string): Readonly<Record<string, string>> {
    return {
      globalReleaseApi: `${origin}/github/${repository}`,
      globalReleasePages: `${origin}/github/launcher/launcher`,
      cnReleaseApi: `${origin}/gitee/api/v5/${repository}`,
      cnReleasePages: `${origin}/gitee/launcher/launcher`,
      fileServerPrimary: `${origin}/file-server`,
      fileServerFallback: `${origin}/file-server-2`,
      sellerNumber,
    }
  }

  readonly site: Site = {
    github: visit => this.#tellReleases(visit),
    gitee: visit => this.#tellReleases(visit),
    download: visit => this.#sendFile(visit, nameIn(visit)),
    'file-server': visit => this.#sendFromFileServer(visit),
    'file-server-2': visit => this.#sendFromFileServer(visit),
  }

  /** Packages are made when somebody first asks for them. */
  ready(): Promise<void> {
    this.#ready ??= this.#makeSamples()
    return this.#ready
  }

  /** Publishes other packages: the catalogue lists what is given, with true digests unless it says otherwise. */
  publish(packages: readonly CatalogueDraft[]): void {
    const listed = packages.map(({ fileName, ...offer }) => {
      const sha256 = createHash('sha256')
        .update(this.files.get(fileName) ?? '')
        .digest('hex')
      return { enabled: true, sha256, downloadUrl: `./${encodeURIComponent(fileName)}`, ...offer }
    })
    const catalogue = { schema: 'official_live_preset_catalog', version: '1', packages: listed }
    this.files.set(manifestName, Buffer.from(JSON.stringify(catalogue, null, 2)))
  }

  async #makeSamples(): Promise<void> {
    const folder = mkdtempSync(path.join(os.tmpdir(), 'releases-'))
    try {
      const samples = await makeSamplePackages(folder)
      const drafts = samples.map(({ file, ...offer }) => ({ ...offer, fileName: path.basename(file) }))
      for (const { file } of samples) this.files.set(path.basename(file), readFileSync(file))
      this.publish(drafts)
      const [first] = samples
      const manifest = first && (await withArchive(first.file, archive => archive.readText(manifestName)))
      this.files.set(singleManifest, Buffer.from(manifest ?? ''))
      const assets = [manifestName, ...drafts.map(({ fileName }) => fileName)]
      this.releases = [
        { tag_name: 'v2.5.0', name: '2.5.0', body: '', assets: [] },
        { tag_name: 'live-presets', name: 'Live presets', body: '', assets },
      ]
    } finally {
      rmSync(folder, { recursive: true })
    }
  }

  async #tellReleases(visit: Visit): Promise<void> {
    const fault = this.#faults.take('releases')
    if (await isSpoilt(fault, visit)) return
    await this.ready()
    const { address, response } = visit
    const told = this.releases.map(({ assets, ...release }) => ({
      ...release,
      assets: assets.map(name => ({
        name,
        browser_download_url: `${address.origin}/download/${release.tag_name}/${encodeURIComponent(name)}`,
      })),
    }))
    const answer = address.pathname.endsWith('/latest') ? told[0] : told
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(answer))
  }

  async #sendFromFileServer(visit: Visit): Promise<void> {
    const [, , folder, name] = decodeURIComponent(visit.address.pathname).split('/')
    const served: Readonly<Record<string, string>> = {
      [manifestName]: singleManifest,
      [`creator_${sellerNumber}_official_live_presets.zip`]: 'stage_shows.zip',
    }
    await this.#sendFile(visit, folder === fileServerFolder ? (served[name ?? ''] ?? '') : '')
  }

  /** Faults go by the names `catalogue` and `packages`. */
  async #sendFile(visit: Visit, fileName: string): Promise<void> {
    await this.ready()
    const isCatalogue = fileName.endsWith('.json')
    const fault = this.#faults.take(isCatalogue ? 'catalogue' : 'packages')
    if (await isSpoilt(fault, visit)) return
    const { request, response } = visit
    const file = this.files.get(fileName)
    if (!file) return void response.writeHead(404).end()
    const content = fault?.kind === 'damage' ? damaged(file) : file
    const mark = `"${createHash('sha256').update(file).digest('hex')}"`
    const isSame = [undefined, mark].includes(request.headers['if-range'] as string | undefined)
    const from = isSame ? Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0) : 0
    this.sent.push({ fileName, from })
    if (from > 0 && from >= content.length) {
      return void response.writeHead(416, { 'Content-Range': `bytes */${content.length}` }).end()
    }
    response.writeHead(from > 0 ? 206 : 200, {
      'Content-Type': isCatalogue ? 'application/json' : 'application/zip',
      'Content-Length': content.length - from,
      ETag: mark,
      ...(from > 0 ? { 'Content-Range': `bytes ${from}-${content.length - 1}/${content.length}` } : {}),
    })
    const end = fault?.kind === 'cut' ? Math.floor((content.length * fault.percent) / 100) : content.length
    for await (const piece of this.#pieces(content.subarray(from, end))) response.write(piece)
    if (end === content.length) return void response.end()
    // what has not been read when a connection breaks is lost
    await delay(200)
    response.socket?.destroySoon()
  }

  async *#pieces(content: Buffer): AsyncGenerator<Buffer> {
    const size = this.bytesPerSecond > 0 ? Math.ceil(this.bytesPerSecond / 10) : content.length
    for (let start = 0; start < content.length; start += size) {
      if (this.bytesPerSecond > 0) await delay(100)
      yield content.subarray(start, start + size)
    }
  }
}

/** True when there is nothing more to answer. */
async function isSpoilt(fault: Fault | undefined, { response }: Visit): Promise<boolean> {
  if (fault?.kind === 'slow') await delay(fault.milliseconds)
  if (fault?.kind === 'broken') response.writeHead(fault.status).end('<h1>Out of order</h1>')
  if (fault?.kind === 'lie') response.writeHead(200).end(JSON.stringify(fault.members))
  return fault !== undefined && ['silent', 'broken', 'lie'].includes(fault.kind)
}

function nameIn({ address }: Visit): string {
  return decodeURIComponent(address.pathname.split('/').at(-1) ?? '')
}

function damaged(content: Buffer): Buffer {
  const copy = Buffer.from(content)
  const middle = copy.length >> 1
  copy[middle] = (copy[middle] ?? 0) ^ 255
  return copy
}
