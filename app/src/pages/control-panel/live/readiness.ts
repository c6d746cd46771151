import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { failure, type Result } from '../../../../../shared/results.ts'
import type { EncryptedRuntimeStatus } from '../../../../bridge/models.ts'
import { pageObjects } from '../../../js/page-objects.ts'
import { apiService } from '../../../services/api-service.ts'
import { configService } from '../../../services/config-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { VtsStart } from '../../../services/vts-start.ts'
import { hideLoading, showLoading } from '../../../utils/loading-overlay.ts'
import { permissionAsked } from '../../../utils/progress-texts.ts'
import { showWarning } from '../../../utils/toast.ts'
import { type ApiPurpose, askForPluginApi } from '../../../vts-away/plugin-api.ts'
import { isDriverReason } from '../../models/launch-decisions.ts'
import { modelsHandleProjectionFileInUse } from '../../models/repair.ts'
import { modelsResultReason } from '../../models/result-reason.ts'

export interface RuntimeReadiness extends Result {
  /** True if the runtime for encrypted models didn't have to be started. */
  readonly isUnchanged?: boolean
  readonly cancelled?: boolean
  /** Why the drive doesn't work. */
  readonly reason?: string
}

/**
 * Starts the runtime that shows encrypted models and protected assets to VTube Studio, if there are any. With
 * `quietly`, shows neither the loading overlay nor warnings; repeated attempts use it.
 */
export async function ensureEncryptedRuntime({ quietly }: { readonly quietly: boolean }): Promise<RuntimeReadiness> {
  const folder = vtsFolder()
  if (!folder) return { success: true, isUnchanged: true }
  try {
    const status = await apiService.encryptedRuntimeStatus(folder)
    if (!(await needsPreparing(status, folder))) return { ...status, isUnchanged: true }
    return await (quietly ? new VtsStart(folder).prepareEncryptedRuntime() : prepareWithOverlay(folder))
  } catch (error) {
    return failure(error)
  }
}

/**
 * If the status can't be read, true only while VTube Studio is closed: it would start without the encrypted models, and
 * the preparation finds out itself whether there are any. It would interrupt a VTube Studio that is running.
 */
async function needsPreparing(status: EncryptedRuntimeStatus, folder: string): Promise<boolean> {
  if (!status.success) return isVtsClosed(folder)
  return Boolean(status.has_protected_assets || (status.has_encrypted_models && !status.ready))
}

/** The loading overlay appears after this time, so that it doesn't flicker for a quick check. */
const runtimeOverlayDelayMs = 300

async function prepareWithOverlay(folder: string): Promise<RuntimeReadiness> {
  let isCovered = false
  const timer = setTimeout(() => {
    isCovered = true
    showLoading(i18n.t('cp.preparingEncryptedRuntime'))
  }, runtimeOverlayDelayMs)
  try {
    const result = await new VtsStart(folder).prepareEncryptedRuntime()
    // VTube Studio is started next, and that shows the message about a disconnected disk
    const isToldElsewhere = result.cancelled || isVtsDiskAway(result)
    if (!result.success && !isToldElsewhere && !modelsHandleProjectionFileInUse(pageObjects.modelsPage, result)) {
      showWarning(modelsResultReason(result) || i18n.t('cp.encryptedRuntimeFailed'))
    }
    return result
  } finally {
    clearTimeout(timer)
    if (isCovered) hideLoading()
  }
}

function isVtsDiskAway({ code }: Result): boolean {
  return code === 'VTS_FOLDER_MISSING'
}

/** Returns true if the user has declined or a new attempt can't help. The panel then works without encrypted models. */
export function isNonBlockingRuntimeFailure({ cancelled, code, reason }: RuntimeReadiness): boolean {
  return cancelled === true || code === 'ALL_DAT_CORRUPTED' || code === 'DECRYPT_FAILED' || isDriverReason(reason)
}

const starting = new SingleFlight<void>()

/** Starts VTube Studio with its encrypted models, and stays on the current page. */
export function startVts(): Promise<void> {
  return starting.run(async () => {
    await ensureEncryptedRuntime({ quietly: false })
    await ensureVtsStarted({ purpose: 'connection', isAwaited: () => true, failed: () => {} })
  })
}

export interface StartListener {
  readonly purpose: ApiPurpose
  /** False when the user has left the control panel. The window must not be covered then. */
  isAwaited(): boolean
  /** Called when VTube Studio has not started. */
  failed(reason: string, failure: Result): void
}

/** Starts VTube Studio if it doesn't run, which can take minutes. Returns earlier if the user chooses not to wait. */
export async function ensureVtsStarted(listener: StartListener): Promise<void> {
  const folder = vtsFolder()
  if (!folder) return showWarning(i18n.t('models.pleaseSetVts'))
  const overlay = startOverlay(listener, !(await isVtsClosed(folder)))
  try {
    const ready = new VtsStart(folder).ensureVtsReady(async () => {
      if (overlay.isOver) return 'off'
      overlay.uncover()
      const answer = await askForPluginApi(listener.purpose)
      if (answer !== 'off') overlay.cover()
      return answer
    })
    const result = await Promise.race([ready, overlay.left])
    if (!result || result.success) return
    // The control panel itself tells that the disk is disconnected
    const isToldElsewhere = result.cancelled || (listener.purpose === 'panel' && isVtsDiskAway(result))
    if (!isToldElsewhere) showWarning(reasonOf(result) || i18n.t('cp.startVtsFailed'))
    listener.failed('vts-launch-failed', result)
  } catch (error) {
    listener.failed('vts-launch-exception', failure(error))
  } finally {
    overlay.end()
  }
}

/** If VTube Studio already runs, the loading overlay appears only after this time. */
const startOverlayDelayMs = 3000

/** Covers the window and shows what VTube Studio is waiting for. The user can close the overlay and go on. */
function startOverlay({ isAwaited }: StartListener, isRunning: boolean) {
  const left = Promise.withResolvers<null>()
  const listening = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  let isCovering = false
  const show = (text: string) => {
    clearTimeout(timer)
    isCovering ||= isAwaited()
    if (isCovering) showLoading(text, leave)
  }
  const overlay = {
    isOver: false,
    left: left.promise,
    cover: () => show(i18n.t('cp.startingVtsForControlPanel')),
    uncover() {
      clearTimeout(timer)
      if (isCovering) hideLoading()
      isCovering = false
    },
    end() {
      overlay.uncover()
      overlay.isOver = true
      listening.abort()
    },
  }
  const leave = () => {
    overlay.end()
    left.resolve(null)
  }
  apiService.onProgress(({ key }) => {
    if (key === permissionAsked) show(i18n.t(key))
  }, listening.signal)
  if (isRunning) timer = setTimeout(overlay.cover, startOverlayDelayMs)
  else overlay.cover()
  return overlay
}

function vtsFolder(): string {
  return pageObjects.modelsPage.vtsPath || configService.getVtsPath() || ''
}
