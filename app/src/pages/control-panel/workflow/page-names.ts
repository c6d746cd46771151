/*
 * Publishes the workflow modules' functions and classes as properties of globalThis, as a side
 * effect of being imported; it exports nothing. Most entries are the imported functions
 * themselves, grouped under one object per topic. The rest are small adapters that keep a
 * host-first call shape and translate it to what the modules take, such as clip keys instead of
 * bare ids. The names spread from uiKeys come first, so an equal name further down would replace
 * them.
 */
import { domainOf } from '../../../stage/reload-need.ts'
import * as audio from './audio/audio-service.ts'
import { pathToFileUrl } from './audio/file-address.ts'
import * as mediaWaits from './audio/media-waits.ts'
import { WorkflowCatalog } from './catalog.ts'
import { CPPlaybackCleanup } from './cleanup/playback-cleanup.ts'
import * as clips from './clips/actions.ts'
import { type Clip, clipKey } from './clips/clip.ts'
import * as selection from './clips/selection.ts'
import { workflowGetStepDisplay, workflowModuleLabel } from './editor/step-display.ts'
import { applyStepEdit, stepEditor } from './editor/step-editor.ts'
import { workflowBuildStepPreview } from './editor/vertical-list.ts'
import type { EditingHost } from './host.ts'
import { wfId, wfNow } from './ids.ts'
import { workflowReadDropPayload } from './materials/drag-data.ts'
import * as adapters from './materials/resource-adapters.ts'
import { WORKFLOW_DEFAULT_NAME } from './normalize.ts'
import { WorkflowExecutor } from './run/executor.ts'
import { WORKFLOW_STORE_KEY, WorkflowScriptStore } from './script-store.ts'
import { workflowCreateSpecialStep, workflowCreateStepFromResource } from './step-factory.ts'
import { workflowEstimateStepSize } from './step-size.ts'
import { WORKFLOW_MODULES, WORKFLOW_STEP_STYLES } from './step-types.ts'
import * as timeline from './timeline-model.ts'
import * as tracks from './tracks.ts'
import * as uiKeys from './ui-keys.ts'
import { CPWorkflowTab } from './workflow-tab.ts'

const { WORKFLOW_DEFAULT_TRACK_COUNT, workflowDefaultTracks, workflowNeededTrackCount } = tracks
const { workflowNormalizeTracks, workflowTrackNumber } = tracks
const { copyStepObject, copyAudioObject, duplicateSelectedClips } = clips
const { clipKeyFromEl, selectOnlyStep, setSelected, toggleStep } = selection
const { getAudios, ensureTracks, timelineLanes, rangesOverlap, laneHasCollision, resolveLaneForClip } = timeline
const { timelineDurationMs, timelineEndMs, formatMs } = timeline
const { RESOURCE_SELECTOR, FOLDER_SELECTOR, getResourceFromEvent, getResourceById } = adapters
const { repairWorkflowAudios, previewAtPlayhead, importTimelineAudio, resolveImportedAudio } = audio

/**
 * Builds a function with the kind of clip and the way of placing fixed. The one for 'audio' and
 * 'copy', called with id 'a1', lane 'x' and 500, calls placeClip with the key of audio clip 'a1',
 * the target { laneId: 'x', startMs: 500 } and 'copy'.
 */
const placing =
  (kind: Clip['kind'], way: 'move' | 'copy') =>
  (host: EditingHost, id: string, laneId: string, startMs: number): void =>
    clips.placeClip(host, clipKey(kind, id), { laneId, startMs }, way)

/**
 * Global names for end-to-end tests, the browser console and other programs. The launcher's own modules use imports.
 */
Object.assign(globalThis, {
  ...uiKeys,
  CPPlaybackCleanup,
  CPWorkflowTab,
  WORKFLOW_DEFAULT_NAME,
  WORKFLOW_DEFAULT_TRACK_COUNT,
  WORKFLOW_MODULES,
  WORKFLOW_STEP_STYLES,
  WORKFLOW_STORE_KEY,
  WorkflowAudioService: {
    ...mediaWaits,
    pathToFileUrl,
    repairWorkflowAudios,
    previewAtPlayhead,
    importTimelineAudio,
    // Callers pass a host first, which the imported function doesn't take, so it is dropped here.
    // The other arguments follow that function's own parameter types, so a change to its signature
    // carries over.
    resolveImportedAudio: (_host: unknown, ...given: Parameters<typeof resolveImportedAudio>) =>
      resolveImportedAudio(...given),
  },
  WorkflowCatalog,
  WorkflowExecutor,
  WorkflowHelpers: { workflowGetStepDisplay, workflowReadDropPayload, workflowBuildStepPreview },
  WorkflowResourceAdapters: { RESOURCE_SELECTOR, FOLDER_SELECTOR, getResourceFromEvent, getResourceById },
  WorkflowRuntimeController: {
    // Hands back what the tab's method returns, so a caller can wait for the end of the run.
    runScript: (host: CPWorkflowTab) => host._runScript(),
    toggleRun: (host: CPWorkflowTab) => host._toggleRun(),
    stopRun: (host: CPWorkflowTab) => host._stopRun(),
    // The playhead of this tab's own run comes first. Without a run it is the one kept in the
    // current script, and 0 when there is no script either.
    currentTimelineClockMs: (host: CPWorkflowTab) => (host._run ?? host._currentScript())?.playheadMs ?? 0,
    // Tells whether the step belongs to a domain of the model's configuration. It does not tell
    // whether that domain has a reload pending now.
    isModelConfigReloadStep: (step: Parameters<typeof domainOf>[0]) => domainOf(step) !== null,
  },
  WorkflowScriptStore,
  WorkflowStepEditor: { render: stepEditor, apply: applyStepEdit },
  WorkflowStepFactory: {
    estimateStepSize: workflowEstimateStepSize,
    createStepFromResource: workflowCreateStepFromResource,
    createSpecialStep: workflowCreateSpecialStep,
  },
  WorkflowTimelineActions: {
    moveStepInTimeline: placing('step', 'move'),
    duplicateStepInTimeline: placing('step', 'copy'),
    moveAudioInTimeline: placing('audio', 'move'),
    duplicateAudioInTimeline: placing('audio', 'copy'),
    moveSelectedClipsByDelta: clips.moveSelectedClips,
    duplicateSelectedClips,
    // Takes a bare clip id and wraps its key in a set, because removal works on sets of keys. The
    // result is discarded, so the caller learns nothing about what was removed.
    deleteTimelineAudio: (host: EditingHost, clipId: string) =>
      void clips.removeClips(host, new Set([clipKey('audio', clipId)])),
    // Unlike the functions above that take a bare id, this one expects a complete clip key. Null
    // when the current script has no clip under it.
    getTimelineClipData: (host: EditingHost, key: string) => clips.clipAt(host._currentScript(), key)?.data ?? null,
    copyStepObject,
    copyAudioObject,
  },
  WorkflowTimelineModel: {
    getAudios,
    ensureTracks,
    timelineLanes,
    rangesOverlap,
    laneHasCollision,
    resolveLaneForClip,
    timelineDurationMs,
    timelineEndMs,
    formatMs,
  },
  WorkflowTimelineSelection: {
    clipKey,
    clipKeyFromEl,
    // Only a leading 'step:' is cut: 'step:s1' gives 's1', but 's1' and 'audio:a1' come back
    // unchanged. The result alone is therefore no proof that the key was a step's.
    stepIdFromSelectionKey: (key: string) => key.replace(/^step:/, ''),
    // Stricter than its counterpart for steps: 'audio:a1' gives 'a1', and a key without the prefix
    // gives null.
    audioIdFromSelectionKey: (key: string) => (key.startsWith('audio:') ? key.slice('audio:'.length) : null),
    selectOnlyStep,
    toggleStep,
    setSelected,
  },
  wfId,
  wfNow,
  workflowCreateSpecialStep,
  workflowCreateStepFromResource,
  workflowDefaultTracks,
  workflowEstimateStepSize,
  workflowModuleLabel,
  workflowNeededTrackCount,
  workflowNormalizeTracks,
  workflowTrackNumber,
})
