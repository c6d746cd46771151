import { errorText } from '../../../../../shared/results.ts'
import type { LivePreset } from '../../../../bridge/live-presets.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showToast, showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import type { WorkflowScript } from '../../control-panel/workflow/records.ts'
import { type AssetRegistry, attachRegistryToLivePreset } from '../asset-registry.ts'
import { hasDependencyDomain } from '../dependencies.ts'
import type { DependencyInstaller } from '../install/installer.ts'
import { tellOfMissingAssets } from '../install/missing-assets.ts'
import type { DependencyInstallResult } from '../install/records.ts'
import type { PresetFitting, PresetsPageView } from '../page-parts.ts'
import { LivePresetLoadNotice } from '../readiness/load-notice.ts'
import type { ModelConfigReadiness } from '../readiness/model-config.ts'
import type { BackgroundWarmup } from '../warmup/background-warmup.ts'
import { stageIsClear } from './clear-stage.ts'
import { workflowInstallDomains, workflowItemSceneBindingAssetIds } from './install-domains.ts'
import { type ExistingItemsDecision, PresetHost } from './preset-host.ts'
import { livePresetRuntimeKey, type PresetStage, type PresetUse } from './preset-stage.ts'
import { type PackagedPreset, readPresetWorkflow } from './preset-workflows.ts'
import { prepareWorkflowForRuntime } from './runtime-workflow.ts'

export interface ShowParts {
  readonly stage: PresetStage
  readonly view: PresetsPageView
  readonly fitting: PresetFitting
  readonly installer: DependencyInstaller
  readonly warmup: BackgroundWarmup
  readonly readiness: ModelConfigReadiness
  readonly panel: () => Promise<Panel | null>
  readonly registry: () => AssetRegistry
}

/** All that a preset needs to play. */
interface PreparedShow {
  readonly panel: Panel
  readonly workflow: WorkflowScript
  readonly preset: LivePreset
  readonly existingItems: ExistingItemsDecision
}

/** Leads a preset from one click to the end of its show. */
export class PresetShow {
  readonly #parts: ShowParts
  /** Those that the status row tells of. */
  readonly #told = new Set<PresetUse>()

  constructor(parts: ShowParts) {
    this.#parts = parts
  }

  /** The status row tells no longer of what has been given up, though its last step may still be under way. */
  followStage(): void {
    for (const use of this.#told) if (!this.#parts.stage.isWanted(use)) this.#release(use)
  }

  /** True when it has played to its end; everything else has been told. Never rejects. */
  async enableLivePreset(listed: LivePreset): Promise<boolean> {
    const { stage } = this.#parts
    const use = stage.begin(livePresetRuntimeKey(listed))
    if (!use) return false
    try {
      const show = await this.#prepare(listed, use)
      return show !== null && (await this.#play(show, use))
    } catch (error) {
      console.error('[LivePreset] use failed:', error)
      showToast(`启动失败: ${errorText(error)}`, 'error')
      return false
    } finally {
      this.#release(use)
    }
  }

  /** Null when it ends here: refused, given up by the user, or overtaken by a newer show. */
  async #prepare(listed: LivePreset, use: PresetUse): Promise<PreparedShow | null> {
    const { stage, fitting, readiness } = this.#parts
    this.#tell(use, i18n.t('livePresets.preparing'), 18)
    const panel = await this.#parts.panel()
    const packaged = await this.#read(listed, use)
    if (!packaged) return null
    await stageIsClear()
    if (!stage.isWanted(use)) return null
    const existingItems = await CPPlaybackCleanup.chooseExistingItems()
    if (existingItems === 'cancel' || !stage.isWanted(use)) return null

    const { workflow, preset } = packaged
    const slowLoadNoticeShown = LivePresetLoadNotice.show(workflow, preset)
    stage.clearWayFor(use)
    const installed = await this.#install(workflow, preset, use)
    if (!installed) return null
    const placed = prepareWorkflowForRuntime(workflow, preset, installed.installedAssets, fitting)
    const fitted = fitting.applyLivePresetModelEffectPreference(placed, preset)
    const own = { ...fitted, meta: { ...fitted.meta, ...(slowLoadNoticeShown && { slowLoadNoticeShown }) } }

    if (!(await readiness.ensureLivePresetBackgroundsReady(preset, installed.refreshDomains, own))) return null
    if (!stage.isWanted(use)) return null
    if (fitting.needsCameraBinding(preset)) {
      if (!(await fitting.openCameraRebind(preset, { runAfterBinding: true }))) return null
    }
    if (!panel) return refuse(i18n.t('livePresets.workflowRuntimeUnavailable'))
    return stage.isWanted(use) ? { panel, workflow: own, preset, existingItems } : null
  }

  async #read(listed: LivePreset, use: PresetUse): Promise<PackagedPreset | null> {
    this.#tell(use, i18n.t('livePresets.loadingWorkflow'), 28)
    const packaged = await readPresetWorkflow(listed).catch(error => refuse(errorText(error)))
    return packaged && { ...packaged, preset: attachRegistryToLivePreset(packaged.preset, this.#parts.registry()) }
  }

  async #install(
    workflow: WorkflowScript,
    preset: LivePreset,
    use: PresetUse,
  ): Promise<DependencyInstallResult | null> {
    const { stage, warmup, installer } = this.#parts
    const requiredManagedAssetIds = workflowItemSceneBindingAssetIds(workflow, preset)
    const domains = workflowInstallDomains(workflow, preset, requiredManagedAssetIds)
    const hasBackground = domains.some(domain => domain === 'backgrounds' || domain === 'physicsWind')
    const warmed =
      hasBackground || hasDependencyDomain(preset, 'backgrounds') ? await warmup.kickoffLocalBackgroundWarmup() : null
    if (!stage.isWanted(use)) return null
    this.#tell(use, i18n.t('livePresets.installingRuntimeAssets'), 45)
    const result = await installer.installLivePresetDependencies(preset, {
      domains: domains.length > 0 ? domains : [nothing],
      requiredManagedAssetIds,
    })
    if (!stage.isWanted(use)) return null
    const { protectedFailures, blockingFailures, failures, refreshDomains } = result
    const missing = [
      [protectedFailures, 'livePresets.protectedAssetFailed'],
      [blockingFailures, 'livePresets.itemSceneDependencyFailed'],
    ] as const
    for (const [[failure], text] of missing) {
      if (!failure) continue
      showWarning(reasonOf(failure) || i18n.t(text))
      return null
    }
    tellOfMissingAssets(failures)
    return { ...result, refreshDomains: [...new Set([...refreshDomains, ...(warmed?.refreshDomains ?? [])])] }
  }

  async #play({ panel, workflow, preset, existingItems }: PreparedShow, use: PresetUse): Promise<boolean> {
    const { stage } = this.#parts
    const onBegin = () => {
      stage.beginPlaying(use)
      showSuccess(i18n.t('livePresets.running', { title: preset.title || i18n.t('livePresets.unnamedShort') }))
    }
    const host = new PresetHost(panel, { workflow, existingItems, onBegin })
    const silent = await host.readMusic()
    await stageIsClear()
    if (!stage.isWanted(use)) return false
    const names = silent.map(({ name }) => name).join(', ')
    if (silent.length > 0) showWarning(i18n.t('livePresets.musicMissing', { names }))
    stage.enter(use, () => host.stop())
    this.#release(use)
    const hasPlayed = await host.play()
    stage.leave(use, hasPlayed)
    return hasPlayed
  }

  #tell(use: PresetUse, message: string, progress: number): void {
    if (!this.#parts.stage.isWanted(use)) return
    this.#told.add(use)
    this.#parts.view.showPreparing({ message, progress })
  }

  #release(use: PresetUse): void {
    this.#parts.stage.endPreparing(use)
    if (this.#told.delete(use) && this.#told.size === 0) this.#parts.view.showPreparing(null)
  }
}

/** A domain that no asset has. */
const nothing = '__none__'

function refuse(message: string): null {
  showToast(message, 'error')
  return null
}
