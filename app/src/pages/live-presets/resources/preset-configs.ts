/*
 * Gathers settings from two sources, the preset's own list and the data of its assets, and turns
 * them into one list of configs with unique domain and id. Each config first gets its lasting id,
 * then the new names of renamed files, and only then is it filtered and compared with the others.
 * The install records are needed for both steps, so the result depends on what is installed at the
 * time of the call.
 */
import { isPanelSetting, rulesOfDomain } from '../../../../../shared/asset-domains.ts'
import { firstFilledText, isRecord, recordOf, recordsIn, type UnknownRecord } from '../../../../../shared/records.ts'
import type { LivePresetSummary } from '../../../../bridge/live-presets.ts'
import { type Dependency, dependenciesOf } from '../dependencies.ts'
import type { InstalledAssets } from '../install/install-records.ts'
import { findInstalledAssetRecord } from '../install/installed-assets.ts'
import { collisionRenamedDependencyRefs, rewriteLivePresetResourceConfigReferences } from './collision-renames.ts'
import { resourceConfigIdsForDependency } from './config-ids.ts'
import { managedDependencyId, officialCameraDependencyKey } from './managed-ids.ts'
import { officialSource } from './official-folder.ts'

/** A preset's settings for one card of the control panel. */
export interface PresetResourceConfig extends UnknownRecord {
  readonly domain: string
  /**
   * Unique only within its domain. It is never empty in the results of
   * `resourceConfigsFromLivePreset`.
   */
  readonly id: string
  readonly source: string
  readonly data: UnknownRecord
}

/** Returns all settings of a preset, without duplicates. Settings for files of the user's own are left out. */
export function resourceConfigsFromLivePreset(
  preset: LivePresetSummary,
  {
    installedAssets,
    domains = [],
  }: { readonly installedAssets: InstalledAssets; readonly domains?: readonly string[] },
): readonly PresetResourceConfig[] {
  const renames = collisionRenamedDependencyRefs(preset, installedAssets)
  const isWanted = domainFilter(domains)
  const configs = new Map<string, PresetResourceConfig>()
  for (const given of configsIn(preset, installedAssets)) {
    // Renaming must come before the key is built. Otherwise settings under the old and the new
    // name of one file would both be kept.
    const config = rewriteLivePresetResourceConfigReferences(given, renames)
    const [domain, id] = [firstFilledText(config.domain), firstFilledText(config.id)]
    const key = `${domain}:${id}`
    // The first config with a key wins, and since the preset's own list is read first, it takes
    // precedence over the assets' data. Configs without an id or without a data record are dropped
    // too.
    if (
      !id ||
      !isRecord(config.data) ||
      rulesOfDomain(domain)?.settings !== 'panel' ||
      !isWanted(domain) ||
      configs.has(key)
    )
      continue
    const { source, data } = config
    configs.set(key, {
      ...config,
      domain,
      id,
      source: firstFilledText(source) || officialSource,
      data: { ...data },
    })
  }
  return [...configs.values()]
}

/** Returns a function that accepts the given domains, or all if there are none. `backgrounds` includes the wind. */
export function domainFilter(domains: readonly string[]): (domain: string) => boolean {
  // Blank names are removed, so a list of blanks accepts all domains, just like an empty list.
  const wanted = new Set(domains.map(domain => domain.trim().toLowerCase()).filter(Boolean))
  // Wind settings have a domain of their own but are applied together with the backgrounds. Asking
  // for `physicsWind` alone does not include the backgrounds.
  if (wanted.has('backgrounds')) wanted.add('physicswind')
  return domain => wanted.size === 0 || wanted.has(domain.trim().toLowerCase())
}

function configsIn(preset: LivePresetSummary, installed: InstalledAssets): readonly UnknownRecord[] {
  const dependencies = dependenciesOf(preset)
  const cameras = dependencies.filter(({ listed }) => listed.domain === 'cameras')
  // Finds the camera dependency that a listed config belongs to, by its asset id or by the id of
  // its group. Without a match, the config has to supply its own id and name.
  const cameraOf = ({ domain, id }: UnknownRecord) =>
    cameras.find(({ listed }) => domain === 'cameras' && [listed.assetId, groupIdOf(listed)].includes(id)) ?? null
  // This order decides which duplicate is kept later, so the preset's list must stay in front.
  return [
    ...recordsIn(preset.resourceConfigs).map(config =>
      normalizeManagedResourceConfig(preset, config, installed, cameraOf(config)),
    ),
    ...dependencies.flatMap(dependency => configsOf(preset, dependency, installed)),
  ]
}

/** Returns the id that a group of cameras had on its creator's computer. */
function groupIdOf({ configData }: Dependency['listed']): unknown {
  return recordOf(recordOf(configData).folder).id
}

/**
 * Makes one config for each name under which the asset may be known. Those that end with the same
 * domain and id are reduced to the first by `resourceConfigsFromLivePreset`.
 */
function configsOf(
  preset: LivePresetSummary,
  dependency: Dependency,
  installed: InstalledAssets,
): readonly UnknownRecord[] {
  const { asset, listed } = dependency
  const { domain, configData } = asset
  if (!isRecord(configData) || rulesOfDomain(domain)?.settings !== 'panel') return []
  const isItem = domain === 'items'
  // For an item, only `load` and `order` count as settings. Other data alone gives no config.
  if (isItem && !configData.load && !configData.order) return []
  const record = findInstalledAssetRecord(dependency, installed)
  return resourceConfigIdsForDependency(domain, dependency, record).map(id => {
    // An id or name in the asset's data is preferred, and the name from the lookup fills a gap.
    const named = {
      id: configData.id || id,
      name: firstFilledText(configData.name, asset.title, listed.title, id),
    }
    // `named` is spread again after the asset's data, so that a blank id or name there does not
    // replace the filled one. Items get neither in their data and are identified by `fileName`.
    const config = {
      domain,
      id,
      type: isItem ? 'item' : domain,
      ...(isItem && { fileName: id }),
      data: { ...(!isItem && named), ...configData, ...(!isItem && named) },
    }
    return normalizeManagedResourceConfig(preset, config, installed, dependency)
  })
}

/** Gives cameras and lights an id that stays the same in all versions, since they have no file name. */
function normalizeManagedResourceConfig(
  preset: LivePresetSummary,
  config: UnknownRecord,
  installed: InstalledAssets,
  dependency: Dependency | null,
): UnknownRecord {
  const { asset, listed } = dependency ?? { asset: null, listed: null }
  const domain = firstFilledText(config.domain, asset?.domain)
  // Domains that are not pure panel settings keep the id they have, which for files is the name on
  // the disk.
  if (!isPanelSetting(domain)) return config
  const data = recordOf(config.data)
  const isCamera = domain === 'cameras'
  // Cameras and lights find their ids in different ways, but both prefer one that is already
  // registered.
  const id = isCamera ? cameraIdOf(config, dependency) : overlayIdOf(config, installed, dependency)
  const name = data.name ?? (config.name || data.title)
  // Used for cameras only. A source in the data is kept, while `meta.source` is always set, so
  // `isOfficial` recognises the camera either way.
  const officialMembers = {
    source: firstFilledText(data.source) || officialSource,
    meta: {
      ...recordOf(data.meta),
      source: officialSource,
      packageId: preset.packageId,
      assetId: listed?.assetId ?? '',
      officialCameraKey: id,
    },
  }
  // A group of cameras also has its id in `data.folder`
  const folder = isRecord(data.folder) && { folder: { ...data.folder, id } }
  // The order of the spreads matters: the new id replaces the one in the data, and the source and
  // meta of a camera come last. An empty name is not written.
  return {
    ...config,
    id,
    data: { ...data, id, ...folder, ...(name ? { name } : {}), ...(isCamera && officialMembers) },
  }
}

/** Returns the id under which the camera is registered, or else the one that it will get. */
function cameraIdOf(config: UnknownRecord, dependency: Dependency | null): string {
  const { asset, listed } = dependency ?? {}
  // An id from the installation is used unchanged, so the settings reach the camera that is
  // already there.
  if (listed?.installedResourceId) return listed.installedResourceId
  const data = recordOf(config.data)
  // The asset's members replace the listed ones, but the settings and the title are taken from the
  // listed entry first.
  const camera = {
    ...listed,
    ...asset,
    configData: listed?.configData ?? asset?.configData ?? data,
    title: firstFilledText(listed?.title, asset?.title, config.name, data.name, config.id),
  }
  // The name comes before the config's id in this fallback, which counts only if the camera has no
  // official key and no id in its settings.
  return officialCameraDependencyKey(camera, firstFilledText(data.name, config.name, config.id, config.domain))
}

/**
 * Tries the install record, then the listed entry, and only then builds a key. Without either, a
 * config with the id `soft light` gets `soft_light`.
 */
function overlayIdOf(config: UnknownRecord, installed: InstalledAssets, dependency: Dependency | null): string {
  const known = dependency && findInstalledAssetRecord(dependency, installed)?.installedResourceId
  const fallback = firstFilledText(config.id, recordOf(config.data).id, config.name, config.domain)
  return (
    firstFilledText(known, dependency?.listed.installedResourceId) ||
    managedDependencyId('colorOverlay', dependency?.listed ?? config, fallback)
  )
}
