import { delay } from '../../../../../shared/async/time-limit.ts'
import { CPAssetPolicy } from '../asset-policy.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { assetContextOf, bareAssetOf } from './bundle-assets.ts'

/** Encrypted models are sold: anybody with such a file could use the model without buying it. */
export type ModelKind = 'plain' | 'encrypted'

/** A model whose files would go into the bundle. */
export interface SharedModel {
  readonly id: string
  readonly name: string
  readonly kind: ModelKind
}

export function modelFilesOf(
  panel: Pick<Panel, 'getTab' | 'modelInfo'>,
  resources: readonly TabResource[],
): readonly SharedModel[] {
  const context = assetContextOf(panel)
  const assets = resources.flatMap(resource => bareAssetOf(resource.moduleId ?? '', resource, context) ?? [])
  const models = new Map(assets.filter(({ domain }) => domain === 'models').map(({ id, name }) => [id, name]))
  return [...models].map(([id, name]) => ({ id, name, kind: kindOfModel(panel, id) }))
}

/** Returns the kind of a model. A model that VTube Studio doesn't list counts as encrypted. */
function kindOfModel(panel: Pick<Panel, 'getTab'>, modelID: string): ModelKind {
  const model = panel.getTab('models')?.resolveWorkflowResource(modelID, 'model')
  return model ? kindOfCard(model) : 'encrypted'
}

export function kindOfCard(model: TabResource): ModelKind {
  return CPAssetPolicy.isProtected(model) ? 'encrypted' : 'plain'
}

/**
 * Loads the list of models before a dialog, but waits only briefly: VTube Studio may not answer for long, and the user
 * must see that their click worked.
 */
export function readModelKindsBriefly(panel: Pick<Panel, 'getTab'>): Promise<void> {
  return Promise.race([readModelKinds(panel), delay(500)])
}

async function readModelKinds(panel: Pick<Panel, 'getTab'>): Promise<void> {
  const models = panel.getTab('models')
  if (models && !models._hasFetched) await models._fetchModels({ silent: true })
}
