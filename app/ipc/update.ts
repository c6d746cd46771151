import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { SingleFlight } from '../../shared/async/single-flight.ts'
import { textOf } from '../../shared/records.ts'
import { errorText, failure } from '../../shared/results.ts'
import { registerHandlers } from '../bridge/host.ts'
import { type UpdateDownloadResult, updateRequests, type V1SwitchResult } from '../bridge/update.ts'
import { pageLanguage } from '../lib/page-language.ts'
import { finishBeforeQuit, windowClosed } from '../lib/quit-tasks.ts'
import { log, state } from '../lib/shared.ts'
import {
  assertUpdateDownloadSpace,
  previousInstallerEstimate,
  UPDATE_TEMP_DISK_SPACE_LOW,
} from '../lib/update/disk-space.ts'
import { downloadInstaller, type Search, sourcesIn } from '../lib/update/installer-download.ts'
import {
  InvalidInstaller,
  UPDATE_INSTALLER_FILENAME,
  updateFolder,
  validateDownloadedInstallerPath,
  validateInstallerFile,
} from '../lib/update/installer-file.ts'
import { launchInstaller, quitForUpdate } from '../lib/update/installer-start.ts'
import { pruneRuntimeRecoveryBackups } from '../lib/update/recovery-backups.ts'
import {
  mayHaveUnsavedChanges,
  prepareRuntimeForUpdateVerified,
  RuntimeNotReleased,
} from '../lib/update/runtime-handover.ts'
import { fetchV1Launcher, switchToV1Launcher } from '../lib/v1-launcher/switch.ts'

export function register(): void {
  void pruneRuntimeRecoveryBackups().then(
    counts => log().info('[Update] Recovery retention:', counts),
    error => log().warn('[Update] Recovery retention skipped:', errorText(error)),
  )
  const download = new SingleFlight<UpdateDownloadResult>()
  let abortController = new AbortController()
  const v1Switch = new SingleFlight<V1SwitchResult>()
  registerHandlers(updateRequests, {
    updateClosesVts: async () => ({ success: true, closesVts: await mayHaveUnsavedChanges() }),
    // Two downloads would empty each other's folder.
    downloadUpdate: (addresses, releasePage, globalEdition, version) =>
      download.run(() => {
        abortController = new AbortController()
        const signal = AbortSignal.any([abortController.signal, windowClosed])
        const search = { version: textOf(version), language: pageLanguage(globalEdition), signal }
        return finishBeforeQuit(downloadUpdate(addresses, releasePage, search))
      }),
    async stopUpdateDownload() {
      abortController.abort()
      return { success: true }
    },
    continueUpdateAfterRuntimeBackup: decision => finishBeforeQuit(continueUpdate(decision)),
    fetchV1Launcher: (vtsRoot, isCN) => v1Switch.run(() => finishBeforeQuit(fetchV1Launcher(vtsRoot, isCN))),
    switchToV1Launcher: (vtsRoot, isCN) => v1Switch.run(() => finishBeforeQuit(switchToV1Launcher(vtsRoot, isCN))),
  })
}

async function downloadUpdate(addresses: unknown, releasePage: unknown, search: Search): Promise<UpdateDownloadResult> {
  const file = path.join(updateFolder(), UPDATE_INSTALLER_FILENAME)
  let isDownloaded = false
  try {
    await clearUpdateFolder()
    const size = await downloadInstaller(file, addresses, search)
    isDownloaded = true
    search.signal.throwIfAborted()
    await install(file, size)
    return { success: true, message: '更新下载完成，正在安装...' }
  } catch (error) {
    log().error('[Update] 下载更新失败:', errorText(error))
    if (!(error instanceof RuntimeNotReleased)) {
      await rm(file, { force: true }).catch(() => {})
      if (error === search.signal.reason) return { success: false, cancelled: true }
      const reason = isDownloaded || error instanceof InvalidInstaller ? errorText(error) : '所有下载源均失败'
      return answerAfterFailure(error, reason, textOf(releasePage).trim() || sourcesIn(addresses)[0]?.address)
    }
    const answer = { ...failure(error), ...error.translations }
    if (error.decision) return { ...answer, requiresRuntimeDecision: true, installerPath: file, ...error.decision }
    // Delete the installer, so that the user can't start it by hand while the runtime may hold unsaved changes.
    await rm(file, { force: true }).catch(() => {})
    return answer
  }
}

/**
 * Stops the model runtime, then starts the installer, which replaces the runtime's programs. `isLossAccepted`: the user
 * has accepted that their last model changes may be lost.
 */
async function install(file: string, size: number, { isLossAccepted = false } = {}): Promise<void> {
  try {
    await prepareRuntimeForUpdateVerified().catch(error => {
      if (!(isLossAccepted && error instanceof RuntimeNotReleased && error.decision)) throw error
    })
    await launchInstaller(file, size)
    quitForUpdate()
  } catch (error) {
    state.isUpdating = false
    throw error
  }
}

async function clearUpdateFolder(): Promise<void> {
  const folder = updateFolder()
  const estimate = await previousInstallerEstimate(folder)
  await rm(folder, { recursive: true, force: true }).catch(error =>
    log().warn('[Update] Could not fully clear previous installer:', errorText(error)),
  )
  await mkdir(folder, { recursive: true })
  await assertUpdateDownloadSpace(folder, estimate)
}

async function answerAfterFailure(error: unknown, reason: string, releaseAddress = ''): Promise<UpdateDownloadResult> {
  if ((error as NodeJS.ErrnoException).code === UPDATE_TEMP_DISK_SPACE_LOW) {
    return { ...failure(error), insufficientDiskSpace: true }
  }
  const page = URL.parse(releaseAddress)
  if (!state.shell || (page?.protocol !== 'http:' && page?.protocol !== 'https:')) return failure(error)
  try {
    await state.shell.openExternal(page.href)
    return { success: false, openedReleasePage: true, error: `${reason}，已打开发布页面，请手动下载安装包` }
  } catch {
    return failure(error)
  }
}

/** Installs the update after the user has accepted that their last model changes may be lost. */
async function continueUpdate(decision: { readonly installerPath?: string; readonly backupPath?: string }) {
  const backupPath = String(decision.backupPath ?? '')
  try {
    const file = validateDownloadedInstallerPath(decision.installerPath)
    const size = await validateInstallerFile(file)
    await install(file, size, { isLossAccepted: true })
    return { success: true, backupPath }
  } catch (error) {
    return { ...failure(error), ...(error instanceof RuntimeNotReleased ? error.translations : {}), backupPath }
  }
}
