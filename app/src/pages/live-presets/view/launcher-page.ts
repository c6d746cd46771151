import { pageContainer } from '../../../js/page-containers.ts'
import { LiveModelWatch } from '../../models/live-model.ts'
import { livePresetModelEffectIdentity } from '../calibration/model-effect-identity.ts'
import type { ModelIdentity } from '../calibration/model-on-stage.ts'
import { PresetsPage } from './presets-page.ts'

const place = () => pageContainer('live-presets')

/** While the control panel is closed, nobody else looks which model is on stage. */
class LauncherPresetsPage extends PresetsPage {
  #model: LiveModelWatch | undefined

  override get modelOnStage(): ModelIdentity {
    const { id = '', name = '' } = this.#model?.current ?? {}
    return { modelID: id, modelName: name }
  }

  override async init(): Promise<void> {
    await super.init()
    // Where no card tells of it, VTube Studio need not ask its user whether the launcher may look
    const matters = this.livePresets.some(preset => livePresetModelEffectIdentity(preset).hasModelSpecificEffects)
    if (!matters || this.#model) return
    this.#model = new LiveModelWatch(() => this.view.render())
    this.#model.watchOver(place())
    this.#model.follow()
  }
}

/** The page of the launcher. Other pages ask it which packages are installed. */
export const livePresetsPage = new LauncherPresetsPage({
  isEmbedded: false,
  panel: null,
  place,
  // Also behind the control panel, which the user may have opened from here
  hasKeys: () => place().offsetWidth > 0,
})
