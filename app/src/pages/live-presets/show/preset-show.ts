import { errorText } from '../../../../../shared/results.ts'
import type { LivePreset } from '../../../../bridge/live-presets.ts'
import { apiService } from '../../../services/api-service.ts'
import { i18n } from '../../../services/i18n.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { showSuccess, showToast, showWarning } from '../../../utils/toast.ts'
import type { Panel } from '../../control-panel/panel.ts'
import { CPPlaybackCleanup } from '../../control-panel/workflow/cleanup/playback-cleanup.ts'
import type { WorkflowScript } from '../../control-panel/workflow/records.ts'
import { attachRegistryToLivePreset, type AssetRegistry } from '../asset-registry.ts'
import { hasDependencyDomain } from '../dependencies.ts'
import type { DependencyInstaller } from '../install/installer.ts'
import type { DependencyInstallResult } from '../install/records.ts'
import type { PresetFitting, PresetsView } from '../page-parts.ts'
import { LivePresetLoadNotice } from '../readiness/load-notice.ts'
import type { ModelConfigReadiness } from '../readiness/model-config.ts'
import type { BackgroundWarmup } from '../warmup/background-warmup.ts'
import { stageIsClear } from './clear-stage.ts'
import { workflowInstallDomains, workflowItemSceneBindingAssetIds } from './install-domains.ts'
import { packagedWorkflow } from './packaged-workflow.ts'
import { type ExistingItemsDecision, PresetHost } from './preset-host.ts'
import { livePresetRuntimeKey, type PresetStage, type PresetUse } from './preset-stage.ts'
import { prepareWorkflowForRuntime } from './runtime-workflow.ts'

export interface ShowParts {
  readonly stage: PresetStage
  readonly view: PresetsView
  readonly fitting: PresetFitting
  readonly installer: DependencyInstaller
  readonly warmup: BackgroundWarmup
  readonly readiness: ModelConfigReadiness
  readonly panel: () => Promise<Panel | null>
  readonly registry: () => AssetRegistry
  /** The status row belongs to somebody else again. */
  readonly hideStatus: () => void
}
