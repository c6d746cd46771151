import { apiService } from '../../../../services/api-service.ts'

const unreserved = /^[A-Za-z]:$/

/** The address of a local file, as workflows store it. */
export function pathToFileUrl(path: string): string {
  if (!path) return ''
  const parts = path.replaceAll('\\', '/').split('/')
  const encoded = parts.map(part => (unreserved.test(part) ? part : encodeURIComponent(part))).join('/')
  return encoded.startsWith('/') ? `file://${encoded}` : `file:///${encoded}`
}

/** The page itself cannot open local files. Empty when the file is gone. */
export async function playableAddress(url: string): Promise<string> {
  if (!url.startsWith('file:')) return url
  const answer = await apiService.cpPlayableFile(url)
  return answer.success ? answer.address : ''
}
