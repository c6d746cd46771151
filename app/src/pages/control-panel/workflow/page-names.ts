import { WorkflowAudioService } from './audio/audio-service.ts'
import { WorkflowCatalog } from './catalog.ts'
import { CPPlaybackCleanup } from './cleanup/playback-cleanup.ts'
import { WorkflowTimelineActions } from './clips/actions.ts'
import { WorkflowTimelineSelection } from './clips/selection.ts'
import { workflowGetStepDisplay, workflowModuleLabel } from './editor/step-display.ts'
import { WorkflowStepEditor } from './editor/step-editor.ts'
import { workflowBuildStepPreview } from './editor/vertical-list.ts'
import { wfId, wfNow } from './ids.ts'
import { workflowReadDropPayload } from './materials/drag-data.ts'
import { WorkflowResourceAdapters } from './materials/resource-adapters.ts'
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
import { CPWorkflowTab } from './workflow-tab.ts'

const { WORKFLOW_DEFAULT_TRACK_COUNT, workflowDefaultTracks, workflowNeededTrackCount } = tracks
const { workflowNormalizeTracks, workflowTrackNumber } = tracks

/** Names under which other pages, journeys and the browser console reach the workflows. */
Object.assign(globalThis, {
  ...uiKeys,
  CPPlaybackCleanup,
  CPWorkflowTab,
  WORKFLOW_DEFAULT_NAME,
  WORKFLOW_DEFAULT_TRACK_COUNT,
  WORKFLOW_MODULES,
  WORKFLOW_STEP_STYLES,
  WORKFLOW_STORE_KEY,
  WorkflowAudioService,
  WorkflowCatalog,
  WorkflowExecutor,
  WorkflowHelpers: { workflowGetStepDisplay, workflowReadDropPayload, workflowBuildStepPreview },
  WorkflowResourceAdapters,
  WorkflowRuntimeController,
  WorkflowScriptStore,
  WorkflowStepEditor,
  WorkflowStepFactory,
  WorkflowTimelineActions,
  WorkflowTimelineModel,
  WorkflowTimelineSelection,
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
