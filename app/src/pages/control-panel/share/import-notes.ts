import { recordOf, recordsIn, textOf } from '../../../../../shared/records.ts'
import type { ImportedShare } from '../../../../bridge/control-panel.ts'
import { i18n } from '../../../services/i18n.ts'
import type { Panel } from '../panel.ts'
import { keptSettings } from './kept-settings.ts'
import { missingText } from './outcome.ts'

type Share = Pick<ImportedShare, 'manifest' | 'imported' | 'skipped' | 'unread'>

/** Returns the messages that the user should see after an import. */
export function notesOn(panel: Pick<Panel, 'getTab' | 'modelInfo'>, share: Share): readonly string[] {
  return [
    missingText('cp.share.unknownFiles', share.unread),
    missingText('cp.share.kept', keptSettings(share.manifest.resourceConfigs)),
    ...modelNotes(panel, share),
  ]
}

/** Says which model an imported expression needs, since expressions work only while their model is loaded. */
function modelNotes(panel: Pick<Panel, 'getTab' | 'modelInfo'>, share: Share): readonly string[] {
  const models = panel.getTab('models')?.listWorkflowResources() ?? []
  const { id, name } = expressionModelOf(share)
  const known = models.find(model => model.id === id)
  const modelName = name || known?.name
  if (!modelName || id === panel.modelInfo?.modelID) return []
  const isComing = [...share.imported, ...share.skipped].some(({ domain }) => domain === 'models')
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
export function expressionModelOf({ manifest, imported, skipped }: Omit<Share, 'unread'>) {
  const { expressionModel, resourceConfigs, folderKey } = manifest
  const given = recordOf(expressionModel)
  const configs = recordsIn(resourceConfigs)
  if (given.id || !configs.some(({ domain }) => domain === 'expressions')) {
    return { id: textOf(given.id), name: textOf(given.name) }
  }
  const [model, ...others] = [...imported, ...skipped].filter(({ domain }) => domain === 'models')
  return model && others.length === 0 ? model : { id: textOf(folderKey), name: '' }
}
