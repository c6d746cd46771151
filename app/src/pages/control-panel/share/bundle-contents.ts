import { CPAssetPolicy } from '../asset-policy.ts'
import type { Panel } from '../panel.ts'
import type { TabResource } from '../resource.ts'
import { type AssetContext, assetContextOf, assetOf, type BundleAsset } from './bundle-assets.ts'
import { type ResourceConfig, resourceConfigOf } from './resource-configs.ts'
import { sceneItems } from './workflows/scene-files.ts'

/** Collects the assets and settings that resources need on another computer, without duplicates. */
export class BundleContents {
  readonly #panel: Pick<Panel, 'getTab'>
  readonly #context: AssetContext
  readonly #assets = new Map<string, BundleAsset>()
  readonly #configs = new Map<string, ResourceConfig>()
  /** Ids of the models that the user has chosen. Files of others aren't added to the bundle. */
  includedModels: readonly string[] = []
  /** The model of the bundle's expressions, even if its files aren't in the bundle. */
  expressionModel: { readonly id: string; readonly name: string } | undefined

  constructor(panel: Pick<Panel, 'getTab' | 'modelInfo'>) {
    this.#panel = panel
    this.#context = assetContextOf(panel)
  }

  get assets(): readonly BundleAsset[] {
    return [...this.#assets.values()]
  }

  get resourceConfigs(): readonly ResourceConfig[] {
    return [...this.#configs.values()]
  }

  /** Adds a resource. Some resources forbid to share their file: then only their settings are added. */
  add(tabId: string, resource: TabResource): void {
    if (!CPAssetPolicy.canExportResource(resource)) return
    this.#addResource(tabId, resource, asset => CPAssetPolicy.canBundleAsset(resource, asset))
  }

  /**
   * Adds a resource with its file in any case, for an export of the whole control panel. Only models can still be left
   * out.
   */
  addWithFile(tabId: string, resource: TabResource): void {
    this.#addResource(tabId, resource, () => true)
  }

  #addResource(tabId: string, resource: TabResource, canShare: (asset: BundleAsset) => boolean): void {
    const asset = assetOf(tabId, resource, this.#context)
    if (asset && this.#isIncluded(asset) && canShare(asset)) this.addAsset(asset)
    if (asset && resource.type === 'expression') this.expressionModel = { id: asset.id, name: asset.name }
    this.#addConfig(tabId, resource)
    const items = resource.type === 'itemScene' ? sceneItems(this.#panel, [resource]) : []
    for (const item of items) this.#addResource('items', item, canShare)
  }

  #isIncluded({ domain, id }: BundleAsset): boolean {
    return domain !== 'models' || this.includedModels.includes(id)
  }

  addAsset(asset: BundleAsset): void {
    const key = assetKey(asset)
    if (!this.#assets.has(key)) this.#assets.set(key, asset)
  }

  #addConfig(tabId: string, resource: TabResource): void {
    const config = resourceConfigOf(this.#panel, tabId, resource)
    const key = `${config?.domain}:${config?.id}`
    if (config && !this.#configs.has(key)) this.#configs.set(key, config)
  }
}

/** Clips are told apart by their id, since two clips with the same name can have different files. */
function assetKey({ domain, id, fileName, vtsModelName, sourcePath }: BundleAsset): string {
  const names = domain === 'audio' ? [id] : [fileName, vtsModelName, id, sourcePath]
  return `${domain}:${names.find(Boolean) ?? ''}`
}
