import { pageObjects } from '../../../../js/page-objects.ts'
import { i18n } from '../../../../services/i18n.ts'
import { isVtsClosed } from '../../../../services/late-answer.ts'
import {
  clearPresetModelStyleLayer,
  type ResetFault,
  resetColorOverlay,
  takeOffStage,
} from '../../../../stage/clear.ts'
import { stage } from '../../../../stage/stage.ts'
import { warnOfVts } from '../../../../stage/vts-warning.ts'
import { showSuccess, showToast } from '../../../../utils/toast.ts'
import { refreshControls, renderControls } from './cleanup-controls.ts'
import { askForCleanupSettings } from './cleanup-dialog.ts'
import {
  type CleanupKey,
  chosenActions,
  cleanupSettings,
  labelsOf,
  normalizedCleanup,
  saveCleanupSettings,
  summary,
  usualCleanup,
} from './cleanup-settings.ts'
import { chooseExistingItems } from './existing-items.ts'

export type { PlaybackCleanupSettings } from './cleanup-settings.ts'

export interface CleanupOptions {
  /** In place of the stored ones. */
  readonly settings?: unknown
  /** False leaves the screen's lighting alone. */
  readonly colorOverlay?: boolean
  /** False only warns where it stays on. */
  readonly strictColorOverlay?: boolean
  /** Nobody has asked for it: only faults of the lighting are told. */
  readonly silent?: boolean
}

export interface CleanupResult {
  /** Nothing failed; warnings do not count. */
  readonly success: boolean
  readonly skipped?: true
  readonly failed: readonly CleanupKey[]
  /** One for each of `failed`. */
  readonly errors: readonly string[]
  readonly warnings: readonly CleanupKey[]
  readonly warningErrors: readonly string[]
}

/** Clears the stage of what the last show left there. */
export const CPPlaybackCleanup = {
  defaults: usualCleanup,
  settings: cleanupSettings,
  save: saveCleanupSettings,
  summary,
  chooseExistingItems,
  renderControls,
  refreshControls,

  shouldAutoRun(): boolean {
    const wishes = cleanupSettings()
    return wishes.enabled && chosenActions(wishes).length > 0
  },

  /** Never rejects. Shows wait for it. */
  run: (options: CleanupOptions = {}): Promise<CleanupResult> => stage.clear(() => run(options)),

  openSettingsDialog(): void {
    void askForCleanupSettings(wishes => CPPlaybackCleanup.run({ settings: wishes })).then(refreshControls)
  },
}

async function run(options: CleanupOptions): Promise<CleanupResult> {
  const panel = pageObjects.controlPanelPage
  // Its tabs know how to clear what is theirs, also before it was ever opened
  await panel.init({ skipRefresh: true })
  const wishes = options.settings ? normalizedCleanup(options.settings) : cleanupSettings()
  const actions = chosenActions(wishes)
  const resets = actions.map(async key => ({ key, error: await takeOffStage(panel, key) }))
  const [answers] = await Promise.all([Promise.all(resets), options.silent || clearPresetModelStyleLayer(panel)])
  if (actions.length === 0) return { success: true, skipped: true, ...resultOf([], []) }
  // Last, because VTube Studio may stop answering for seconds while it changes its lighting
  const overlay = wishes.postfx && options.colorOverlay !== false ? await resetColorOverlay(panel) : null
  const overlayFaults = faultsIn([{ key: 'colorOverlay', error: overlay }])
  const isLenient = options.strictColorOverlay === false
  const failed = [...faultsIn(answers), ...(isLenient ? [] : overlayFaults)]
  const warned = isLenient ? overlayFaults : []

  const isTold = !options.silent || failed.some(({ key }) => key === 'colorOverlay')
  if (failed.length > 0 && isTold) await tellOfFailed(failed.map(({ key }) => key))
  if (failed.length === 0 && !options.silent) {
    showSuccess(i18n.t('cp.playbackCleanup.cleaned', { items: summary(wishes) }))
  }
  if (warned.length > 0) showToast(i18n.t('cp.playbackCleanup.colorOverlayStillBusy'), 'warning', 30_000)
  return { success: failed.length === 0, ...resultOf(failed, warned) }
}

export async function tellOfFailed(failed: readonly CleanupKey[]): Promise<void> {
  // What it showed has gone with it
  if (await isVtsClosed()) return warnOfVts(i18n.t('vts.closed'))
  showToast(i18n.t('cp.playbackCleanup.partialFailed', { items: labelsOf(failed) }), 'error', 30_000)
}

interface Fault {
  readonly key: CleanupKey
  readonly error: string
}

function faultsIn(answers: readonly { readonly key: CleanupKey; readonly error: ResetFault }[]): readonly Fault[] {
  return answers.flatMap(({ key, error }) => (error === null ? [] : { key, error }))
}

function resultOf(failed: readonly Fault[], warned: readonly Fault[]) {
  return {
    failed: failed.map(({ key }) => key),
    errors: failed.map(({ error }) => error),
    warnings: warned.map(({ key }) => key),
    warningErrors: warned.map(({ error }) => error),
  }
}

// A module of the page may be loaded where there is no window
globalThis.addEventListener?.('languageChanged', refreshControls)
