/*
 * Guards an update download against a full disk. The space needed is what is still to come of the
 * installer plus a fixed reserve. A shortage becomes an error with a `code`, by which the download
 * loop tells it from a failed source and stops trying others. The size estimate from an earlier
 * installer has the same lower limit as the check.
 */
import path from 'node:path'
import { availableBytes } from '../../../platform/disk-space.ts'
import { namesIfReadable, statIfReadable } from '../../../platform/file-lookup.ts'

const MEBIBYTE = 1024 ** 2
const DEFAULT_UPDATE_INSTALLER_BYTES = 256 * MEBIBYTE
const UPDATE_DOWNLOAD_SAFETY_BYTES = 512 * MEBIBYTE

export const UPDATE_TEMP_DISK_SPACE_LOW = 'UPDATE_TEMP_DISK_SPACE_LOW'

/** Throws when the disk lacks space for an installer of this size, of which it holds the `received` bytes already. */
export async function assertUpdateDownloadSpace(folder: string, installerBytes: number, received = 0): Promise<void> {
  // The lower limit applies to the whole installer, before the received bytes are taken off: of
  // 300 MiB with 100 received, 200 are to come, so 712 are required.
  const toCome = Math.max(DEFAULT_UPDATE_INSTALLER_BYTES, installerBytes || 0) - received
  const required = Math.max(0, toCome) + UPDATE_DOWNLOAD_SAFETY_BYTES
  const available = await availableBytes(folder)
  if (available >= required) return
  throw Object.assign(new Error(spaceMessage(folder, required, available)), { code: UPDATE_TEMP_DISK_SPACE_LOW })
}

/** Estimates the size of the next installer by the one that the last update left behind. */
export async function previousInstallerEstimate(folder: string): Promise<number> {
  const names = (await namesIfReadable(folder)).filter(name => name.toLowerCase().endsWith('.exe'))
  const files = await Promise.all(names.map(name => statIfReadable(path.join(folder, name))))
  // An unreadable file counts as 0. With no files the default is the only argument, which keeps
  // `Math.max` from returning -Infinity.
  return Math.max(DEFAULT_UPDATE_INSTALLER_BYTES, ...files.map(file => file?.size ?? 0))
}

export function formatBytes(bytes: number): string {
  const size = Math.max(0, Number(bytes) || 0)
  const gibibyte = 1024 * MEBIBYTE
  return size >= gibibyte ? `${(size / gibibyte).toFixed(1)} GB` : `${Math.ceil(size / MEBIBYTE)} MB`
}

function spaceMessage(folder: string, requiredBytes: number, availableBytes: number): string {
  const drive = path.parse(path.resolve(folder)).root || folder
  const [required, available] = [formatBytes(requiredBytes), formatBytes(availableBytes)]
  return [
    `更新临时盘 ${drive} 空间不足：至少需要 ${required}，当前可用 ${available}。请先清理系统临时盘后重试。`,
    `Not enough free space on the update temporary drive ${drive}: ${required} required, ${available} available. Please free some space and try again.`,
  ].join('\n')
}
