/*
 * Turns the chosen workflows and the dialog's options into one export request, together with the
 * ids to store once the export has succeeded. `buildPackage` runs the steps in a fixed order:
 * collect what each workflow uses, make the asset ids distinct, build the file and music assets,
 * settle the preset ids, and only then assemble the presets and the manifest. Later steps look
 * assets up by id, so they must see the resources after `withDistinctIds`, not the ones first
 * collected. `packageIdOf` is also called from outside, before the build, to find the data stored
 * for the package.
 */
import { filledText, recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import type { PackageExportRequest } from '../../../../bridge/live-presets.ts'
import type { ShareHost } from '../share/workflows/share-host.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { type AudioAssets, buildLivePresetAudioAssets } from './assets/audio.ts'
import { type AssetSourceHost, buildLivePresetAssets, vtsFolder } from './assets/build-assets.ts'
import {
  buildSourceBackedItemSceneStepAssets,
  collectResourceConfigs,
  mergeResourceConfigs,
} from './assets/package-configs.ts'
import { livePresetAssetId, livePresetAssetIdsForResource } from './ids/asset-ids.ts'
import { type AssetOwners, assetOwners } from './ids/distinct-ids.ts'
import { packageIdFromTitle, uniqueLivePresetId } from './ids/package-names.ts'
import { slug } from './ids/slug.ts'
import { buildLivePresetManifest, type LivePresetInfo, workflowPathOf } from './manifest/build-manifest.ts'
import { buildLivePresetWorkflow } from './manifest/package-workflow.ts'
import { missingTargets } from './missing-targets.ts'
import type { LivePresetPublishOptions } from './options.ts'
import { type PresetContents, presetContents, withDistinctIds } from './preset-contents.ts'

/** Ids of the last published version, which the new version keeps. */
export interface PublishedIds {
  /**
   * Comes from one store shared by all packages, whereas `presets` below is loaded for a single
   * package id.
   */
  readonly owners: AssetOwners
  /** Published presets by workflow id. */
  readonly presets: UnknownRecord
}

export interface BuiltPackage {
  /**
   * Names the zip file and is also the key under which the publisher stores the ids afterwards.
   */
  readonly packageId: string
  /**
   * In the order of the given workflows. The first one also fills the single `workflow` field of
   * the request.
   */
  readonly presets: readonly PackagedPreset[]
  /** The resource that each asset id stands for, stored for the next version. */
  readonly owners: AssetOwners
  /** Titles of the assets by id. */
  readonly titles: ReadonlyMap<string, string>
  /** Names of targets and music that are missing in the package. */
  readonly missing: readonly string[]
  /** Request for the backend, which finds the files and packs them. */
  readonly request: PackageExportRequest
}

/**
 * What the manifest needs to know of a preset, plus its rewritten workflow. `missing` is kept per
 * preset here and joined without duplicates in `buildPackage`.
 */
interface PackagedPreset extends LivePresetInfo {
  readonly workflow: WorkflowScript
  readonly missing: readonly string[]
}

export type PackageHost = Pick<ShareHost, 'catalog'> & AssetSourceHost

/** Builds the request for packing the workflows. Doesn't read or write any files. */
export function buildPackage(
  host: PackageHost,
  scripts: readonly WorkflowScript[],
  options: LivePresetPublishOptions,
  published: PublishedIds,
): BuiltPackage {
  const packageId = packageIdOf(scripts, options)
  const used = scripts.map(script => presetContents(host, script))
  const contents = withDistinctIds(used, published.owners)
  // A resource that two workflows use is listed once for each of them, because duplicates are
  // removed only within a workflow.
  const resources = contents.flatMap(preset => preset.resources)
  const files = buildLivePresetAssets(host, resources, options)
  const music = buildLivePresetAudioAssets(host, scripts)
  const packed = {
    assets: [...files.assets, ...music.assets],
    exportAssets: [...files.exportAssets, ...music.exportAssets],
    byScript: music.byScript,
  }
  // Settled for all workflows at once, since an id can be unique only in view of the others.
  const presetIds = presetIdsOf(scripts, options, published.presets)
  const presets = presetsOf(host, packageId, contents, packed, presetIds)
  return {
    packageId,
    presets,
    owners: assetOwners(resources),
    titles: new Map(packed.assets.map(({ assetId, title }) => [assetId, title])),
    missing: [...new Set(presets.flatMap(preset => preset.missing))],
    request: exportRequest(packageId, presets, packed, options),
  }
}

export function packageIdOf(
  scripts: readonly WorkflowScript[],
  { packageId, title }: LivePresetPublishOptions,
): string {
  // Without a package id the title is tried first, then the name and id of the first workflow, so
  // the order of `scripts` can matter. The same arguments must lead to the same id, or stored ids
  // would be looked up under one key and saved under another.
  return packageId ? slug(packageId) : packageIdFromTitle(filledText(title, scripts[0]?.name, scripts[0]?.id))
}

function presetsOf(
  host: PackageHost,
  packageId: string,
  contents: readonly PresetContents[],
  { assets, byScript }: AudioAssets,
  presetIds: ReadonlyMap<string, string>,
): readonly PackagedPreset[] {
  // Ids that really have an asset in the package. A resource without one is dropped from the
  // preset's `assetIds`, and `missingTargets` gets the same set to find the names to report.
  const packed = new Set(assets.map(({ assetId }) => assetId))
  return contents.map(({ script, stepResources, resources }) => {
    const livePresetId = presetIds.get(script.id) ?? script.id
    // Music isn't among the resources, so its ids are added from `byScript`. The same id may occur
    // twice until the `Set` below removes repeats.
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

/**
 * Returns the preset ids by workflow id. Published presets keep their ids, even if the order of the workflows has
 * changed.
 */
export function presetIdsOf(
  scripts: readonly WorkflowScript[],
  options: LivePresetPublishOptions,
  published: UnknownRecord,
): ReadonlyMap<string, string> {
  // Slugged before the comparison below, because that compares with the id as it was published.
  const wanted = scripts.map(script => ({ script, id: slug(wantedPresetId(script, options, scripts.length === 1)) }))
  // Published presets come first so that they claim their ids before new ones do. If a new
  // workflow A and the published B both want `hello`, B is handled first and keeps it even when A
  // is listed first, and A has to take another. A workflow counts as published only if the id it
  // wants now equals the stored one.
  const [known = [], others = []] = [true, false].map(isKnown =>
    wanted.filter(({ script, id }) => (recordOf(published[script.id]).livePresetId === id) === isKnown),
  )
  const usedIds = new Set<string>()
  return new Map([...known, ...others].map(({ script, id }) => [script.id, uniqueLivePresetId(id, usedIds)]))
}

/** Returns the id that the preset had before, or one made from its workflow. */
function wantedPresetId(
  { id, name, meta }: WorkflowScript,
  { livePresetId, presetOptions }: LivePresetPublishOptions,
  isAlone: boolean,
): string {
  const storedId = presetOptions[id]?.livePresetId
  // In order of precedence. The package-wide `livePresetId` counts only for a lone workflow, as
  // several would otherwise all want the same id.
  const wanted = [isAlone && livePresetId, storedId, meta?.livePresetId, meta?.importedFromLivePresetId, id, name]
  return filledText(...wanted) || 'live_preset'
}

function exportRequest(
  packageId: string,
  presets: readonly PackagedPreset[],
  { assets, exportAssets }: AudioAssets,
  options: LivePresetPublishOptions,
): PackageExportRequest {
  // Covers all presets together: their resource configs are merged into one set, while the
  // workflows themselves go separately into the request.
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
    // The backend takes files of item scenes only from this folder
    assets: exportAssets.map(asset => ({ vtsRoot: vtsFolder(), ...asset })),
  }
}

/** Used if the creator has unticked that cameras must be saved for each model. */
function withoutCameraBinding(manifest: ReturnType<typeof buildLivePresetManifest>): object {
  // Copies each preset and its `compatibility`, so the given manifest stays unchanged and the
  // other compatibility fields are kept.
  const livePresets = manifest.livePresets.map(preset => ({
    ...preset,
    compatibility: { ...preset.compatibility, requiresModelSpecificCameraBinding: false },
  }))
  return { ...manifest, livePresets }
}
