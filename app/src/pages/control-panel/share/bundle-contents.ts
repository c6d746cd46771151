import { CPAssetPolicy } from '../asset-policy.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { type AssetPlaces, assetOf, type BundleAsset, placesIn } from './bundle-assets.ts'
import { kindOfModel, type ModelKind } from './model-files.ts'
import { type ResourceConfig, resourceConfigOf } from './resource-configs.ts'
import { sceneItems } from './workflows/scene-files.ts'

/** Everything that the resources of a bundle need on another computer, each once. */
export class BundleContents {
  readonly #panel: Pick<Panel, 'getTab'>
  readonly #places: AssetPlaces
  readonly #assets = new Map<string, BundleAsset>()
  readonly #configs = new Map<string, ResourceConfig>()
  /** The files of others stay at home. */
  includedModels: readonly ModelKind[] = ['plain']
  /** The model that the expressions belong to, whether or not its files go along. */
  expressionModel: { readonly id: string; readonly name: string } | undefined

  constructor(panel: Pick<Panel, 'getTab' | 'modelInfo'>) {
    this.#panel = panel
    this.#places = placesIn(panel)
  }

  get assets(): readonly BundleAsset[] {
    return [...this.#assets.values()]
  }

  get resourceConfigs(): readonly ResourceConfig[] {
    return [...this.#configs.values()]
  }

  /** A resource may forbid that its file travels; what refers to it still does. */
  take(tabId: string, resource: TabResource): void {
    if (!CPAssetPolicy.canExportResource(resource)) return
    this.#take(tabId, resource, asset => CPAssetPolicy.canBundleAsset(resource, asset))
  }

  /** The user brings his whole panel elsewhere: nothing stays behind but the models that he leaves out. */
  takeWhole(tabId: string, resource: TabResource): void {
    this.#take(tabId, resource, () => true)
  }

  #take(tabId: string, resource: TabResource, mayTravel: (asset: BundleAsset) => boolean): void {
    const asset = assetOf(tabId, resource, this.#places)
    if (asset && this.#isIncluded(asset) && mayTravel(asset)) this.takeAsset(asset)
    if (asset && resource.type === 'expression') this.expressionModel = { id: asset.id, name: asset.name }
    this.#takeConfig(tabId, resource)
    const items = resource.type === 'itemScene' ? sceneItems(this.#panel, [resource]) : []
    for (const item of items) this.#take('items', item, mayTravel)
  }

  #isIncluded({ domain, id }: BundleAsset): boolean {
    return domain !== 'models' || this.includedModels.includes(kindOfModel(this.#panel, id))
  }

  takeAsset(asset: BundleAsset): void {
    const key = assetKey(asset)
    if (!this.#assets.has(key)) this.#assets.set(key, asset)
  }

  #takeConfig(tabId: string, resource: TabResource): void {
    const config = resourceConfigOf(this.#panel, tabId, resource)
    const key = `${config?.domain}:${config?.id}`
    if (config && !this.#configs.has(key)) this.#configs.set(key, config)
  }
}

/** Two clips of one name can play different files. */
function assetKey({ domain, id, fileName, vtsModelName, sourcePath }: BundleAsset): string {
  const names = domain === 'audio' ? [id] : [fileName, vtsModelName, id, sourcePath]
  return `${domain}:${names.find(Boolean) ?? ''}`
}
