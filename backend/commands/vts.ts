import type { Command } from '../command.ts'
import { installationAt, isInstallation, runningProgram } from '../vts/installation.ts'

export const detect: Command = async () => {
  const { detectInstallation } = await import('../vts/detection.ts')
  const found = await detectInstallation()
  if (found) return { success: true, vts_root: found.folder, method: found.method }
  return { success: false, error: '未找到 VTube Studio', error_en: 'VTube Studio was not found' }
}

/** Polled by the launcher, so it loads and asks as little as it can. */
export const checkVts: Command = async ({ args }) => {
  if (args.vtsFolder !== '') {
    return { success: true, vts_running: (await runningProgram(installationAt(args.vtsFolder))) !== null }
  }
  const { runningFolders } = await import('../vts/detection.ts')
  return { success: true, vts_running: (await runningFolders()).length > 0 }
}

export const ensureVtsReady: Command = async ({ args, progress, log }) => {
  const { detectInstallation } = await import('../vts/detection.ts')
  const folder = args.vtsFolder || ((await detectInstallation())?.folder ?? '')
  if (!(await isInstallation(folder))) {
    return { success: false, error: '所选文件夹不是 VTube Studio', error_en: 'This folder does not hold VTube Studio' }
  }
  const { makeReady } = await import('../vts/readiness.ts')
  return makeReady(installationAt(folder), { throughSteam: args.flag('use_steam'), progress, log })
}
