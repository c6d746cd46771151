/*
 * Gathers the sharing functions of the neighbouring modules into one object, which is both
 * exported and put on globalThis. Most entries are the imported functions themselves. The few
 * written here first read something from the host or a script, such as the names in use or the
 * tabs that the steps need, and pass it on. The object keeps no state of its own.
 */
import type { WorkflowScript } from '../../workflow/records.ts'
import { describeBundleType } from '../bundle-labels.ts'
import { readListsOf } from '../read-lists.ts'
import { annotateImportedScript } from './annotate.ts'
import { applyImportedWorkflowResourceConfigs } from './config-routing.ts'
import * as exporting from './export-list.ts'
import { exportSingleWorkflow } from './export-single.ts'
import type { ShareHost } from './host.ts'
import * as importing from './import-bundle.ts'
import { importScriptObject } from './import-script.ts'
import { type CopyOptions, freeName, importedCopy } from './imported-copy.ts'
import * as livePresetFacts from './live-preset-facts.ts'
import { mergeImportedWorkflowLayout } from './merge-layout.ts'
import { expandWorkflowShareResources, scriptStepResources } from './step-resources.ts'

/** What publishing adds, in the edition that has it. */
interface PresetPublishing {
  /**
   * Optional in the type, so callers have to check that it exists before they call it.
   */
  exportLivePresetPackage?(host: ShareHost): unknown
}

const operations = {
  // Passes on the host alone, so further arguments of a caller don't reach exportWorkflowList.
  exportWorkflow: (host: ShareHost) => exporting.exportWorkflowList(host),
  exportWorkflowList: exporting.exportWorkflowList,
  exportSingleWorkflow,
  sanitizeWorkflowMetaForExport: exporting.sanitizeWorkflowMetaForExport,
  sanitizeWorkflowScriptForExport: exporting.sanitizeWorkflowScriptForExport,

  importWorkflow: importing.importWorkflow,
  importBundle: importing.importBundle,
  importWorkflowListBundle: importing.importWorkflowListBundle,
  importScriptObject,
  annotateImportedScript,
  applyImportedWorkflowResourceConfigs,
  mergeImportedWorkflowLayout,
  describeBundleType,

  // The names are read from the store at each call, so a workflow added since the last call counts
  // as taken.
  uniqueImportedName: (host: ShareHost, baseName: string, { importSuffix }: CopyOptions = {}) =>
    freeName(baseName, namesIn(host), importSuffix),
  prepareImportedScript: (host: ShareHost, script: WorkflowScript | null, options?: CopyOptions) =>
    importedCopy(script, namesIn(host), options),

  // Hands over one module id per step, so an id repeats if several steps use the same tab.
  prepareWorkflowResourceDependencies: (host: ShareHost, { steps }: WorkflowScript) =>
    readListsOf(
      host.cp,
      steps.map(({ moduleId }) => moduleId),
    ),
  expandWorkflowShareResources,
  _scriptStepResources: scriptStepResources,
  ...livePresetFacts,
}

/** Workflows in files for others, and how they come back. Live presets and their publisher use its parts, too. */
export const WorkflowShareService: typeof operations & PresetPublishing = operations

function namesIn({ store }: ShareHost): ReadonlySet<string> {
  return new Set(store.state.scripts.map(({ name }) => name))
}

// Lets code that doesn't import this module reach the service by its global name.
Object.assign(globalThis, { WorkflowShareService })
