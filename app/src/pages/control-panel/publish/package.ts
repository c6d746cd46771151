import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { PackageExportRequest } from '../../../../bridge/live-presets.ts'
import type { ShareHost } from '../share/workflows/share-host.ts'
import { filledText } from '../workflow/values.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { type AudioAssets, buildLivePresetAudioAssets } from './assets/audio.ts'
import { type AssetTeller, buildLivePresetAssets, vtsFolder } from './assets/build-assets.ts'
import {
  buildSourceBackedItemSceneStepAssets,
  collectResourceConfigs,
  mergeResourceConfigs,
} from './assets/package-configs.ts'
import { livePresetAssetId, livePresetAssetIdsForResource } from './ids/asset-ids.ts'
import { type AssetOwners, assetOwners } from './ids/distinct-ids.ts'
import { packageIdFromTitle, uniqueLivePresetId } from './ids/package-names.ts'
import { slug } from './ids/texts.ts'
import { buildLivePresetManifest, type LivePresetInfo, workflowPathOf } from './manifest/build-manifest.ts'
import { buildLivePresetWorkflow } from './manifest/package-workflow.ts'
import { missingTargets } from './missing-targets.ts'
import type { LivePresetPublishOptions } from './options.ts'
import { type PresetContents, presetContents, withDistinctIds } from './preset-contents.ts'

/** What streamers already know by an id; it stays the same in each version. */
export interface Published {
  readonly owners: AssetOwners
  /** By workflow. */
  readonly presets: UnknownRecord
}

export interface BuiltPackage {
  readonly packageId: string
  readonly presets: readonly PackagedPreset[]
  /** What has which asset id, for the next version. */
  readonly owners: AssetOwners
  /** Names of what the workflows use and nobody will get. */
  readonly missing: readonly string[]
  /** For the backend, which finds the files and packs them. */
  readonly request: PackageExportRequest
}

interface PackagedPreset extends LivePresetInfo {
  readonly workflow: WorkflowScript
  readonly missing: readonly string[]
}

export type PackageHost = Pick<ShareHost, 'catalog'> & AssetTeller

/** Describes the package that these workflows give. Nothing is read or written here. */
export function buildPackage(
  host: PackageHost,
  scripts: readonly WorkflowScript[],
  options: LivePresetPublishOptions,
  published: Published,
): BuiltPackage {
  const packageId = packageIdOf(scripts, options)
  const used = scripts.map(script => presetContents(host, script))
  const contents = withDistinctIds(used, published.owners)
  const resources = contents.flatMap(preset => preset.resources)
  const files = buildLivePresetAssets(host, resources, options)
  const music = buildLivePresetAudioAssets(host, scripts)
  const packed = {
    assets: [...files.assets, ...music.assets],
    exportAssets: [...files.exportAssets, ...music.exportAssets],
    byScript: music.byScript,
  }
  const presetIds = presetIdsOf(scripts, options, published.presets)
  const presets = presetsOf(host, packageId, contents, packed, presetIds)
  return {
    packageId,
    presets,
    owners: assetOwners(resources),
    missing: [...new Set(presets.flatMap(preset => preset.missing))],
    request: exportRequest(packageId, presets, packed, options),
  }
}

export function packageIdOf(
  scripts: readonly WorkflowScript[],
  { packageId, title }: LivePresetPublishOptions,
): string {
  return packageId ? slug(packageId) : packageIdFromTitle(filledText(title, scripts[0]?.name, scripts[0]?.id))
}

function presetsOf(
  host: PackageHost,
  packageId: string,
  contents: readonly PresetContents[],
  { assets, byScript }: AudioAssets,
  presetIds: ReadonlyMap<string, string>,
): readonly PackagedPreset[] {
  const packed = new Set(assets.map(({ assetId }) => assetId))
  return contents.map(({ script, stepResources, resources }) => {
    const livePresetId = presetIds.get(script.id) ?? script.id
    const used = [...resources.flatMap(livePresetAssetIdsForResource), ...(byScript.get(script.id) ?? [])]
    const workflow = buildLivePresetWorkflow(script, packageId, livePresetId, assets, {
      itemSceneStepAssets: buildSourceBackedItemSceneStepAssets(stepResources, assets),
      stepAssetIds: new Map(stepResources.map(resource => [resource.stepId, livePresetAssetId(resource)])),
    })
    return {
      script,
      livePresetId,
      assetIds: [...new Set(used)].filter(assetId => packed.has(assetId)),
      resourceConfigs: collectResourceConfigs(host, resources),
      workflow,
      missing: missingTargets(host, workflow, packed),
    }
  })
}

/** By workflow. An id that streamers know stays with its own, whatever stands above it in the list by now. */
export function presetIdsOf(
  scripts: readonly WorkflowScript[],
  options: LivePresetPublishOptions,
  published: UnknownRecord,
): ReadonlyMap<string, string> {
  const wanted = scripts.map(script => ({ script, id: slug(wantedPresetId(script, options, scripts.length === 1)) }))
  const [known = [], others = []] = [true, false].map(isKnown =>
    wanted.filter(({ script, id }) => (recordOf(published[script.id]).livePresetId === id) === isKnown),
  )
  const taken = new Set<string>()
  return new Map([...known, ...others].map(({ script, id }) => [script.id, uniqueLivePresetId(id, taken)]))
}

/** A preset keeps its id, whatever its workflow is called by now. */
function wantedPresetId(
  { id, name, meta }: WorkflowScript,
  { livePresetId, presetOptions }: LivePresetPublishOptions,
  isAlone: boolean,
): string {
  const remembered = presetOptions[id]?.livePresetId
  const wanted = [isAlone && livePresetId, remembered, meta?.livePresetId, meta?.importedFromLivePresetId, id, name]
  return filledText(...wanted) || 'live_preset'
}

function exportRequest(
  packageId: string,
  presets: readonly PackagedPreset[],
  { assets, exportAssets }: AudioAssets,
  options: LivePresetPublishOptions,
): PackageExportRequest {
  const manifest = buildLivePresetManifest({
    packageId,
    livePresetInfos: presets,
    assets,
    resourceConfigs: mergeResourceConfigs(...presets.map(({ resourceConfigs }) => resourceConfigs)),
    options,
  })
  return {
    title: 'Export live preset package',
    defaultName: `${packageId}.zip`,
    manifest: options.requiresCameraBinding ? manifest : withoutCameraBinding(manifest),
    workflow: presets[0]?.workflow ?? {},
    workflows: presets.map(({ livePresetId, workflow }) => ({
      livePresetId,
      workflowPath: workflowPathOf(livePresetId),
      workflow,
    })),
    // Files of item scenes are taken from there alone
    assets: exportAssets.map(asset => ({ vtsRoot: vtsFolder(), ...asset })),
  }
}

/** The creator says that the cameras fit every model. */
function withoutCameraBinding(manifest: ReturnType<typeof buildLivePresetManifest>): object {
  const livePresets = manifest.livePresets.map(preset => ({
    ...preset,
    compatibility: { ...preset.compatibility, requiresModelSpecificCameraBinding: false },
  }))
  return { ...manifest, livePresets }
}
