/*
 * Fetches JSON from a checked address and returns it as `unknown`, so callers must check its shape
 * themselves.
 */
import { fetchFromWeb } from '../../platform/proxy.ts'
import { isSecure } from '../../shared/secure-address.ts'
import { shortAnswer } from '../../shared/short-answer.ts'

const timeoutMs = 20_000
/**
 * `**` binds first: 16 * 1,048,576 = 16,777,216 bytes.
 */
const maxAnswerBytes = 16 * 1024 ** 2

/** Reads the list of releases from a code host. Rejects with a short reason. */
export async function readReleases(address: string): Promise<unknown> {
  const url = URL.parse(address)
  // `URL.parse` gives null for malformed text instead of throwing, so both cases end in this one
  // error.
  if (!url || !isSecure(url)) throw new Error('insecure-address')
  const response = await fetchFromWeb(url, {
    headers: { Accept: 'application/json', 'User-Agent': 'Vessarine/2.0', 'Cache-Control': 'no-cache' },
    signal: AbortSignal.timeout(timeoutMs),
  }).catch(cause => {
    // Replaces only a failed request's error; status and parsing errors below keep their own text.
    throw new Error('无法连接服务器，请检查网络后重试', { cause })
  })
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  return JSON.parse(await shortAnswer(response, maxAnswerBytes))
}
