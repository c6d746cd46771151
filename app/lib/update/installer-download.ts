import { downloadFile } from '../../../platform/download.ts'
import { trimmedText } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import type { Text } from '../../../shared/text.ts'
import { log, sendToPage, state } from '../shared.ts'
import { assertUpdateDownloadSpace, UPDATE_TEMP_DISK_SPACE_LOW } from './disk-space.ts'
import { InvalidInstaller, updateFolder, validateInstallerFile } from './installer-file.ts'
import { slowSourceBox } from './slow-source.ts'

/** One of the addresses from which the installer can be downloaded. */
interface Source {
  readonly address: string
  /** Number and host of the source, such as `2/3 [host]`. */
  readonly label: string
  /** Name of the source in the log and in progress messages. */
  readonly tag: string
  readonly isLast: boolean
}

/** The wanted version, the language for questions to the user, and the signal that stops the download. */
export interface Search {
  readonly version: string
  readonly language: keyof Text
  readonly signal: AbortSignal
}

/** Downloads the installer from the first source that has a valid one. Returns its size. */
export async function downloadInstaller(file: string, addresses: unknown, search: Search): Promise<number> {
  const sources = sourcesIn(addresses)
  if (sources.length === 0) throw new Error('没有可用的下载地址')
  sendProgress(0, '正在连接服务器...')
  const reasons: string[] = []
  let invalidInstaller: InvalidInstaller | undefined
  for (const [index, source] of sources.entries()) {
    if (index > 0) sendProgress(0, `主下载源不可用，正在切换备用源 ${index + 1}/${sources.length}...`)
    try {
      log().info('[Update] 开始下载', source.tag)
      await downloadFromSource(file, source, search)
      const size = await validateInstallerFile(file, search.version)
      sendProgress(100, '下载完成，正在启动安装程序...')
      return size
    } catch (error) {
      search.signal.throwIfAborted()
      log().warn('[Update] 下载源失败', source.tag, errorText(error))
      // Another source wouldn't help: the file would go to the same full disk.
      if ((error as NodeJS.ErrnoException).code === UPDATE_TEMP_DISK_SPACE_LOW) throw error
      reasons.push(`${source.tag} ${errorText(error)}`)
      if (error instanceof InvalidInstaller) invalidInstaller = error
    }
  }
  throw invalidInstaller ?? new Error(`所有下载源均失败（共 ${sources.length} 个）`, { cause: reasons })
}

export function sourcesIn(given: unknown): readonly Source[] {
  const texts = (Array.isArray(given) ? given : [given]).map(entry => trimmedText(entry))
  const addresses = [...new Set(texts.filter(text => /^https?:\/\//i.test(text)))]
  const count = addresses.length
  return addresses.map((address, index) => {
    const label = `${index + 1}/${count} [${URL.parse(encodedSpaces(address))?.host || 'unknown'}]`
    return { address, label, tag: `源 ${label}`, isLast: index + 1 === count }
  })
}

const slowAfterMs = 30_000
const slowBelowBytes = 1.5 * 1024 ** 2

async function downloadFromSource(file: string, source: Source, { language, signal }: Search): Promise<void> {
  const begun = Date.now()
  let mayAsk = !source.isLast
  await downloadFile(file, source.address, {
    signal,
    addressOf: installerAddress,
    maxRedirects: 5,
    timeoutMs: 60_000,
    hasAlternatives: true,
    messages: {
      tooManyRedirects: '重定向次数过多',
      withoutLocation: status => `HTTP ${status} 缺少 Location`,
      noConnection: '连接超时（20 秒）',
      noData: '下载超时（60 秒无数据）',
    },
    requireDiskSpace: (toCome, received) => assertUpdateDownloadSpace(updateFolder(), toCome + received, received),
    async onProgress(received, length) {
      if (mayAsk && Date.now() - begun > slowAfterMs && received < slowBelowBytes) {
        mayAsk = false
        if (await wantsAnotherSource(source, language)) throw new Error('用户选择切换到备用源')
        log().info('[Update] 用户选择继续等待', source.tag)
      } else if (length > 0) {
        const percent = Math.round((received * 100) / length)
        sendProgress(percent, `正在下载... ${percent}% (${source.tag})`)
      }
    },
  })
}

function installerAddress(address: string): URL {
  const url = URL.parse(encodedSpaces(address))
  if (url?.protocol === 'http:' || url?.protocol === 'https:') return url
  throw new Error(`无效的下载地址: ${url ? url.protocol : 'Invalid URL'}`)
}

function encodedSpaces(address: string): string {
  return address.trim().replaceAll(' ', '%20')
}

/** Asks the user whether to switch to another source. Closing the box means to keep waiting. */
async function wantsAnotherSource({ label }: Source, language: keyof Text): Promise<boolean> {
  const answer = await state.shell?.dialogs.showMessage(slowSourceBox(label, language)).catch(() => 0)
  return answer === 1
}

function sendProgress(percent: number, message: string): void {
  sendToPage('update-progress', { percent, message })
}
