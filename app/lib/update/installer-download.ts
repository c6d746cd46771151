import { errorText } from '../../../shared/results.ts'
import type { Text } from '../../../shared/text.ts'
import { downloadFile } from '../download.ts'
import { log, sendToPage, state } from '../shared.ts'
import { assertUpdateDownloadSpace, UPDATE_TEMP_DISK_SPACE_LOW } from './disk-room.ts'
import { UnfitInstaller, updateFolder, validateInstallerFile } from './installer-file.ts'
import { slowSourceBox } from './slow-source.ts'

/** An address of the installer, and its place among the others. */
interface Source {
  readonly address: string
  /** `2/3 [host]` */
  readonly place: string
  /** How log and progress name it. */
  readonly tag: string
  readonly isLast: boolean
}

/** What is looked for, how the user is asked, and how they end it. */
export interface Search {
  readonly version: string
  readonly language: keyof Text
  readonly signal: AbortSignal
}

/** Takes the installer from the first source that has the right one, and gives its size. */
export async function downloadInstaller(file: string, addresses: unknown, search: Search): Promise<number> {
  const sources = sourcesIn(addresses)
  if (sources.length === 0) throw new Error('没有可用的下载地址')
  tell(0, '正在连接服务器...')
  const reasons: string[] = []
  let unfit: UnfitInstaller | undefined
  for (const [index, source] of sources.entries()) {
    if (index > 0) tell(0, `主下载源不可用，正在切换备用源 ${index + 1}/${sources.length}...`)
    try {
      log().info('[Update] 开始下载', source.tag)
      await downloadFromSource(file, source, search)
      const size = await validateInstallerFile(file, search.version)
      tell(100, '下载完成，正在启动安装程序...')
      return size
    } catch (error) {
      search.signal.throwIfAborted()
      log().warn('[Update] 下载源失败', source.tag, errorText(error))
      // All sources write to the same disk.
      if ((error as NodeJS.ErrnoException).code === UPDATE_TEMP_DISK_SPACE_LOW) throw error
      reasons.push(`${source.tag} ${errorText(error)}`)
      if (error instanceof UnfitInstaller) unfit = error
    }
  }
  throw unfit ?? new Error(`所有下载源均失败（共 ${sources.length} 个）`, { cause: reasons })
}

export function sourcesIn(given: unknown): readonly Source[] {
  const texts = (Array.isArray(given) ? given : [given]).map(entry => String(entry ?? '').trim())
  const addresses = [...new Set(texts.filter(text => /^https?:\/\//i.test(text)))]
  const count = addresses.length
  return addresses.map((address, index) => {
    const place = `${index + 1}/${count} [${URL.parse(encodedSpaces(address))?.host || 'unknown'}]`
    return { address, place, tag: `源 ${place}`, isLast: index + 1 === count }
  })
}

const slowAfter = 30_000
const slowBelow = 1.5 * 1024 ** 2
/** Where nobody tells how much is coming, the disk is looked at again and again: the user may be recording on it. */
const pieceWithoutLength = 64 * 1024 ** 2

async function downloadFromSource(file: string, source: Source, { language, signal }: Search): Promise<void> {
  const begun = Date.now()
  let mayAsk = !source.isLast
  let nextLook = pieceWithoutLength
  await downloadFile(file, source.address, {
    signal,
    addressOf: installerAddress,
    redirectStatuses: [301, 302, 303, 307, 308],
    mostRedirects: 5,
    texts: { tooManyRedirects: '重定向次数过多', withoutLocation: status => `HTTP ${status} 缺少 Location` },
    patience: {
      connect: { milliseconds: 20_000, text: '连接超时（20 秒）' },
      data: { milliseconds: 60_000, text: '下载超时（60 秒无数据）' },
    },
    async mayBegin(length) {
      if (length > 0) await assertUpdateDownloadSpace(updateFolder(), length)
    },
    async onPiece(received, length) {
      if (length === 0 && received > nextLook) {
        nextLook += pieceWithoutLength
        await assertUpdateDownloadSpace(updateFolder(), 0)
      }
      if (mayAsk && Date.now() - begun > slowAfter && received < slowBelow) {
        mayAsk = false
        if (await wantsAnotherSource(source, language)) throw new Error('用户选择切换到备用源')
        log().info('[Update] 用户选择继续等待', source.tag)
      } else if (length > 0) {
        const percent = Math.round((received * 100) / length)
        tell(percent, `正在下载... ${percent}% (${source.tag})`)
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

/** Waiting on is the answer of a user who is not there. */
async function wantsAnotherSource({ place }: Source, language: keyof Text): Promise<boolean> {
  const answer = await state.shell?.dialogs.showMessage(slowSourceBox(place, language)).catch(() => 0)
  return answer === 1
}

function tell(percent: number, message: string): void {
  sendToPage('update-progress', { percent, message })
}
