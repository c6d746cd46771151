/*
 * Leads from a check for updates to a started installer or to the browser. A found release goes to
 * a dialog; the automatic way first settles whether VTube Studio may be closed, then downloads,
 * and a failure leads to a second dialog that offers the browser. Reasons for a failure travel as
 * strings, with null for nothing to report. The steps share one loading overlay, so whoever shows
 * it must see to it that it is hidden on every way out.
 */
import { SingleFlight } from '../../../shared/async/single-flight.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { errorText } from '../../../shared/results.ts'
import type { UpdateDownloadResult } from '../../bridge/update.ts'
import { askBeforeRestart } from '../pages/control-panel/live/ask-before-restart.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'
import { isVtsClosed } from '../services/late-answer.ts'
import { inUserLanguage, reasonOf } from '../services/user-language.ts'
import { hideLoading, showLoading } from '../utils/loading-overlay.ts'
import { openExternalUrl } from '../utils/open-external-url.ts'
import { showError, showSuccess, showWarning } from '../utils/toast.ts'
import { type UpdateCheckResult, updateChecker } from './update-checker.ts'
import { showRuntimeUpdateDecisionDialog, showUpdateChoiceDialog, showUpdateFallbackDialog } from './update-dialogs.ts'

/**
 * Looks for an update. A manual check always shows its result; the automatic one after the start shows a message only
 * for a new release.
 */
export async function checkForUpdates({ manual = false }: { readonly manual?: boolean } = {}): Promise<void> {
  try {
    if (manual) showLoading(i18n.t('update.checking'))
    // Comes before the check, which compares the release with the version read here.
    await updateChecker.init()
    if (!manual) await delay(2000)
    const result = await updateChecker.checkForUpdates()
    if (manual) hideLoading()
    // Not awaited: the check is finished, while the dialog can stay open for long.
    if (result.hasUpdate) void showUpdateDialog(result)
    else if (manual) reportNothingNew(result)
  } catch (error) {
    console.warn('[App] updates:', error)
    if (!manual) return
    hideLoading()
    showError(i18n.t('update.checkFailed', { reason: inUserLanguage(errorText(error)) }))
  }
}

function reportNothingNew({ error }: UpdateCheckResult): void {
  const version = updateChecker.currentVersion || updateChecker.latestVersion
  if (error) showError(i18n.t('update.checkFailed', { reason: inUserLanguage(error) }))
  else showSuccess(i18n.t('update.newest', { version }))
}

/** The automatic and the manual check can find the same release. Only one dialog and one download may run. */
const updateDialog = new SingleFlight<void>()

/**
 * A call during an open dialog or a running download joins that run, and its own `update` is not
 * used.
 */
export function showUpdateDialog(update: UpdateCheckResult): Promise<void> {
  return updateDialog.run(async () => {
    const choice = await showUpdateChoiceDialog(update)
    if (choice === 'later') return
    // The flow goes on to the release page after this message, so that the browser doesn't open
    // unexplained.
    if (choice === 'auto' && !update.downloadUrl) showWarning(i18n.t('update.noInstaller'))
    if (choice === 'manual' || !update.downloadUrl) return openManualUpdateDownload(update)
    // Has to be known before the download: afterwards a closed VTube Studio could also be one that
    // wasn't running in the first place.
    const closesRunningVts = await updateClosesRunningVts()
    if (closesRunningVts && !(await askBeforeRestart('update'))) return
    const failure = await updateAutomatically()
    // An empty string is a failure too, only one without a text, so the comparison must be with
    // null.
    if (failure === null) return
    const hasClosedVts = closesRunningVts && (await isVtsClosed())
    if (await showUpdateFallbackDialog(failure, hasClosedVts)) openManualUpdateDownload(update)
  })
}

/** True when VTube Studio runs and the update would close it. */
async function updateClosesRunningVts(): Promise<boolean> {
  const answer = await apiService.updateClosesVts()
  // Only a clear no counts. If the question itself fails, the update is treated as one that closes
  // VTube Studio, so that the streamer is asked and not surprised.
  const staysOpen = answer.success && !answer.closesVts
  return !staysOpen && !(await isVtsClosed())
}

/**
 * Set with the first download, because the progress handler is meant to be added once; otherwise
 * each further attempt would add another.
 */
let followsProgress = false

/** Downloads the installer and starts it. Null on success or when the user has cancelled, else the reason. */
async function updateAutomatically(): Promise<string | null> {
  const stop = () => apiService.stopUpdateDownload()
  showLoading(i18n.t('update.downloading'), stop)
  if (!followsProgress) {
    // Below 100 percent the overlay keeps the function that stops the download; from 100 on it
    // gets null. Without a message, a percent of 42 is shown as 42%.
    apiService.onUpdateProgress(({ message, percent }) =>
      showLoading(message || `${percent}%`, percent < 100 ? stop : null),
    )
  }
  followsProgress = true
  try {
    const result = await updateChecker.downloadAndInstall()
    hideLoading()
    if (result.success) showSuccess(result.message || i18n.t('update.downloaded'))
    if (result.success || result.cancelled) return null
    // The `await` is needed: with a plain return, `finally` would run at once, and the overlay
    // that `continueWithOlderSettings` shows after its dialog would stay. It also lets `catch`
    // turn an error from there into a reason.
    return result.requiresRuntimeDecision ? await continueWithOlderSettings(result) : reasonOf(result)
  } catch (error) {
    return i18n.t('update.downloadFailed', { reason: inUserLanguage(errorText(error)) })
  } finally {
    hideLoading()
  }
}

async function continueWithOlderSettings(result: UpdateDownloadResult): Promise<string | null> {
  await showRuntimeUpdateDecisionDialog(result)
  // Hidden by the `finally` of `updateAutomatically`, which waits for this function.
  showLoading(i18n.t('update.decision.continuing'))
  const { installerPath = '', backupPath = '' } = result
  const answer = await apiService.continueUpdateAfterRuntimeBackup({ installerPath, backupPath })
  // If the second answer gives no reason, the one from the download is reported.
  return answer.success ? null : reasonOf(answer) || reasonOf(result)
}

function openManualUpdateDownload({ downloadUrl }: UpdateCheckResult): void {
  if (downloadUrl) void openExternalUrl(downloadUrl)
  else updateChecker.openReleasePage()
}
