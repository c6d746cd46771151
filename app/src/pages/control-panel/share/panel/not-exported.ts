import { recordOf } from '../../../../../../shared/records.ts'
import { cpStateStore } from '../../../../services/cp-state-store.ts'
import { i18n } from '../../../../services/i18n.ts'
import { joinedNames } from '../../../../services/user-language.ts'
import { CP_MODEL_STYLE_STATE_KEY } from '../../model-styles/style-record.ts'
import { cpBuildModelStyleSnapshot } from '../../model-styles/style-snapshot.ts'
import type { Panel } from '../../panel.ts'

/**
 * Returns what the user has set up for their models, but what an exported control panel doesn't contain: colours, and the
 * folders of expressions of models that aren't loaded.
 */
export function modelSettingsNotExported(panel: Panel): readonly string[] {
  const hasColors = cpBuildModelStyleSnapshot(cpStateStore.getUi(CP_MODEL_STYLE_STATE_KEY)).groups.length > 0
  const folders = modelsWithOtherFolders(panel)
  return [
    hasColors ? i18n.t('cp.tabModelStyles') : '',
    folders.length > 0 ? i18n.t('cp.controlShare.expressionFolders', { names: joinedNames(folders) }) : '',
  ]
}

function modelsWithOtherFolders(panel: Panel): readonly string[] {
  const expressions = panel.getTab('expressions')
  const models = panel.getTab('models')?._models ?? []
  if (!expressions) return []
  const { _folderStore: store } = expressions
  const { folderKey: exported } = expressions._shareOptions()
  const others = models.filter(({ modelID }) => modelID !== exported && modelID in recordOf(store.state.models))
  return others.filter(({ modelID }) => store.getFolders(modelID).length > 0).map(({ modelName }) => modelName)
}
