/*
 * Takes a listed preset from the click to the end of its show. enableLivePreset announces a turn
 * on the shared stage, #prepare makes the packaged workflow fit for this computer, and #play hands
 * the result to the stage. The turn's abort signal runs through all three: steps look at it after
 * their waits and give up with null or false instead of throwing. Questions and checks come before
 * other shows are stopped, so a refusal there leaves those alone.
 */
import { errorText } from '../../../../../shared/results.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { inUserLanguage, reasonOf } from '../../../services/user-language.ts'
import type { Turn } from '../../../stage/show.ts'
import { stage } from '../../../stage/stage.ts'
import { showError, showSuccess, showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { ClipSounds } from '../../control-panel/workflow/audio/clip-sounds.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { WorkflowModelReload } from '../../control-panel/workflow/reload/model-reload.ts'
import { needsClosedWindows, updateModel } from '../../control-panel/workflow/run/run-checks.ts'
import { isWindowOpenInVts, vtsAnswers } from '../../control-panel/workflow/run/vts-answers.ts'
import {
  type ExistingItemsDecision,
  workflowPlayRequest,
} from '../../control-panel/workflow/run/workflow-play-request.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { type AssetRegistry, attachRegistryToLivePreset } from '../asset-registry.ts'
import { hasDependencyDomain } from '../dependencies.ts'
import type { AssetFailure, DependencyInstallResult } from '../install/install-records.ts'
import type { DependencyInstaller } from '../install/installer.ts'
import { warnAboutMissingAssets } from '../install/missing-assets.ts'
import type { PresetAdjustment, PresetsPageView } from '../page-parts.ts'
import { LivePresetLoadNotice } from '../readiness/load-notice.ts'
import type { ModelConfigReadiness } from '../readiness/model-config.ts'
import { loadNewModels } from '../readiness/new-models.ts'
import type { BackgroundWarmup } from '../warmup/background-warmup.ts'
import { workflowInstallDomains, workflowItemSceneBindingAssetIds } from './install-domains.ts'
import { livePresetRuntimeKey } from './preset-key.ts'
import { readMusic } from './preset-music.ts'
import { clearWorkflowCache, type PackagedPreset, readPresetWorkflow } from './preset-workflows.ts'
import { recordStart } from './removed-in-scene.ts'
import { prepareWorkflowForRuntime } from './runtime-workflow.ts'

export interface ShowOptions {
  readonly view: PresetsPageView
  readonly fitting: PresetAdjustment
  readonly installer: DependencyInstaller
  readonly warmup: BackgroundWarmup
  readonly readiness: ModelConfigReadiness
  /**
   * A function, like registry, so that each run asks for the current value instead of keeping one
   * from construction.
   */
  readonly panel: () => Promise<Panel>
  readonly registry: () => AssetRegistry
  readonly offerNewDownload: (preset: LivePresetSummary, missingFiles: readonly AssetFailure[]) => Promise<void>
}

/** Everything that is needed to play a preset. */
interface PreparedShow {
  readonly panel: Panel
  readonly workflow: WorkflowScript
  readonly title: string
  /**
   * Isn't 'cancel' here, since #prepare returns null for that answer.
   */
  readonly existingItems: ExistingItemsDecision
}

/** Prepares and plays presets. */
export class PresetShow {
  readonly #options: ShowOptions
  /** Runs whose preparation the status row shows. */
  readonly #shownRuns = new Set<Turn>()

  constructor(parts: ShowOptions) {
    this.#options = parts
  }

  /**
   * Prepares and plays a preset. Resolves to true if it has played to its end. Shows failures itself, and never
   * rejects.
   */
  async enableLivePreset(listed: LivePresetSummary): Promise<boolean> {
    const turn = stage.announce(livePresetRuntimeKey(listed))
    // Leaves before the try block, so a use without a turn is neither recorded nor withdrawn.
    if (!turn) return false
    // removedPresetsInScene finds the preset through this record, even after its package has left
    // the list.
    recordStart(listed)
    // A cancelled preset can still be in a step of its preparation: hide the status row at once
    turn.signal.addEventListener('abort', () => this.#hideProgress(turn))
    try {
      const show = await this.#prepare(listed, turn)
      // The await keeps a rejection of #play inside this try block. A bare promise would carry it
      // past the catch to the caller.
      return show !== null && (await this.#play(show, turn))
    } catch (error) {
      console.error('[LivePreset] use failed:', error)
      showError(i18n.t('livePresets.startFailed', { reason: inUserLanguage(errorText(error)) }))
      return false
    } finally {
      // Runs on each way out of the try block, so a refused or failed preset doesn't stay
      // announced.
      stage.withdraw(turn)
    }
  }

  /** Returns null if the preset can't start, or if the user has cancelled it or started another one. */
  async #prepare(listed: LivePresetSummary, turn: Turn): Promise<PreparedShow | null> {
    const { fitting, readiness } = this.#options
    this.#showProgress(turn, i18n.t('livePresets.preparing'), 18)
    const panel = await this.#options.panel()
    const packaged = await this.#read(listed, turn)
    // #read has shown its own error if it gives null, so nothing is added here.
    if (!packaged || !(await vtsAnswers(turn.signal))) return null
    // VTube Studio is asked about open windows only if at least one step needs them closed.
    if (packaged.workflow.steps.some(needsClosedWindows) && (await isWindowOpenInVts())) return null
    await stage.untilClear()
    // The user may cancel during the wait above, in which case the question is skipped. The signal
    // is read once more below, since it can also abort while the question is open.
    const existingItems = turn.signal.aborted ? 'cancel' : await CPPlaybackCleanup.chooseExistingItems()
    if (existingItems === 'cancel' || turn.signal.aborted) return null

    const { workflow, preset } = packaged
    const slowLoadNoticeShown = LivePresetLoadNotice.show(workflow, preset, turn)
    // From here on this run replaces the others. Moving it up would end them even if the user then
    // cancels.
    stage.stopOthers(turn)
    const installed = await this.#install(workflow, preset, turn)
    if (!installed) return null
    // Needs the result of the install, because asset references are rewritten to what was
    // installed.
    const installedWorkflow = prepareWorkflowForRuntime(workflow, preset, installed.installedAssets, fitting)
    const adjusted = fitting.applyLivePresetModelEffectPreference(installedWorkflow, preset)
    // Spreading false adds nothing, so the meta data has slowLoadNoticeShown only if the notice
    // was shown.
    const own = { ...adjusted, meta: { ...adjusted.meta, ...(slowLoadNoticeShown && { slowLoadNoticeShown }) } }

    const { refreshDomains } = installed
    if (refreshDomains.includes('models') && !(await loadNewModels(panel, own, turn.signal))) return null
    // The user may have loaded another model in VTube Studio since
    await updateModel(panel)
    if (!(await readiness.ensureLivePresetBackgroundsReady(preset, refreshDomains, own))) return null
    if (turn.signal.aborted) return null
    // A preset that lacks a camera binding goes on only after a successful rebind. The signal
    // isn't read after it, as #play does so before it starts the show.
    if (fitting.needsCameraBinding(preset)) {
      if (!(await fitting.openCameraRebind(preset, { runAfterBinding: true }))) return null
    }
    return { panel, workflow: own, title: preset.title || i18n.t('livePresets.unnamedShort'), existingItems }
  }

  async #read(listed: LivePresetSummary, turn: Turn): Promise<PackagedPreset | null> {
    this.#showProgress(turn, i18n.t('livePresets.loadingWorkflow'), 28)
    // The rejection carries a message for the user, so it is shown as it is and becomes null.
    const packaged = await readPresetWorkflow(listed).catch(error => showStartError(errorText(error)))
    // Builds a new object, because the one that was read stays in the workflow cache and is handed
    // out again at later reads.
    return packaged && { ...packaged, preset: attachRegistryToLivePreset(packaged.preset, this.#options.registry()) }
  }

  async #install(
    workflow: WorkflowScript,
    preset: LivePresetSummary,
    turn: Turn,
  ): Promise<DependencyInstallResult | null> {
    const { warmup, installer } = this.#options
    const requiredManagedAssetIds = workflowItemSceneBindingAssetIds(workflow, preset)
    const domains = workflowInstallDomains(workflow, preset, requiredManagedAssetIds)
    // Wind counts as a background here, so a preset with nothing but wind settings also waits for
    // the warm-up.
    const hasBackground = domains.some(domain => domain === 'backgrounds' || domain === 'physicsWind')
    const warmupResult =
      hasBackground || hasDependencyDomain(preset, 'backgrounds') ? await warmup.kickoffLocalBackgroundWarmup() : null
    if (turn.signal.aborted) return null
    this.#showProgress(turn, i18n.t('livePresets.installingRuntimeAssets'), 45)
    const result = await installer.installLivePresetDependencies(preset, {
      domains: domains.length > 0 ? domains : [noDomain],
      requiredManagedAssetIds,
    })
    if (turn.signal.aborted) return null
    const { protectedFailures, blockingFailures, failures, refreshDomains } = result
    const missing = [
      [protectedFailures, 'livePresets.protectedAssetFailed'],
      [blockingFailures, 'livePresets.itemSceneDependencyFailed'],
    ] as const
    // Tells the user about one failure only, with protected ones first. With two protected
    // failures and one blocking one, the first protected one is shown and the loop returns.
    for (const [[failure], text] of missing) {
      if (!failure) continue
      // Read the package again at the next try, since it may have been repaired by then
      clearWorkflowCache()
      const missingFiles = blockingFailures.filter(({ missingFile }) => missingFile)
      // The offer isn't awaited, so this run ends while the offer may still be open. Failures
      // other than a missing file show their own reason, or else the text of their group.
      if (failure.missingFile) void this.#options.offerNewDownload(preset, missingFiles)
      else showWarning(reasonOf(failure) || i18n.t(text))
      return null
    }
    // Failures that get this far don't stop the show, so they only lead to a warning.
    warnAboutMissingAssets(failures)
    // Joins the domains of the install and the warm-up without duplicates: ['models',
    // 'backgrounds'] and ['backgrounds'] give ['models', 'backgrounds'].
    return { ...result, refreshDomains: [...new Set([...refreshDomains, ...(warmupResult?.refreshDomains ?? [])])] }
  }

  /** Plays the workflow without storing it, so that the workflow tab keeps showing the user's own. */
  async #play({ panel, workflow, title, existingItems }: PreparedShow, turn: Turn): Promise<boolean> {
    const sounds = new ClipSounds()
    // Music that can't be read doesn't stop the show. Its names come back for the warning below.
    const missing = await readMusic(workflow, sounds)
    await stage.untilClear()
    if (turn.signal.aborted) return false
    if (missing.length > 0) showWarning(i18n.t('livePresets.musicMissing', { names: missing.join(', ') }))
    this.#hideProgress(turn)
    const reload = () => new WorkflowModelReload(panel).run(workflow, { silent: true })
    const playRequest = workflowPlayRequest({ panel, script: workflow, sounds, existingItems, reload })
    // Wraps the request's own prepare step to announce the show once it is ready. A show that
    // ended during the preparation counts as not ready and isn't announced.
    const prepare: typeof playRequest.prepare = async show => {
      const isReady = (await playRequest.prepare(show)) && !show.isOver
      if (isReady) showSuccess(i18n.t('livePresets.running', { title }))
      return isReady
    }
    // The wrapper must come after the spread, or the request's own prepare would replace it.
    const end = await stage.play({ ...playRequest, prepare }, turn)
    // An empty list keeps none of this run's clips, however the show ended.
    sounds.keepOnly([])
    return end === 'completed'
  }

  #showProgress(turn: Turn, message: string, progress: number): void {
    // The abort listener hides the row just once, so a step that gets here after a cancel must not
    // bring it back.
    if (turn.signal.aborted) return
    this.#shownRuns.add(turn)
    this.#options.view.showPreparing({ message, progress })
  }

  #hideProgress(turn: Turn): void {
    // The row goes with the last run that uses it. If A and B are both shown, hiding A leaves the
    // row to B, and hiding A again does nothing because delete returns false.
    if (this.#shownRuns.delete(turn) && this.#shownRuns.size === 0) this.#options.view.showPreparing(null)
  }
}

/** No asset has this domain, so nothing is installed. An empty list would stand for all domains. */
const noDomain = '__none__'

/**
 * Returns null so that it can serve as the result of a catch handler.
 */
function showStartError(message: string): null {
  showError(message)
  return null
}
