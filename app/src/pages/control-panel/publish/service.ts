/*
 * Adds the publishing functions to the existing `WorkflowShareService` object as a side effect of
 * being loaded. Nothing is exported, so a caller finds these members on the service only after
 * this module has been imported somewhere. The functions keep their own modules and are merely
 * reachable under one object as well. `Object.assign` replaces members of the same name without
 * notice, so a name added here must not already be in use on the service.
 */
import { WorkflowShareService } from '../share/workflows/service.ts'
import { buildLivePresetAudioAssets } from './assets/audio.ts'
import { buildLivePresetAssets } from './assets/build-assets.ts'
import * as protection from './assets/protection.ts'
import * as configs from './assets/resource-configs.ts'
import { buildItemSceneAssetRecords } from './assets/scenes.ts'
import { checkCreatorPublishAllowed } from './creator-check.ts'
import { showLivePresetPublishDialog } from './dialog/publish-dialog.ts'
import * as assetIds from './ids/asset-ids.ts'
import { cameraStableKey } from './ids/camera-key.ts'
import * as domains from './ids/domains.ts'
import * as packageNames from './ids/package-names.ts'
import { livePresetPayloadPath } from './ids/payload-path.ts'
import * as sceneParts from './ids/scene-parts.ts'
import { safeFileName, shortHash, slug, stableIdentityToken } from './ids/texts.ts'
import { livePresetPublishLayout } from './layout.ts'
import { buildLivePresetAssetRegistry } from './manifest/asset-registry.ts'
import { buildLivePresetManifest } from './manifest/build-manifest.ts'
import { buildLivePresetWorkflow } from './manifest/package-workflow.ts'
import * as assetMemory from './memory/asset-memory.ts'
import * as officialRules from './memory/official-rules.ts'
import * as publishMeta from './memory/publish-meta.ts'
import { exportLivePresetPackage } from './publisher.ts'

/**
 * The modules taken apart here give just the named functions to the service. Those spread whole
 * below, such as `domains` and `configs`, pass on all their exports, so a new export there becomes
 * a service member at once and can replace one listed earlier.
 */
const { itemSceneDependencies, itemSceneDependencyAssetId, itemSceneRuntimeFileName, resourceContentSha } = sceneParts
const { livePresetAssetId, livePresetAssetIdsForResource, livePresetAudioAssetId } = assetIds
const { assetPublishRuleFromRegistryEntry, assetPublishRuleFromResourceMeta, defaultAssetPublishRule } = protection
const { livePresetAssetRuleMemoryKey, loadLivePresetAssetRuleMemory, saveLivePresetAssetRuleMemory } = assetMemory
const { livePresetOfficialAssetRuleIndex, officialAssetRuleForResource } = officialRules

/** Publishing joins the service that moves workflows. Its button in the workflow list appears with it. */
Object.assign(WorkflowShareService, {
  exportLivePresetPackage,
  showLivePresetPublishDialog,
  checkCreatorPublishAllowed,
  livePresetPublishLayout,

  slug,
  safeFileName,
  shortHash,
  stableIdentityToken,
  ...domains,
  ...packageNames,
  cameraStableKey,
  livePresetAssetId,
  livePresetAssetIdsForResource,
  livePresetAudioAssetId,
  livePresetPayloadPath,
  itemSceneDependencies,
  itemSceneDependencyAssetId,
  itemSceneRuntimeFileName,
  resourceContentSha,

  assetPublishRuleFromRegistryEntry,
  assetPublishRuleFromResourceMeta,
  defaultAssetPublishRule,
  buildLivePresetAssets,
  buildItemSceneAssetRecords,
  buildLivePresetAudioAssets,
  ...configs,

  buildLivePresetManifest,
  buildLivePresetAssetRegistry,
  buildLivePresetWorkflow,

  ...publishMeta,
  livePresetAssetRuleMemoryKey,
  loadLivePresetAssetRuleMemory,
  saveLivePresetAssetRuleMemory,
  livePresetOfficialAssetRuleIndex,
  officialAssetRuleForResource,
})
