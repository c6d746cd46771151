/*
 * Finds the download address of the latest V1 launcher through the release APIs of Gitee and
 * GitHub, and checks addresses before a download. Both lookups read the answer up to a size limit
 * and pick from its assets, but differ in strictness: Gitee must have exactly one asset of the
 * wanted name and throws otherwise, while GitHub accepts similar names and gives null when it
 * finds none. The address check relies on the same configured hosts and repository as the lookups.
 */
import type { IncomingMessage } from 'node:http'
import { chunksOf, sendGetRequest } from '../../../platform/web-request.ts'
import { isRecord, recordsIn, textOf, type UnknownRecord } from '../../../shared/records.ts'
import { isSecure } from '../../../shared/secure-address.ts'
import { outsideAddresses } from '../addresses.ts'
import { windowClosed } from '../quit-tasks.ts'
import { log } from '../shared.ts'
import { GITEE_TOKEN, GITHUB_TOKEN } from './release-tokens.ts'

/** Where releases of the V1 launcher are published. Each build can set other addresses. */
export interface V1Releases {
  readonly giteeApi: string
  readonly giteeWeb: string
  readonly giteeFiles: string
  readonly githubApi: string
  /** Owner and name of the repository, such as `launcher/v1`. */
  readonly cnRepository: string
  readonly globalRepository: string
}

/**
 * Names under `.invalid` never resolve, so without configured addresses a request fails instead of
 * reaching some real host.
 */
const unset: V1Releases = {
  giteeApi: 'https://gitee.invalid',
  giteeWeb: 'https://gitee.invalid',
  giteeFiles: 'https://files.invalid',
  githubApi: 'https://github.invalid',
  cnRepository: 'launcher/v1',
  globalRepository: 'launcher/v1-global',
}

export function v1Releases(): V1Releases {
  const { v1Releases: given } = outsideAddresses()
  return { ...unset, ...(isRecord(given) ? given : {}) }
}

/**
 * Counted in characters of the decoded text, not in bytes.
 */
const maxAnswerLength = 1024 ** 2

export async function getGiteeLatestReleaseUrl(repository: string, assetName: string): Promise<string> {
  // The path starts with a slash, so it replaces any path that the configured base address has.
  const address = new URL(`/api/v5/repos/${repository}/releases/latest`, v1Releases().giteeApi)
  log().info('[Gitee API]', address.href)
  // Added only after the address was logged, which keeps the token out of the log.
  if (GITEE_TOKEN) address.searchParams.set('access_token', GITEE_TOKEN)
  const response = await sendGetRequest(address, {}, windowClosed)
  if (response.statusCode !== 200) {
    // The body is not read, so the response is destroyed to release its connection.
    response.destroy()
    throw new Error(`Gitee release API returned HTTP ${response.statusCode}`)
  }
  const text = await readText(response)
  if (text === null) throw new Error('Gitee release response is too large')
  const addresses = assetsIn(text, '[Gitee API] Release:')
    .filter(asset => asset.name === assetName)
    .map(addressOf)
    .filter(Boolean)
  // Assets without an address were dropped above. None left, or two of the same name, is an error,
  // as there would be no telling which to take.
  if (addresses.length !== 1) throw new Error(`Gitee release must contain exactly one ${assetName}`)
  return addresses[0] ?? ''
}

/** Returns the address of the newest program on GitHub. Null when the latest release has none. */
export async function getGithubLatestReleaseUrl(repository: string, assetName: string): Promise<string | null> {
  const address = new URL(`/repos/${repository}/releases/latest`, v1Releases().githubApi)
  log().info('[GitHub API]', address.href)
  const headers = {
    Accept: 'application/vnd.github.v3+json',
    ...(GITHUB_TOKEN ? { Authorization: `token ${GITHUB_TOKEN}` } : {}),
  }
  const response = await sendGetRequest(address, headers, windowClosed)
  // A failed request and an overlong answer both end as null, just like a release without a
  // program.
  const text = response.statusCode === 200 ? await readText(response) : null
  response.destroy()
  if (text === null) return null
  const assets = assetsIn(text, '[GitHub API] Release:')
  // For `Kestrow.exe` the stem is `Kestrow`, which also finds a name such as `Kestrow-2.0.exe`.
  // Only when no name contains the stem does the first `.exe` count.
  const stem = assetName.replace(/\.exe$/, '')
  const found =
    assets.find(asset => textOf(asset.name).includes(stem)) ?? assets.find(asset => textOf(asset.name).endsWith('.exe'))
  return (found && addressOf(found)) || null
}

/** Accepts only addresses of official V1 releases, and returns the parsed address. Throws for all others. */
export function assertDomesticV1DownloadUrl(value: string): URL {
  const url = URL.parse(value)
  if (!url) throw new Error('Invalid V1 download URL')
  if (!isSecure(url) || url.username || url.password) throw new Error('Unsafe V1 download URL')
  const { giteeWeb, giteeFiles, cnRepository } = v1Releases()
  // The closing slash matters: without it, `/launcher/v1` would also match the start of
  // `/launcher/v1-global/`.
  const repository = `/${cnRepository}/`
  // For `/launcher/v1/releases/download/v2/Kestrow.exe` this leaves
  // `releases/download/v2/Kestrow.exe`. A path outside the repository gives an empty text, which
  // the pattern below rejects.
  const releasePath = url.pathname.startsWith(repository) ? url.pathname.slice(repository.length) : ''
  const isRelease =
    url.host === new URL(giteeWeb).host &&
    /^(releases\/download\/[^/]+|attach_files\/\d+\/download)\/Kestrow\.exe$/.test(releasePath)
  const isAttachment = url.host === new URL(giteeFiles).host && /^\/attach_file\/\d+\/kestrow\.exe$/i.test(url.pathname)
  if (!isRelease && !isAttachment) throw new Error('V1 download URL is not an official Kestrow release')
  return url
}

/** Reads the text of an answer. Null when it is longer than any release's record. */
async function readText(response: IncomingMessage): Promise<string | null> {
  const decoder = new TextDecoder()
  let text = ''
  for await (const chunk of chunksOf(response)) {
    // With `stream`, a character split between two chunks is held back until its remaining bytes
    // arrive; the last `decode()` flushes what is left.
    text += decoder.decode(chunk, { stream: true })
    if (text.length > maxAnswerLength) return null
  }
  return text + decoder.decode()
}

function assetsIn(text: string, label: string): readonly UnknownRecord[] {
  const release: unknown = JSON.parse(text)
  // Valid JSON that is not an object counts as a release without assets, while malformed JSON
  // throws.
  if (!isRecord(release)) return []
  log().info(label, release.tag_name || release.name)
  return recordsIn(release.assets)
}

function addressOf(asset: UnknownRecord): string {
  return textOf(asset.browser_download_url)
}
