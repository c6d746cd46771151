import { apiService } from '../../../../services/api-service.ts'

const driveLetter = /^[A-Za-z]:$/

/** Returns the `file:` address of a local file, as workflows store it. */
export function pathToFileUrl(path: string): string {
  if (!path) return ''
  const parts = path.replaceAll('\\', '/').split('/')
  const encoded = parts.map(part => (driveLetter.test(part) ? part : encodeURIComponent(part))).join('/')
  return encoded.startsWith('/') ? `file://${encoded}` : `file:///${encoded}`
}

/**
 * Returns an address that the page can play, because it can't open local files itself. Empty when the file can't be
 * read.
 */
export async function playableAddress(url: string): Promise<string> {
  if (!url.startsWith('file:')) return url
  const answer = await apiService.cpPlayableFile(url)
  return answer.success ? answer.address : ''
}
