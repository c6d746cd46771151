import { errorText } from '../../../../../shared/results.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { isVtsClosed } from '../../../services/late-answer.ts'
import { inUserLanguage, reasonOf } from '../../../services/user-language.ts'
import type { Turn } from '../../../stage/show.ts'
import { stage } from '../../../stage/stage.ts'
import { showError, showSuccess, showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { ClipSounds } from '../../control-panel/workflow/audio/clip-sounds.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import { WorkflowModelReload } from '../../control-panel/workflow/reload/model-reload.ts'
import { vtsAnswers } from '../../control-panel/workflow/run/vts-answers.ts'
import { type ExistingItemsDecision, workflowPiece } from '../../control-panel/workflow/run/workflow-piece.ts'
import type { WorkflowScript } from '../../control-panel/workflow/workflow-records.ts'
import { type AssetRegistry, attachRegistryToLivePreset } from '../asset-registry.ts'
import { hasDependencyDomain } from '../dependencies.ts'
import type { AssetFailure, DependencyInstallResult } from '../install/install-records.ts'
import type { DependencyInstaller } from '../install/installer.ts'
import { tellOfMissingAssets } from '../install/missing-assets.ts'
import type { PresetFitting, PresetsPageView } from '../page-parts.ts'
import { LivePresetLoadNotice } from '../readiness/load-notice.ts'
import type { ModelConfigReadiness } from '../readiness/model-config.ts'
import { bringNewModels } from '../readiness/new-models.ts'
import type { BackgroundWarmup } from '../warmup/background-warmup.ts'
import { workflowInstallDomains, workflowItemSceneBindingAssetIds } from './install-domains.ts'
import { noteUse } from './left-on-stage.ts'
import { livePresetRuntimeKey } from './preset-key.ts'
import { readMusic } from './preset-music.ts'
import { forgetPresetWorkflows, type PackagedPreset, readPresetWorkflow } from './preset-workflows.ts'
import { prepareWorkflowForRuntime } from './runtime-workflow.ts'

export interface ShowParts {
  readonly view: PresetsPageView
  readonly fitting: PresetFitting
  readonly installer: DependencyInstaller
  readonly warmup: BackgroundWarmup
  readonly readiness: ModelConfigReadiness
  readonly panel: () => Promise<Panel>
  readonly registry: () => AssetRegistry
  readonly offerNewDownload: (preset: LivePresetSummary, lacks: readonly AssetFailure[]) => Promise<void>
}

/** All that a preset needs to play. */
interface PreparedShow {
  readonly panel: Panel
  readonly workflow: WorkflowScript
  readonly title: string
  readonly existingItems: ExistingItemsDecision
}

/** Leads a preset from one click to the end of its show. */
export class PresetShow {
  readonly #parts: ShowParts
  /** Those that the status row tells of. */
  readonly #told = new Set<Turn>()

  constructor(parts: ShowParts) {
    this.#parts = parts
  }

  /** True when it has played to its end; everything else has been told. Never rejects. */
  async enableLivePreset(listed: LivePresetSummary): Promise<boolean> {
    const turn = stage.announce(livePresetRuntimeKey(listed))
    if (!turn) return false
    noteUse(listed)
    // Its last step may still be under way when it is given up
    turn.signal.addEventListener('abort', () => this.#hush(turn))
    try {
      const show = await this.#prepare(listed, turn)
      return show !== null && (await this.#play(show, turn))
    } catch (error) {
      console.error('[LivePreset] use failed:', error)
      showError(i18n.t('livePresets.startFailed', { reason: inUserLanguage(errorText(error)) }))
      return false
    } finally {
      stage.withdraw(turn)
    }
  }

  /** Null when it ends here: refused, given up by the user, or overtaken by a newer show. */
  async #prepare(listed: LivePresetSummary, turn: Turn): Promise<PreparedShow | null> {
    const { fitting, readiness } = this.#parts
    this.#tell(turn, i18n.t('livePresets.preparing'), 18)
    const panel = await this.#parts.panel()
    const packaged = await this.#read(listed, turn)
    if (!packaged || !(await vtsAnswers(turn.signal))) return null
    await stage.untilClear()
    const existingItems = turn.signal.aborted ? 'cancel' : await CPPlaybackCleanup.chooseExistingItems()
    if (existingItems === 'cancel' || turn.signal.aborted) return null

    const { workflow, preset } = packaged
    const slowLoadNoticeShown = LivePresetLoadNotice.show(workflow, preset)
    stage.makeWayFor(turn)
    const installed = await this.#install(workflow, preset, turn)
    if (!installed) return null
    const placed = prepareWorkflowForRuntime(workflow, preset, installed.installedAssets, fitting)
    const fitted = fitting.applyLivePresetModelEffectPreference(placed, preset)
    const own = { ...fitted, meta: { ...fitted.meta, ...(slowLoadNoticeShown && { slowLoadNoticeShown }) } }

    const { refreshDomains } = installed
    if (refreshDomains.includes('models') && !(await bringNewModels(panel, own, turn.signal))) return null
    if (!(await readiness.ensureLivePresetBackgroundsReady(preset, refreshDomains, own))) return null
    if (turn.signal.aborted) return null
    if (fitting.needsCameraBinding(preset)) {
      if (!(await fitting.openCameraRebind(preset, { runAfterBinding: true }))) return null
    }
    return { panel, workflow: own, title: preset.title || i18n.t('livePresets.unnamedShort'), existingItems }
  }

  async #read(listed: LivePresetSummary, turn: Turn): Promise<PackagedPreset | null> {
    this.#tell(turn, i18n.t('livePresets.loadingWorkflow'), 28)
    const packaged = await readPresetWorkflow(listed).catch(error => refuse(errorText(error)))
    return packaged && { ...packaged, preset: attachRegistryToLivePreset(packaged.preset, this.#parts.registry()) }
  }

  async #install(
    workflow: WorkflowScript,
    preset: LivePresetSummary,
    turn: Turn,
  ): Promise<DependencyInstallResult | null> {
    const { warmup, installer } = this.#parts
    const requiredManagedAssetIds = workflowItemSceneBindingAssetIds(workflow, preset)
    const domains = workflowInstallDomains(workflow, preset, requiredManagedAssetIds)
    const hasBackground = domains.some(domain => domain === 'backgrounds' || domain === 'physicsWind')
    const warmed =
      hasBackground || hasDependencyDomain(preset, 'backgrounds') ? await warmup.kickoffLocalBackgroundWarmup() : null
    if (turn.signal.aborted) return null
    this.#tell(turn, i18n.t('livePresets.installingRuntimeAssets'), 45)
    const result = await installer.installLivePresetDependencies(preset, {
      domains: domains.length > 0 ? domains : [nothing],
      requiredManagedAssetIds,
    })
    if (turn.signal.aborted) return null
    const { protectedFailures, blockingFailures, failures, refreshDomains } = result
    const missing = [
      [protectedFailures, 'livePresets.protectedAssetFailed'],
      [blockingFailures, 'livePresets.itemSceneDependencyFailed'],
    ] as const
    for (const [[failure], text] of missing) {
      if (!failure) continue
      // The next try is to see what is there then
      forgetPresetWorkflows()
      const lacks = blockingFailures.filter(({ missingFile }) => missingFile)
      if (failure.missingFile) void this.#parts.offerNewDownload(preset, lacks)
      else showWarning(reasonOf(failure) || i18n.t(text))
      return null
    }
    tellOfMissingAssets(failures)
    return { ...result, refreshDomains: [...new Set([...refreshDomains, ...(warmed?.refreshDomains ?? [])])] }
  }

  /** Nobody sees its workflow and nothing of it is stored, so the workflow tab goes on showing what the user works on. */
  async #play({ panel, workflow, title, existingItems }: PreparedShow, turn: Turn): Promise<boolean> {
    const sounds = new ClipSounds()
    const missing = await readMusic(workflow, sounds)
    await stage.untilClear()
    if (turn.signal.aborted) return false
    if (missing.length > 0) showWarning(i18n.t('livePresets.musicMissing', { names: missing.join(', ') }))
    this.#hush(turn)
    const reload = () => new WorkflowModelReload(panel).run(workflow, { silent: true })
    const piece = workflowPiece({ panel, script: workflow, sounds, existingItems, reload })
    const prepare: typeof piece.prepare = async show => {
      const isReady = (await piece.prepare(show)) && !show.isOver
      if (isReady) showSuccess(i18n.t('livePresets.running', { title }))
      return isReady
    }
    const wasSeen = async () => !(await isVtsClosed())
    const end = await stage.play({ ...piece, prepare, wasSeen }, turn)
    sounds.keepOnly([])
    return end === 'completed'
  }

  #tell(turn: Turn, message: string, progress: number): void {
    if (turn.signal.aborted) return
    this.#told.add(turn)
    this.#parts.view.showPreparing({ message, progress })
  }

  #hush(turn: Turn): void {
    if (this.#told.delete(turn) && this.#told.size === 0) this.#parts.view.showPreparing(null)
  }
}

/** A domain that no asset has. */
const nothing = '__none__'

function refuse(message: string): null {
  showError(message)
  return null
}
