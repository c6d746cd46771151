/*
 * Turns progress messages of package downloads into a line of text and a bar position. The line
 * starts with the current step, taken from the message's text key or else recognised by its
 * wording, and adds the amounts and speed that are known.
 */
import type { ProgressMessage } from '../../../bridge/events.ts'
import { i18n } from '../../services/i18n.ts'

export interface ShownProgress {
  readonly message: string
  /** 0 to 100. */
  readonly progress: number
}

/** Returns what the status row shows for a progress message. Null if the message isn't about a package download. */
export function downloadProgress(event: ProgressMessage): ShownProgress | null {
  if (event.scope !== 'official_live_preset_package') return null
  const { downloaded = 0, total = 0, speed = 0, percent = 0, message = '' } = event
  const title = event.title || event.packageId || i18n.t('livePresets.officialPackage')
  // Unknown parts are dropped. With 1048576 of 2097152 bytes at 524288 bytes per second, the
  // brackets hold "1.0MB / 2.0MB · 512.0KB/s".
  const downloadStats = [sizeText(downloaded, total), speed > 0 ? `${formatBytes(speed)}/s` : ''].filter(Boolean)
  const phase = event.key ? i18n.t(event.key, { title }) : localizedBackendProgressMessage(message, title)
  // Without a total the percentage isn't used, and the bar stands at 45.
  return {
    message: downloadStats.length > 0 ? `${phase}（${downloadStats.join(' · ')}）` : phase,
    progress: total > 0 ? percent : 45,
  }
}

function sizeText(downloaded: number, total: number): string {
  if (total > 0) return `${formatBytes(downloaded)} / ${formatBytes(total)}`
  return downloaded > 0 ? i18n.t('livePresets.downloadedBytes', { bytes: formatBytes(downloaded) }) : ''
}

/** Recognises the step by the words of another backend program. */
export function localizedBackendProgressMessage(message: string, title: string): string {
  if (/连接官方包下载|connecting/i.test(message)) return i18n.t('livePresets.connectingOfficialDownload')
  if (/下载完成.*校验|download.*verif/i.test(message)) return i18n.t('livePresets.verifyingOfficialPackage')
  // Wording that matches neither pattern counts as downloading.
  return i18n.t('livePresets.downloadingOfficialPackage', { title })
}

export function formatBytes(value: number | undefined): string {
  // Missing, negative and non-numeric values count as 0, since `|| 0` replaces `NaN`.
  const bytes = Math.max(0, Number(value) || 0)
  if (bytes >= 1024 ** 3) return `${(bytes / 1024 ** 3).toFixed(2)}GB`
  if (bytes >= 1024 ** 2) return `${(bytes / 1024 ** 2).toFixed(1)}MB`
  return bytes >= 1024 ? `${(bytes / 1024).toFixed(1)}KB` : `${Math.round(bytes)}B`
}
