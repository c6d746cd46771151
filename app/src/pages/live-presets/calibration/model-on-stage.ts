import { firstFilledText } from '../../../../../shared/records.ts'
import type { Panel } from '../../control-panel/panel.ts'

/** The model that VTube Studio shows. Both texts are empty if there is none. */
export interface ModelIdentity {
  readonly modelID: string
  readonly modelName: string
}

/**
 * Returns the current model as far as the control panel knows it. Its tabs can still name a model that was unloaded, so
 * `modelInfo` comes first.
 */
export function currentLivePresetModelIdentity(panel: Panel): ModelIdentity {
  const info = panel.modelInfo
  const isEmpty = info ? info.modelLoaded === false : panel._currentModelId === ''
  if (isEmpty) return { modelID: '', modelName: '' }
  const [styles, models] = [panel.getTab('modelStyles'), panel.getTab('models')]
  const styledModel = styles?.catalog?.model
  const modelID = firstFilledText(info?.modelID, styledModel?.id, panel._currentModelId, models?._currentModelID)
  const listed = models?._models.find(model => model.modelID.trim() === modelID)
  return {
    modelID,
    modelName: firstFilledText(info?.modelName, styledModel?.name, listed?.modelName, listed?.vtsModelName),
  }
}
