import { firstFilledText } from '../../../../../shared/records.ts'
import type { Panel } from '../../control-panel/panel.ts'

/** Both texts are empty while VTube Studio shows no model. */
export interface ModelIdentity {
  readonly modelID: string
  readonly modelName: string
}

/** As far as the control panel knows it. Its tabs may still hold a model that is gone. */
export function currentLivePresetModelIdentity(panel: Panel): ModelIdentity {
  const info = panel.modelInfo
  const isEmpty = info ? info.modelLoaded === false : panel._currentModelId === ''
  if (isEmpty) return { modelID: '', modelName: '' }
  const [styles, models] = [panel.getTab('modelStyles'), panel.getTab('models')]
  const dressed = styles?.catalog?.model
  const modelID = firstFilledText(info?.modelID, dressed?.id, panel._currentModelId, models?._currentModelID)
  const listed = models?._models.find(model => model.modelID.trim() === modelID)
  return {
    modelID,
    modelName: firstFilledText(info?.modelName, dressed?.name, listed?.modelName, listed?.vtsModelName),
  }
}
