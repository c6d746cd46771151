import { SingleFlight } from '../../../../../shared/async/single-flight.ts'
import { permissionQuestion } from '../../../../../shared/permission-question.ts'
import { failure, type Result } from '../../../../../shared/results.ts'
import { inBoth } from '../../../../../shared/text.ts'
import { pageObjects } from '../../../js/page-objects.ts'
import { apiService } from '../../../services/api-service.ts'
import { configService } from '../../../services/config-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { VtsStart } from '../../../services/vts-start.ts'
import { hideLoading, showLoading } from '../../../utils/loading-overlay.ts'
import { showWarning } from '../../../utils/toast.ts'
import { isDriverReason } from '../../models/launch-decisions.ts'
import { modelsHandleProjectionFileInUse } from '../../models/repair.ts'
import { modelsResultReason } from '../../models/result-reason.ts'
import { askBeforeRestart } from './ask-before-restart.ts'

export interface RuntimeReadiness extends Result {
  /** Nothing had to be prepared. */
  readonly isUnchanged?: boolean
  readonly cancelled?: boolean
  /** Why the drive does not work. */
  readonly reason?: string
}

/**
 * Brings up what shows encrypted models and protected assets to VTube Studio, where there are any. `quietly` neither covers
 * the window nor warns: for whoever tries again and again.
 */
export async function ensureEncryptedRuntime({ quietly }: { readonly quietly: boolean }): Promise<RuntimeReadiness> {
  const folder = vtsFolder()
  if (!folder) return { success: true, isUnchanged: true }
  try {
    const status = await apiService.encryptedRuntimeStatus(folder)
    const hasAnything = status.has_encrypted_models || status.has_protected_assets
    if (!status.success || !hasAnything || (status.ready && !status.has_protected_assets)) {
      return { ...status, isUnchanged: true }
    }
    return await (quietly ? new VtsStart(folder).prepareEncryptedRuntime() : prepareInSight(folder))
  } catch (error) {
    return failure(error)
  }
}

/** What is there already takes less, and would only make the window flicker. */
const momentMs = 300

async function prepareInSight(folder: string): Promise<RuntimeReadiness> {
  let isCovered = false
  const timer = setTimeout(() => {
    isCovered = true
    showLoading(i18n.t('cp.preparingEncryptedRuntime'))
  }, momentMs)
  try {
    const result = await new VtsStart(folder).prepareEncryptedRuntime()
    // Nobody has to be told of his own No
    if (!result.success && !result.cancelled && !modelsHandleProjectionFileInUse(pageObjects.modelsPage, result)) {
      showWarning(modelsResultReason(result) || i18n.t('cp.encryptedRuntimeFailed'))
    }
    return result
  } finally {
    clearTimeout(timer)
    if (isCovered) hideLoading()
  }
}

/** The user said no, or no preparing will help: the panel works without. */
export function isNonBlockingRuntimeFailure({ cancelled, code, reason }: RuntimeReadiness): boolean {
  return cancelled === true || code === 'ALL_DAT_CORRUPTED' || code === 'DECRYPT_FAILED' || isDriverReason(reason)
}

const starting = new SingleFlight<void>()

/** For the button beside a closed VTube Studio: starts it with its encrypted models, and leaves the user where he is. */
export function startVts(): Promise<void> {
  return starting.run(async () => {
    await ensureEncryptedRuntime({ quietly: false })
    await ensureVtsStarted({ isAwaited: () => true, failed: () => {} })
  })
}

export interface StartListener {
  /** False once the user has gone elsewhere: the window is not to be covered then. */
  isAwaited(): boolean
  /** VTube Studio did not come up. */
  failed(reason: string, failure: Result): void
}

/** Starts VTube Studio where it does not run, which can take minutes. Whoever does not want to wait goes on without it. */
export async function ensureVtsStarted(listener: StartListener): Promise<void> {
  const folder = vtsFolder()
  if (!folder) return showWarning(i18n.t('models.pleaseSetVts'))
  const waiting = coverUntilStarted(listener, !(await isVtsClosed(folder)))
  try {
    const ready = new VtsStart(folder).ensureVtsReady(async () => {
      if (waiting.isOver) return false
      waiting.uncover()
      const agrees = await askBeforeRestart('pluginApi')
      if (agrees) waiting.cover()
      return agrees
    })
    const result = await Promise.race([ready, waiting.left])
    if (!result || result.success) return
    // Nobody has to be told of his own No
    if (result.code !== 'VTS_API_OFF') showWarning(reasonOf(result) || i18n.t('cp.startVtsFailed'))
    listener.failed('vts-launch-failed', result)
  } catch (error) {
    listener.failed('vts-launch-exception', failure(error))
  } finally {
    waiting.end()
  }
}

/** One that runs mostly answers sooner, and then nothing was started. */
const patienceMs = 3000

/** Tells what VTube Studio waits for, as far as its user must see to it, and lets him go on. */
function coverUntilStarted({ isAwaited }: StartListener, isRunning: boolean) {
  const left = Promise.withResolvers<null>()
  const listening = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  let isCovering = false
  const say = (text: string) => {
    clearTimeout(timer)
    isCovering ||= isAwaited()
    if (isCovering) showLoading(text, leave)
  }
  const waiting = {
    isOver: false,
    left: left.promise,
    cover: () => say(i18n.t('cp.startingVtsForControlPanel')),
    uncover() {
      clearTimeout(timer)
      if (isCovering) hideLoading()
      isCovering = false
    },
    end() {
      waiting.uncover()
      waiting.isOver = true
      listening.abort()
    },
  }
  const leave = () => {
    waiting.end()
    left.resolve(null)
  }
  apiService.onProgress(({ message }) => {
    if (message === inBoth(permissionQuestion)) say(message)
  }, listening.signal)
  if (isRunning) timer = setTimeout(waiting.cover, patienceMs)
  else waiting.cover()
  return waiting
}

function vtsFolder(): string {
  return pageObjects.modelsPage.vtsPath || configService.getVtsPath() || ''
}
