/*
 * Assembles a package's manifest from its assets, presets and the creator's options. Presets come
 * as a list or as a single workflow, and both forms go through `presetEntry`. There a preset picks
 * its assets from the packaged ones by id, and takes its texts and media from its own options
 * before those of the package. One `assets` array feeds the registry, the package's resource
 * configs and the presets, so the asset ids in these parts agree.
 */
import { rulesOfDomain } from '../../../../../../shared/asset-domains.ts'
import { isGif } from '../../../../../../shared/media-files.ts'
import { filledText, recordOf, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { ResourceConfig } from '../../share/resource-configs.ts'
import { livePresetModelSpecificSummary } from '../../share/workflows/live-preset-facts.ts'
import { numberOr } from '../../workflow/values.ts'
import type { WorkflowScript } from '../../workflow/workflow-records.ts'
import type { PackageAsset } from '../assets/package-asset.ts'
import { mergeResourceConfigs } from '../assets/package-configs.ts'
import { livePresetWorkflowDisplayName } from '../ids/package-names.ts'
import type { LivePresetPublishOptions, PresetOptions } from '../options.ts'
import { buildLivePresetAssetRegistry } from './asset-registry.ts'
import { cameraNote } from './camera-notes.ts'

/** A preset of the package, made from one workflow. */
export interface LivePresetInfo {
  /**
   * Its `id` is the key into `options.presetOptions`. The first preset's `name` also gives the
   * package its title if the creator typed none.
   */
  readonly script: WorkflowScript
  /**
   * Also names the preset's workflow file, see `workflowPathOf`, so two presets with the same id
   * would point to the same file.
   */
  readonly livePresetId: string
  /** Ids of the package's assets that the preset uses. */
  readonly assetIds: readonly string[]
  readonly resourceConfigs: readonly ResourceConfig[]
}

export interface ManifestContent {
  readonly packageId: string
  readonly livePresetInfos?: readonly LivePresetInfo[]
  /** Alternative to `livePresetInfos` for a package with a single preset, which uses all assets. */
  readonly livePresetId?: string
  readonly script?: WorkflowScript
  readonly assets: readonly PackageAsset[]
  readonly resourceConfigs?: readonly ResourceConfig[]
  readonly options: Partial<LivePresetPublishOptions>
}

export function buildLivePresetManifest(content: ManifestContent) {
  const { packageId, livePresetInfos = [], assets, resourceConfigs = [], options } = content
  // An empty list counts as no list, and a filled one wins over `script`. With neither, the
  // package has no presets and its default title is `Live preset Package`.
  const presets = livePresetInfos.length > 0 ? livePresetInfos : singlePreset(content)
  const name = presets[0]?.script.name
  return {
    schema: 'official_live_preset_package',
    schemaVersion: 1,
    packageId,
    version: options.version || '1.0.0',
    title: options.title || (name ? `${name} Package` : 'Live preset Package'),
    publisher: {
      publisherId: 'official',
      creatorId: 'local_creator',
      name: options.authorName || 'Official',
      type: 'official',
      license: 'local-export',
      revenueShare: null,
    },
    assets,
    assetRegistry: buildLivePresetAssetRegistry(packageId, assets),
    resourceConfigs: mergeResourceConfigs(resourceConfigs, assets.flatMap(configOf)),
    livePresets: presets.map(preset => presetEntry(preset, assets, options)),
  }
}

function singlePreset({
  script,
  livePresetId = '',
  assets,
  resourceConfigs = [],
}: ManifestContent): readonly LivePresetInfo[] {
  // Lists every asset id, so that the filter in `presetEntry` drops nothing.
  return script ? [{ script, livePresetId, assetIds: assets.map(({ assetId }) => assetId), resourceConfigs }] : []
}

function configOf({ assetId, domain, configData }: PackageAsset): readonly ResourceConfig[] {
  // The empty list makes `flatMap` skip assets without a config and domains whose rules have no
  // `settings`.
  if (!configData || !rulesOfDomain(domain)?.settings) return []
  // A type in the config wins. Otherwise the domain's name serves, except that `items` becomes
  // `item`.
  const type = filledText(configData.type) || (domain === 'items' ? 'item' : domain)
  return [{ domain, id: assetId, type, data: configData }]
}

function presetEntry(
  { script, livePresetId, assetIds, resourceConfigs }: LivePresetInfo,
  packaged: readonly PackageAsset[],
  options: Partial<LivePresetPublishOptions>,
) {
  const own: Partial<PresetOptions> = options.presetOptions?.[script.id] ?? {}
  // An empty text of the preset does not hide the package's: with `coverPath` empty here and
  // `a.png` in `options`, the result is `a.png`.
  const chosen = (member: 'coverPath' | 'previewPath' | 'noteImagePath' | 'authorNote' | 'folderName') =>
    filledText(own[member], options[member])
  // Keeps the order of `packaged`, whatever the order of `assetIds`. An id that was not packaged
  // drops out, so `dependencies` names only assets of this package.
  const assets = packaged.filter(({ assetId }) => assetIds.includes(assetId))
  const backgroundIn = (among: readonly PackageAsset[]) => among.find(({ domain }) => domain === 'backgrounds')
  const cameras = assets.filter(
    ({ domain, configData }) => domain === 'cameras' && recordOf(configData).type !== 'cameraFolder',
  )
  // A background that the preset uses itself comes first. Otherwise the first one in the package
  // illustrates the card.
  const media = mediaOf(chosen('coverPath'), chosen('previewPath'), backgroundIn(assets) ?? backgroundIn(packaged))
  return {
    livePresetId,
    folderName: chosen('folderName'),
    folderOrder: Math.max(0, orderOf(own.folderOrder)),
    displayOrder: orderOf(own.displayOrder),
    type: 'workflow_live_preset',
    title: livePresetWorkflowDisplayName(script),
    authorNote: chosen('authorNote'),
    ...livePresetModelSpecificSummary(script),
    ...media,
    dependencies: assets.map(({ assetId }) => assetId),
    workflowPath: workflowPathOf(livePresetId),
    resourceConfigs: mergeResourceConfigs(resourceConfigs),
    compatibility: {
      requiresVtsRestartForNewBackground:
        options.requiresVtsRestartForNewBackground === true && backgroundIn(assets) !== undefined,
      requiresModelSpecificCameraBinding: cameras.length > 0,
      requiresExpressionRebind: false,
    },
    notes: cameras.map(camera => cameraNote(camera, chosen('noteImagePath'))),
  }
}

/**
 * The manifest stores this path, so the workflow has to be in the archive under the same one. The
 * id `opening` gives `payload/workflows/opening.workflow.json`.
 */
export function workflowPathOf(livePresetId: string): string {
  return `payload/workflows/${livePresetId}.workflow.json`
}

/**
 * Counts a missing order as 0. The caller then raises `folderOrder` to at least 0, so -3 becomes 0
 * there, while a `displayOrder` of -3 stays.
 */
function orderOf(value: unknown): number {
  return numberOr(value ?? 0, 0)
}

/** Returns the media for the preset's card. Without an image from the creator, a background is shown. */
function mediaOf(coverPath: string, previewPath: string, background: PackageAsset | undefined) {
  const moving = isGif(previewPath) ? { gif: previewPath } : { video: previewPath }
  // Spreading an empty path adds no member. A cover and `clip.gif` give both `image` and `gif`. A
  // clip alone gives no `image`, and the background is not added to it.
  const chosen: UnknownRecord = { ...(coverPath && { image: coverPath }), ...(previewPath && moving) }
  const defaultPreview = background && { image: background.payload.path }
  // Without a background there is no `assetId`, which leaves just the `emoji` fallback.
  const automatic = { mode: 'auto', ...(background && { assetId: background.assetId }), fallback: 'emoji' }
  return {
    cover: coverPath ? { mode: 'custom', path: coverPath } : automatic,
    preview: Object.keys(chosen).length > 0 ? chosen : { ...defaultPreview },
  }
}
