import { recordOf, recordsIn, textOf } from '../../../../../shared/records.ts'
import type { ImportedBundle } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import type { Panel } from '../panel.ts'
import { keptSettings } from './kept-settings.ts'
import { missingText } from './outcome.ts'

type Bundle = Pick<ImportedBundle, 'manifest' | 'imported' | 'skipped' | 'unread' | 'webPages'>

/** Returns the messages that the user should see after an import. */
export function notesOn(panel: Pick<Panel, 'getTab' | 'modelInfo'>, bundle: Bundle): readonly string[] {
  return [
    missingText('cp.share.unknownFiles', bundle.unread),
    missingText('cp.share.foreignPages', bundle.webPages),
    missingText('cp.share.kept', keptSettings(bundle.manifest.resourceConfigs)),
    ...modelNotes(panel, bundle),
  ]
}

/** Says which model an imported expression needs, since expressions work only while their model is loaded. */
function modelNotes(panel: Pick<Panel, 'getTab' | 'modelInfo'>, bundle: Bundle): readonly string[] {
  const models = panel.getTab('models')?.listWorkflowResources() ?? []
  const { id, name } = expressionModelOf(bundle)
  const known = models.find(model => model.id === id)
  const modelName = name || known?.name
  if (!modelName || id === panel.modelInfo?.modelID) return []
  const isComing = [...bundle.imported, ...bundle.skipped].some(({ domain }) => domain === 'models')
  const isMissing = models.length > 0 && !known && !isComing
  return [
    i18n.t('cp.share.expressionsOf', { name: modelName }),
    missingText('cp.share.notHere', isMissing ? [modelName] : []),
  ]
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
