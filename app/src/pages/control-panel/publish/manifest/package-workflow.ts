/*
 * Rewrites a copy of a workflow so that its steps and audio clips name packaged assets.
 * `buildLivePresetWorkflow` makes one `PackageContext`, with the assets keyed by id, and hands it
 * to `packagedStep` and `packagedClip`. Both prefer an id that the package really has, fall back
 * to a derived one, and put the package's origin into `meta`. Later spreads win in these objects,
 * so the order of their members matters.
 */
import { filledText, firstFilledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import { plainCopy } from '../../../../services/stored-record.ts'
import { withoutMusicPath } from '../../share/bundle-assets.ts'
import { withoutOrigin } from '../../share/workflows/exportable-workflows.ts'
import { getAudios } from '../../workflow/timeline-model.ts'
import type { WorkflowAudioClip, WorkflowScript, WorkflowStep } from '../../workflow/workflow-records.ts'
import { distinctAudioId } from '../assets/audio.ts'
import type { PackageAsset } from '../assets/package-asset.ts'
import type { SceneAsset } from '../assets/package-configs.ts'
import { livePresetAssetId, livePresetAudioAssetId } from '../ids/asset-ids.ts'
import { cameraStableKey } from '../ids/camera-key.ts'
import { isCameraResource } from '../ids/domains.ts'
import type { UsedResource } from '../ids/used-resource.ts'

export interface StepAssets {
  /** Current item scenes by step id. */
  readonly itemSceneStepAssets?: ReadonlyMap<string, SceneAsset>
  /** Asset ids by step id. Preferred to the names in the steps, which can be outdated. */
  readonly stepAssetIds?: ReadonlyMap<string, string>
}

/**
 * Returns a copy of a workflow for a package. It refers to the package's assets, and to nothing on the creator's
 * computer.
 */
export function buildLivePresetWorkflow(
  script: WorkflowScript,
  packageId: string,
  livePresetId: string,
  assets: readonly PackageAsset[],
  stepAssets: StepAssets = {},
): WorkflowScript {
  const copy = plainCopy(script)
  const packaged: PackageContext = {
    assets: new Map(assets.map(asset => [asset.assetId, asset])),
    origin: { source: 'official_package', packageId, livePresetId },
    stepAssets,
  }
  // Notes from an earlier package name images on this computer. The new notes are in the manifest
  const { shortcut: _, notes: _notes, ...meta } = recordOf(copy.meta)
  // The first packaged clip is used twice, in `audios` and as `audio`, so that both name the same
  // asset. Without clips `audio` is null.
  const audios = getAudios(copy).map(clip => packagedClip(copy, clip, packaged))
  return {
    ...withoutOrigin(copy),
    meta: { ...meta, ...packaged.origin },
    steps: (copy.steps ?? []).map(step => packagedStep(step, packaged)),
    audios,
    audio: audios[0] ?? null,
  }
}

/**
 * Built once for a workflow and read by all its steps and clips.
 */
interface PackageContext {
  readonly assets: ReadonlyMap<string, PackageAsset>
  readonly origin: UnknownRecord
  readonly stepAssets: StepAssets
}

function packagedStep(step: WorkflowStep, { assets, origin, stepAssets }: PackageContext): WorkflowStep {
  const used = usedBy(step)
  // A scene found here is the first choice for both the asset id and the config, so that the
  // package gets the current scene and not the one saved in the step.
  const scene = used.type === 'itemScene' ? stepAssets.itemSceneStepAssets?.get(step.id) : undefined
  const assetId = assetIdOf(step, used, [scene?.assetId, stepAssets.stepAssetIds?.get(step.id)], assets)
  const asset = assets.get(assetId)
  // A step marked `assetless` gets no `assetId` below. For another step without a packaged asset,
  // an id already in `meta` counts more than the derived one.
  const meta = recordOf(step.meta)
  const protection = asset?.protection.runtime === 'vfs' ? 'encrypted-vfs' : 'plain'
  // Null for other steps, so that their `params` stay as they are. A step of an item scene also
  // keeps its `params` if neither source has a config.
  const config = used.type === 'itemScene' ? (scene?.configData ?? asset?.configData) : null
  // Cameras take the key from their asset's config, so that step and asset carry the same one. The
  // key derived from the step is used only if the config has none.
  const officialCameraKey = recordOf(asset?.configData?.meta).officialCameraKey
  return {
    ...step,
    params: {
      ...step.params,
      ...(config && { itemSceneAssetId: assetId, itemSceneConfig: plainCopy(config), ...noEarlierScene }),
    },
    meta: {
      ...meta,
      ...origin,
      ...(meta.assetless !== true && { assetId: asset ? assetId : filledText(meta.assetId, assetId) }),
      runtimeProtection: filledText(meta.runtimeProtection, asset?.runtimeProtection) || protection,
      ...(isCameraResource(used) && { officialCameraKey: filledText(officialCameraKey) || cameraStableKey(used) }),
    },
  }
}

/** Members in which earlier versions store a step's scene. Packages have it in `itemSceneConfig`. */
const noEarlierScene = { itemSceneTemplate: undefined, itemSceneBindings: undefined }

/** Returns the resource that a step uses, as far as the step describes it. */
function usedBy(step: WorkflowStep): UsedResource {
  // Steps can hold the same fact under several names, and the first filled one counts. With an
  // empty `targetId` and the `resourceId` `Tea`, the id is `Tea`.
  const { moduleId, targetId, resourceId, targetType, type, targetName, resourceName, displayName, params, meta } = step
  return {
    moduleId,
    id: filledText(targetId, resourceId),
    type: filledText(targetType, type),
    name: filledText(targetName, resourceName, displayName),
    params,
    meta,
  }
}

/**
 * Tries the ids in `known` first, in their order, then the one that the step declares. An id that
 * is not in the package is passed over, so an outdated one does no harm.
 */
function assetIdOf(
  step: WorkflowStep,
  used: UsedResource,
  known: readonly (string | undefined)[],
  assets: PackageContext['assets'],
): string {
  const { itemSceneAssetId } = recordOf(step.params)
  // Only steps of item scenes may name their asset themselves. For other steps this is empty, and
  // an old id in `meta` does not count here.
  const declared = used.type === 'itemScene' ? firstFilledText(itemSceneAssetId, recordOf(step.meta).assetId) : ''
  // The derived id is not checked against `assets`. The package may lack it, in which case
  // `packagedStep` finds no asset.
  return [...known, declared].find(id => id && assets.has(id)) ?? livePresetAssetId(used)
}

function packagedClip(
  script: WorkflowScript,
  clip: WorkflowAudioClip,
  { assets, origin }: PackageContext,
): WorkflowAudioClip {
  const defaultId = livePresetAudioAssetId(script, clip)
  // Undefined if the package has neither id. The clip then keeps the id in its `meta`, or takes
  // the default one if that is empty.
  const assetId = [distinctAudioId(script, clip), defaultId].find(id => assets.has(id))
  // `meta` must come from `portable`. Taken from `clip`, it would bring back whatever
  // `withoutMusicPath` removed there.
  const portable = withoutMusicPath(clip)
  const meta = recordOf(portable.meta)
  return {
    ...portable,
    url: '',
    blobUrl: false,
    missing: false,
    meta: {
      ...meta,
      ...origin,
      assetId: assetId ?? filledText(meta.assetId, defaultId),
      runtimeProtection: filledText(assetId && assets.get(assetId)?.runtimeProtection) || 'plain',
    },
  }
}
