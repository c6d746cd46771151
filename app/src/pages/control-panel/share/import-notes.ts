import { recordOf, recordsIn, textOf } from '../../../../../shared/records.ts'
import type { ImportedBundle } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import type { Panel } from '../panel.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { keptSettings } from './kept-settings.ts'
import { missingText } from './outcome.ts'
import { missingNames } from './workflows/annotate.ts'

type Bundle = Pick<ImportedBundle, 'manifest' | 'imported' | 'skipped' | 'unread' | 'webPages'>

/** Returns the messages that the user should see after an import. `added` are the imported workflows. */
export function notesOn(
  panel: Pick<Panel, 'getTab' | 'modelInfo'>,
  bundle: Bundle,
  added: readonly WorkflowScript[] = [],
): readonly string[] {
  const model = neededModelOf(panel, bundle)
  const needsRestart = plainModelsIn(bundle).length > 0 && panel.getTab('models')?.areModelsMissing
  return [
    missingText('cp.share.notHere', [...missingNames(added), model?.isMissing ? model.name : '']),
    missingText('cp.share.unknownFiles', bundle.unread),
    missingText('cp.share.foreignPages', bundle.webPages),
    missingText('cp.share.kept', keptSettings(bundle.manifest.resourceConfigs)),
    model ? i18n.t('cp.share.expressionsOf', { name: model.name }) : '',
    needsRestart ? i18n.t('cp.restart.modelsWhy') : '',
  ]
}

/** Returns the imported models that VTube Studio finds only when it starts. The launcher starts encrypted ones itself. */
export function plainModelsIn({ imported }: Pick<Bundle, 'imported'>): Bundle['imported'] {
  return imported.filter(({ domain, installedAsEncryptedModel }) => domain === 'models' && !installedAsEncryptedModel)
}

/**
 * Returns the model that imported expressions need, since they work only while their model is loaded. Null if it is
 * loaded now.
 */
function neededModelOf(panel: Pick<Panel, 'getTab' | 'modelInfo'>, bundle: Bundle) {
  const models = panel.getTab('models')?.listWorkflowResources() ?? []
  const { id, name } = expressionModelOf(bundle)
  const known = models.find(model => model.id === id)
  const modelName = name || known?.name
  if (!modelName || id === panel.modelInfo?.modelID) return null
  const isComing = [...bundle.imported, ...bundle.skipped].some(({ domain }) => domain === 'models')
  return { name: modelName, isMissing: models.length > 0 && !known && !isComing }
}

/**
 * Returns the model of a bundle's expressions. Earlier versions don't name it: then it is the bundle's only model, or
 * the one that its folders belong to.
 */
export function expressionModelOf({ manifest, imported, skipped }: Omit<Bundle, 'unread' | 'webPages'>) {
  const { expressionModel, resourceConfigs, folderKey } = manifest
  const given = recordOf(expressionModel)
  const configs = recordsIn(resourceConfigs)
  if (given.id || !configs.some(({ domain }) => domain === 'expressions')) {
    return { id: textOf(given.id), name: textOf(given.name) }
  }
  const [model, ...others] = [...imported, ...skipped].filter(({ domain }) => domain === 'models')
  return model && others.length === 0 ? model : { id: textOf(folderKey), name: '' }
}
