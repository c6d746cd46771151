import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { withArchive } from '../../../backend/archives/read-archive.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import type { Fault, Faults } from '../faults.ts'
import type { Site, Visit } from '../service.ts'
import { makeSamplePackages } from './sample-packages.ts'

/** A release as GitHub and Gitee describe it, with the members that the launcher reads. */
export interface Release {
  readonly tag_name: string
  readonly name: string
  readonly body: string
  /** Names of the release's files in `files`. */
  readonly assets: readonly string[]
}

const repository = 'repos/launcher/launcher'
const fileServerFolder = '国内启动器资源'
const sellerNumber = '7'
const manifestName = 'manifest.json'
/** Name of the manifest on the file servers. */
const singleManifest = 'single-package.json'

export interface CatalogueDraft extends Readonly<Record<string, unknown>> {
  readonly packageId: string
  readonly version: string
  /** Name of the package's file in `files`. */
  readonly fileName: string
}

/**
 * Simulates code hosts and file servers. A release contains the catalog of live presets and their packages; the file
 * servers have one package with its own manifest.
 */
export class Releases {
  /** All releases, newest first. */
  releases: readonly Release[] = []
  /** Files by name. Tests may add others. */
  readonly files = new Map<string, Buffer>()
  /** Download speed; 0 for no limit. */
  bytesPerSecond = 0
  /** Requested files, with the first requested byte. */
  readonly sent: { readonly fileName: string; readonly from: number }[] = []
  readonly #faults: Faults
  #ready: Promise<void> | undefined

  constructor(faults: Faults) {
    this.#faults = faults
  }

  /** Returns the launcher's addresses for these hosts. */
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
    github: visit => this.#sendReleases(visit),
    gitee: visit => this.#sendReleases(visit),
    download: visit => this.#sendFile(visit, nameIn(visit)),
    'file-server': visit => this.#sendFromFileServer(visit),
    'file-server-2': visit => this.#sendFromFileServer(visit),
  }

  /** Creates the packages at the first call. */
  ready(): Promise<void> {
    this.#ready ??= this.#makeSamples()
    return this.#ready
  }

  /** Publishes other packages. The catalog contains the given members, and the right digest unless one is given. */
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

  async #sendReleases(visit: Visit): Promise<void> {
    const fault = this.#faults.take('releases')
    if (await applyFault(fault, visit)) return
    await this.ready()
    const { address, response } = visit
    const releases = this.releases.map(({ assets, ...release }) => ({
      ...release,
      assets: assets.map(name => ({
        name,
        browser_download_url: `${address.origin}/download/${release.tag_name}/${encodeURIComponent(name)}`,
      })),
    }))
    const answer = address.pathname.endsWith('/latest') ? releases[0] : releases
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

  /** Sends a file. Faults are ordered for `catalogue` or `packages`. */
  async #sendFile(visit: Visit, fileName: string): Promise<void> {
    await this.ready()
    const isCatalogue = fileName.endsWith('.json')
    const fault = this.#faults.take(isCatalogue ? 'catalogue' : 'packages')
    if (await applyFault(fault, visit)) return
    const { request, response } = visit
    const file = this.files.get(fileName)
    if (!file) return void response.writeHead(404).end()
    const content = fault?.kind === 'damage' ? damaged(file) : file
    const etag = `"${createHash('sha256').update(file).digest('hex')}"`
    const isSame = [undefined, etag].includes(request.headers['if-range'] as string | undefined)
    const from = isSame ? Number(/^bytes=(\d+)-/.exec(request.headers.range ?? '')?.[1] ?? 0) : 0
    this.sent.push({ fileName, from })
    if (from > 0 && from >= content.length) {
      return void response.writeHead(416, { 'Content-Range': `bytes */${content.length}` }).end()
    }
    response.writeHead(from > 0 ? 206 : 200, {
      'Content-Type': isCatalogue ? 'application/json' : 'application/zip',
      'Content-Length': content.length - from,
      ETag: etag,
      ...(from > 0 ? { 'Content-Range': `bytes ${from}-${content.length - 1}/${content.length}` } : {}),
    })
    const end = fault?.kind === 'cut' ? Math.floor((content.length * fault.percent) / 100) : content.length
    for await (const chunk of this.#chunks(content.subarray(from, end))) response.write(chunk)
    if (end === content.length) return void response.end()
    // Data that the client has not read when the connection breaks would be lost
    await delay(200)
    response.socket?.destroySoon()
  }

  async *#chunks(content: Buffer): AsyncGenerator<Buffer> {
    const size = this.bytesPerSecond > 0 ? Math.ceil(this.bytesPerSecond / 10) : content.length
    for (let start = 0; start < content.length; start += size) {
      if (this.bytesPerSecond > 0) await delay(100)
      yield content.subarray(start, start + size)
    }
  }
}

/** Applies a fault. True when the request needs no further answer. */
async function applyFault(fault: Fault | undefined, { response }: Visit): Promise<boolean> {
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
