/*
 * Collects the share and publish functions of many modules in two objects and puts them on
 * globalThis. Most entries are the imported functions themselves, while a few are thin adapters
 * that drop an argument, change the returned value or look up names in the host's store. Neither
 * object holds any state of its own. The assignment at the end runs as a side effect of importing
 * this module, so the two globals exist only once it has been evaluated.
 */
import { buildLivePresetAudioAssets } from '../publish/assets/audio.ts'
import { buildLivePresetAssets } from '../publish/assets/build-assets.ts'
import * as configs from '../publish/assets/package-configs.ts'
import * as protection from '../publish/assets/protection.ts'
import { buildItemSceneAssetRecords } from '../publish/assets/scenes.ts'
import { checkCreatorPublishAllowed } from '../publish/creator-check.ts'
import { showLivePresetPublishDialog } from '../publish/dialog/publish-dialog.ts'
import * as assetIds from '../publish/ids/asset-ids.ts'
import { cameraStableKey } from '../publish/ids/camera-key.ts'
import * as domains from '../publish/ids/domains.ts'
import * as packageNames from '../publish/ids/package-names.ts'
import { livePresetPayloadPath } from '../publish/ids/payload-path.ts'
import * as sceneParts from '../publish/ids/scene-parts.ts'
import { safeFileName, shortHash, slug, stableIdentityToken } from '../publish/ids/slug.ts'
import { livePresetPublishLayout } from '../publish/layout.ts'
import { buildLivePresetAssetRegistry } from '../publish/manifest/asset-registry.ts'
import { buildLivePresetManifest } from '../publish/manifest/build-manifest.ts'
import { buildLivePresetWorkflow } from '../publish/manifest/package-workflow.ts'
import { exportLivePresetPackage } from '../publish/publisher.ts'
import * as assetMemory from '../publish/storage/asset-rules.ts'
import * as officialRules from '../publish/storage/official-rules.ts'
import * as publishMeta from '../publish/storage/publish-meta.ts'
import type { CPTabBase } from '../tab-base.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { describeBundleType, describeTab } from './bundle-labels.ts'
import * as coordinator from './import-coordinator.ts'
import { readListsOf } from './read-lists.ts'
import { annotateImportedScript } from './workflows/annotate.ts'
import { applyImportedWorkflowResourceConfigs } from './workflows/config-routing.ts'
import * as exporting from './workflows/export-list.ts'
import { exportSingleWorkflow } from './workflows/export-single.ts'
import * as importing from './workflows/import-bundle.ts'
import { importScriptObject } from './workflows/import-script.ts'
import { type CopyOptions, freeName, importedCopy } from './workflows/imported-copy.ts'
import * as livePresetFacts from './workflows/live-preset-facts.ts'
import { mergeImportedWorkflowLayout } from './workflows/merge-layout.ts'
import type { ShareHost } from './workflows/share-host.ts'
import { expandWorkflowShareResources, scriptStepResources } from './workflows/step-resources.ts'

/**
 * Picks single functions from these namespaces, so other exports of the same modules stay
 * unpublished. Nearly all of them are listed below in shorthand, which makes the variable name the
 * published key too: renaming one here renames it for outside scripts. Modules that are spread
 * below publish every export they have.
 */
const { sanitizeWorkflowMetaForExport, sanitizeWorkflowScriptForExport, exportWorkflowList } = exporting
const { importWorkflow, importBundle, importWorkflowListBundle } = importing
const { itemSceneDependencies, itemSceneDependencyAssetId, itemSceneRuntimeFileName, resourceContentSha } = sceneParts
const { livePresetAssetId, livePresetAssetIdsForResource, livePresetAudioAssetId } = assetIds
const { assetPublishRuleFromRegistryEntry, assetPublishRuleFromResourceMeta, defaultAssetPublishRule } = protection
const { livePresetAssetRuleMemoryKey, loadLivePresetAssetRuleMemory, saveLivePresetAssetRuleMemory } = assetMemory
const { livePresetOfficialAssetRuleIndex, officialAssetRuleForResource } = officialRules
const { selectedPath, actualType, actualManifest, redirectBundle, confirmRedirect, warnMismatch } = coordinator

const CPShareImportCoordinator = {
  describeBundleType,
  describeTab,
  selectedPath,
  actualType,
  actualManifest,
  /** Returns true, which tells published callers that the bundle has been dealt with. */
  redirect: (...bundle: Parameters<typeof redirectBundle>) => redirectBundle(...bundle).then(() => true),
  // Drops the first argument and forwards the rest. Without the wrapper, the owner would arrive in
  // the place of the first bundle argument.
  confirmRedirect: (_owner: unknown, ...bundle: Parameters<typeof confirmRedirect>) => confirmRedirect(...bundle),
  warnMismatch,
  // Ignores the tab id, since the tab object already knows its options.
  defaultTabImportOptions: (_tabId: string, tab: CPTabBase) => tab._shareOptions(),
}

/**
 * Named keys and spread modules are mixed here, and in an object literal a later key replaces an
 * earlier one of the same name. A new export in a spread module can therefore take the place of a
 * function listed above it, or lose to one listed below, without any error at run time.
 */
const WorkflowShareService = {
  // Hands on the host alone and drops further arguments, unlike exportWorkflowList below, which
  // gets everything that the caller passes.
  exportWorkflow: (host: ShareHost) => exportWorkflowList(host),
  exportWorkflowList,
  exportSingleWorkflow,
  sanitizeWorkflowMetaForExport,
  sanitizeWorkflowScriptForExport,

  importWorkflow,
  importBundle,
  importWorkflowListBundle,
  importScriptObject,
  annotateImportedScript,
  applyImportedWorkflowResourceConfigs,
  mergeImportedWorkflowLayout,
  describeBundleType,

  // Treats the names of all scripts in the host's store as taken. In English, "Show" beside "Show"
  // becomes "Show 2" if importSuffix is false, and "Show" beside "Show (Imported)" becomes "Show
  // (Imported 2)" if it is true.
  uniqueImportedName: (host: ShareHost, baseName: string, { importSuffix }: CopyOptions = {}) =>
    freeName(baseName, namesIn(host), importSuffix),
  // The name isn't reserved by this call. When several scripts are prepared, store each copy
  // before preparing the next one, or two of them can get the same name.
  prepareImportedScript: (host: ShareHost, script: WorkflowScript | null, options?: CopyOptions) =>
    importedCopy(script, namesIn(host), options),
  // Reloads the lists of the tabs that the steps refer to. Many steps of one tab cause one reload,
  // since readListsOf removes duplicate ids, and a list that fails to load doesn't reject the
  // promise.
  prepareWorkflowResourceDependencies: (host: ShareHost, { steps }: WorkflowScript) =>
    readListsOf(
      host.cp,
      steps.map(({ moduleId }) => moduleId),
    ),
  expandWorkflowShareResources,
  _scriptStepResources: scriptStepResources,
  ...livePresetFacts,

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
}

/**
 * Builds a new set from the store at each call, so a set that was returned earlier doesn't know
 * scripts added since. Names are compared exactly, including case and spaces.
 */
function namesIn({ store }: ShareHost): ReadonlySet<string> {
  return new Set(store.state.scripts.map(({ name }) => name))
}

/** Names under which scripts from outside reach bundles and packages. The launcher's own code imports the functions. */
Object.assign(globalThis, { CPShareImportCoordinator, WorkflowShareService })
