import { pageContainer } from '../../../js/page-containers.ts'
import { LiveModelWatch } from '../../models/live-model.ts'
import { livePresetModelEffectIdentity } from '../calibration/model-effect-identity.ts'
import type { ModelIdentity } from '../calibration/model-on-stage.ts'
import { PresetsPage } from './presets-page.ts'

const container = () => pageContainer('live-presets')

/** The page in the launcher's sidebar. It watches the current model itself, since the control panel may be closed. */
class LauncherPresetsPage extends PresetsPage {
  #model: LiveModelWatch | undefined

  override get modelOnStage(): ModelIdentity {
    const { id = '', name = '' } = this.#model?.current ?? {}
    return { modelID: id, modelName: name }
  }

  override async init(): Promise<void> {
    await super.init()
    // Without such effects, don't ask for the model: VTube Studio might ask the user to allow the plugin
    const hasModelEffects = this.livePresets.some(
      preset => livePresetModelEffectIdentity(preset).hasModelSpecificEffects,
    )
    if (!hasModelEffects || this.#model) return
    this.#model = new LiveModelWatch(() => this.view.render())
    this.#model.watchWhileVisible(container())
    this.#model.follow()
  }
}

/** The page in the launcher's sidebar. Other pages read the installed packages from it. */
export const livePresetsPage = new LauncherPresetsPage({
  isEmbedded: false,
  panel: null,
  container,
  // Also true behind the control panel, which the user may have opened from this page
  acceptsShortcuts: () => container().offsetWidth > 0,
})
