import { WorkflowAudioService } from './audio/audio-service.ts'
import { WorkflowCatalog } from './catalog.ts'
import { CPPlaybackCleanup } from './cleanup/playback-cleanup.ts'
import { wfId, wfNow } from './ids.ts'
import { WORKFLOW_DEFAULT_NAME } from './normalize.ts'
import { WorkflowExecutor } from './run/executor.ts'
import { WorkflowRuntimeController } from './run/runtime-controller.ts'
import { WORKFLOW_STORE_KEY, WorkflowScriptStore } from './script-store.ts'
import { WorkflowStepFactory, workflowCreateSpecialStep, workflowCreateStepFromResource } from './step-factory.ts'
import { workflowEstimateStepSize } from './step-size.ts'
import { WORKFLOW_MODULES, WORKFLOW_STEP_STYLES } from './step-types.ts'
import { WorkflowTimelineModel } from './timeline-model.ts'
import * as tracks from './tracks.ts'
import * as uiKeys from './ui-keys.ts'

const { WORKFLOW_DEFAULT_TRACK_COUNT, workflowDefaultTracks, workflowNeededTrackCount } = tracks
const { workflowNormalizeTracks, workflowTrackNumber } = tracks

/** Names under which other pages, journeys and the browser console reach the workflows. */
Object.assign(globalThis, {
  ...uiKeys,
  CPPlaybackCleanup,
  WORKFLOW_DEFAULT_NAME,
  WORKFLOW_DEFAULT_TRACK_COUNT,
  WORKFLOW_MODULES,
  WORKFLOW_STEP_STYLES,
  WORKFLOW_STORE_KEY,
  WorkflowAudioService,
  WorkflowCatalog,
  WorkflowExecutor,
  WorkflowRuntimeController,
  WorkflowScriptStore,
  WorkflowStepFactory,
  WorkflowTimelineModel,
  wfId,
  wfNow,
  workflowCreateSpecialStep,
  workflowCreateStepFromResource,
  workflowDefaultTracks,
  workflowEstimateStepSize,
  workflowNeededTrackCount,
  workflowNormalizeTracks,
  workflowTrackNumber,
})
