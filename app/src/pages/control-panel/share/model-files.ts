import { delay } from '../../../../../shared/async/time-limit.ts'
import { CPAssetPolicy } from '../asset-policy.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { bareAssetOf, placesIn } from './bundle-assets.ts'

/** Whoever gets the file of an encrypted model can use what its buyer has paid for. */
export type ModelKind = 'plain' | 'encrypted'

/** A model that goes along with what the user has chosen. */
export interface ModelFile {
  readonly name: string
  readonly kind: ModelKind
}

export function modelFilesOf(
  panel: Pick<Panel, 'getTab' | 'modelInfo'>,
  resources: readonly TabResource[],
): readonly ModelFile[] {
  const places = placesIn(panel)
  const assets = resources.flatMap(resource => bareAssetOf(resource.moduleId ?? '', resource, places) ?? [])
  const models = new Map(assets.filter(({ domain }) => domain === 'models').map(({ id, name }) => [id, name]))
  return [...models].map(([id, name]) => ({ name, kind: kindOfModel(panel, id) }))
}

/** What VTube Studio does not list may be encrypted. */
export function kindOfModel(panel: Pick<Panel, 'getTab'>, modelID: string): ModelKind {
  const model = panel.getTab('models')?.resolveWorkflowResource(modelID, 'model')
  return model && !CPAssetPolicy.isProtected(model) ? 'plain' : 'encrypted'
}

/** Before a question. VTube Studio can be silent for long, and the user is to see that his click has arrived. */
export function glanceAtModelKinds(panel: Pick<Panel, 'getTab'>): Promise<void> {
  return Promise.race([readModelKinds(panel), delay(500)])
}

/** The list need not have been read yet. */
export async function readModelKinds(panel: Pick<Panel, 'getTab'>): Promise<void> {
  const models = panel.getTab('models')
  if (models && !models._hasFetched) await models._fetchModels({ silent: true })
}
