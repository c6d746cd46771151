import { isSecure } from '../../shared/secure-address.ts'
import { ActionFailure } from '../failures.ts'

/**
 * Returns the address of a download. Throws for an insecure one: packages contain web pages that VTube Studio runs. Also
 * throws for a redirect `from` the web to a program on this computer.
 */
export function packageAddress(text: string, from?: URL): URL {
  const address = URL.parse(text)
  if (address && isSecure(address) && (address.protocol === 'https:' || from?.protocol !== 'https:')) return address
  throw new ActionFailure({
    zh: '下载地址不安全，已停止下载',
    en: 'The address of the download is not secure; nothing was taken from it',
    ja: 'ダウンロード先のアドレスが安全ではないため、中止しました',
  })
}
