import { pageObjects } from '../../../../js/page-objects.ts'
import { i18n } from '../../../../services/i18n.ts'
import { isVtsClosed } from '../../../../services/late-answer.ts'
import {
  clearFromScene,
  clearPresetModelStyleLayer,
  type ResetProblem,
  resetColorOverlay,
} from '../../../../stage/clear.ts'
import { stage } from '../../../../stage/stage.ts'
import { warnOfVts } from '../../../../stage/vts-warning.ts'
import { showSuccess, showToast } from '../../../../utils/toast.ts'
import { refreshControls, renderControls } from './cleanup-controls.ts'
import { askForCleanupSettings } from './cleanup-dialog.ts'
import {
  type CleanupKey,
  cleanupSettings,
  defaultCleanup,
  labelsOf,
  normalizedCleanup,
  saveCleanupSettings,
  selectedActions,
  summary,
} from './cleanup-settings.ts'
import { chooseExistingItems } from './existing-items.ts'

export type { PlaybackCleanupSettings } from './cleanup-settings.ts'

export interface CleanupOptions {
  /** Settings to use instead of the stored ones. */
  readonly settings?: unknown
  /** Ids of item instances that stay. */
  readonly keptItems?: readonly string[] | Promise<readonly string[]>
  /** Finds the saved item scene that is loaded again once the items are cleared. Empty if there is none. */
  readonly replacedScene?: () => string
  /** False leaves the screen lighting on. */
  readonly colorOverlay?: boolean
  /** False only warns when the screen lighting can't be turned off. */
  readonly strictColorOverlay?: boolean
  /** True shows no messages, except when the screen lighting can't be turned off. */
  readonly silent?: boolean
}

export interface CleanupResult {
  /** True when nothing failed. Warnings don't count. */
  readonly success: boolean
  readonly skipped?: true
  readonly failed: readonly CleanupKey[]
  /** One message for each entry of `failed`. */
  readonly errors: readonly string[]
  readonly warnings: readonly CleanupKey[]
  readonly warningErrors: readonly string[]
}

/** Clears what the last run has left in the scene. */
export const CPPlaybackCleanup = {
  defaults: defaultCleanup,
  settings: cleanupSettings,
  save: saveCleanupSettings,
  summary,
  chooseExistingItems,
  renderControls,
  refreshControls,

  shouldAutoRun(): boolean {
    const settings = cleanupSettings()
    return settings.enabled && selectedActions(settings).length > 0
  },

  /** Clears the scene. Runs wait until this has ended. Never rejects. */
  run: (options: CleanupOptions = {}): Promise<CleanupResult> => stage.clear(() => run(options)),

  openSettingsDialog(): void {
    void askForCleanupSettings(settings => CPPlaybackCleanup.run({ settings })).then(refreshControls)
  },
}

async function run(options: CleanupOptions): Promise<CleanupResult> {
  const panel = pageObjects.controlPanelPage
  // The panel's tabs do the clearing, so the panel must exist even when the user hasn't opened it yet
  await panel.init({ skipRefresh: true })
  const settings = options.settings ? normalizedCleanup(options.settings) : cleanupSettings()
  const actions = selectedActions(settings)
  const keptItems = await options.keptItems
  const resets = actions.map(async key => ({ key, error: await clearFromScene(panel, key, keptItems) }))
  const [answers] = await Promise.all([Promise.all(resets), options.silent || clearPresetModelStyleLayer(panel)])
  if (actions.length === 0) return { success: true, skipped: true, ...problemMembers([], []) }
  // Last, because VTube Studio may stop answering for seconds while it changes its lighting
  const overlay = settings.postfx && options.colorOverlay !== false ? await resetColorOverlay(panel) : null
  const overlayFailures = failuresIn([{ key: 'colorOverlay', error: overlay }])
  const isLenient = options.strictColorOverlay === false
  const failed = [...failuresIn(answers), ...(isLenient ? [] : overlayFailures)]
  const warned = isLenient ? overlayFailures : []

  const isShown = !options.silent || failed.some(({ key }) => key === 'colorOverlay')
  if (failed.length > 0 && isShown) await showFailedCleanup(failed.map(({ key }) => key))
  if (failed.length === 0 && !options.silent) {
    showSuccess(i18n.t('cp.playbackCleanup.cleaned', { items: summary(settings) }))
  }
  if (warned.length > 0) showToast(i18n.t('cp.playbackCleanup.colorOverlayStillBusy'), 'warning', 30_000)
  const areItemsCleared = answers.some(({ key, error }) => key === 'items' && error === null)
  if (areItemsCleared && options.replacedScene) await panel.getTab('items')?.restoreScene(options.replacedScene)
  return { success: failed.length === 0, ...problemMembers(failed, warned) }
}

export async function showFailedCleanup(failed: readonly CleanupKey[]): Promise<void> {
  // When VTube Studio is closed, its scene is gone anyway
  if (await isVtsClosed()) return warnOfVts(i18n.t('vts.closed'))
  showToast(i18n.t('cp.playbackCleanup.partialFailed', { items: labelsOf(failed) }), 'error', 30_000)
}

interface CleanupFailure {
  readonly key: CleanupKey
  readonly error: string
}

function failuresIn(
  answers: readonly { readonly key: CleanupKey; readonly error: ResetProblem }[],
): readonly CleanupFailure[] {
  return answers.flatMap(({ key, error }) => (error === null ? [] : { key, error }))
}

function problemMembers(failed: readonly CleanupFailure[], warned: readonly CleanupFailure[]) {
  return {
    failed: failed.map(({ key }) => key),
    errors: failed.map(({ error }) => error),
    warnings: warned.map(({ key }) => key),
    warningErrors: warned.map(({ error }) => error),
  }
}

// Unit tests load this module without a window
globalThis.addEventListener?.('languageChanged', refreshControls)
