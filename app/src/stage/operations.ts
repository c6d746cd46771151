import { ExclusiveGate } from '../../../shared/async/exclusive-gate.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { recordOf, type UnknownRecord } from '../../../shared/records.ts'
import { isNobodyOnStage } from '../../../shared/results.ts'
import type { SwitchResult } from '../pages/control-panel/models/models-tab.ts'
import type { Panel } from '../pages/control-panel/panel.ts'
import type { ColorOverlayTriggerResult } from '../pages/control-panel/postfx/overlay/color-overlay-panel.ts'
import type { ExecutionAction, TabResource } from '../pages/control-panel/resource.ts'
import type { PlayableStep } from '../pages/control-panel/workflow/workflow-records.ts'
import { apiService } from '../services/api-service.ts'
import type { ShowExpressions } from './show-expressions.ts'
import { strategyFor, targetIdOf } from './strategies.ts'

interface StepWork {
  readonly panel: Panel
  readonly step: PlayableStep
  readonly id: string
  readonly expressions: ShowExpressions
  /** Ids of item instances that the step must not replace. */
  readonly keptItems: readonly string[]
  /** True after the end of the show. Parts of the step that haven't begun by then must not begin. */
  readonly isOver: () => boolean
}

interface Operation {
  /** The next show waits until this step has ended, even if its own show was stopped. */
  readonly holdsStage?: true
  readonly run: (work: StepWork) => Promise<unknown> | undefined
}

/** VTube Studio loads one model at a time. */
const modelSwitches = new ExclusiveGate()
let lastModelId = ''

/** Returns false if another model has been requested since. */
export function isLastModel(modelId: string): boolean {
  return modelId === lastModelId
}

/** A show changes the scene all the time, so successful changes show no message. */
const quietly = { silent: true } as const

const operations: Readonly<Record<ExecutionAction, Operation>> = {
  triggerHotkey: { run: ({ expressions, step }) => expressions.trigger(step) },
  runFolder: {
    holdsStage: true,
    run: ({ panel, step, id, expressions }) =>
      step.moduleId === 'cameras'
        ? panel.getTab('cameras')?.runFolder(id, { ...quietly, staysOn: expressions.staysOn })
        : expressions.runFolder(step),
  },
  runItemFolder: {
    run: ({ panel, id, keptItems, isOver }) => panel.getTab('items')?.runFolderForWorkflow(id, { keptItems, isOver }),
  },
  loadItem: {
    run: ({ panel, id, step, keptItems, isOver }) =>
      panel.getTab('items')?.loadItemForWorkflow(id, { step, keptItems, isOver }),
  },
  applyItemScene: {
    run: ({ panel, id, step, isOver }) => panel.getTab('items')?.applyItemSceneForWorkflow(id, { step, isOver }),
  },
  restoreCamera: {
    run: ({ panel, id, expressions }) =>
      panel.getTab('cameras')?.restoreCamera(id, { ...quietly, staysOn: expressions.staysOn }),
  },
  switchBackground: {
    holdsStage: true,
    run: ({ panel, id }) => panel.getTab('backgrounds')?.switchBackground(id, quietly),
  },
  applyPhysicsWind: { run: ({ panel, id, step }) => panel.getTab('backgrounds')?.applyPhysicsWind(id, windOf(step)) },
  triggerColorOverlay: { holdsStage: true, run: ({ panel, id, isOver }) => triggerOverlay(panel, id, isOver) },
  activatePreset: {
    holdsStage: true,
    run: ({ panel, id }) => panel.getTab('postfx')?.activatePreset(id, quietly),
  },
  switchModel: {
    holdsStage: true,
    run({ panel, id, isOver }) {
      lastModelId = id
      return modelSwitches.run(async () => (isOver() ? undefined : loadModel(panel, id, isOver)))
    },
  },
  applyModelStyle: {
    run: ({ panel, step }) =>
      panel.getTab('modelStyles')?.applyModelStyleForWorkflow(recordOf(step.params?.modelStyleSnapshot)),
  },
}

/** Null if there is nothing to run: the target is gone, or is a folder that only groups cards. */
export function operationFor(panel: Panel, step: PlayableStep, resource: TabResource | null): Operation | null {
  const action = strategyFor(panel, step)?.action
  if (!action || !Object.hasOwn(operations, action) || !targetIdOf(step)) return null
  if (action === 'runFolder' && !folderTabOf(panel, step)) return null
  return resource || canRunUnlisted(panel, step) ? operations[action] : null
}

function folderTabOf(panel: Panel, { moduleId }: PlayableStep) {
  return moduleId === 'expressions' || moduleId === 'cameras' ? panel.getTab(moduleId) : undefined
}

/** Returns true for targets that can be used without being listed in their tab: the step contains what is needed. */
function canRunUnlisted(panel: Panel, step: PlayableStep): boolean {
  const { moduleId, type, params } = step
  if (moduleId === 'cameras') return Boolean(panel.getTab('cameras')?._store.getCamera(targetIdOf(step)))
  if (type === 'modelStyle') return Array.isArray(recordOf(params?.modelStyleSnapshot).groups)
  return type === 'co_light' || type === 'item' || type === 'itemScene' || type === 'model'
}

/** Takes the duration of the wind from the length of its clip. */
function windOf({ params, durationMs = 0 }: PlayableStep): UnknownRecord {
  const { durationSeconds: _own, ...wind } = recordOf(params?.physicsWind)
  return durationMs > 0 ? { ...wind, durationSeconds: durationMs / 1000 } : wind
}

async function loadModel(panel: Panel, id: string, isOver: () => boolean): Promise<SwitchResult | undefined> {
  const models = panel.getTab('models')
  // The tab ignores a switch to the model that it believes is loaded, but the user may have loaded another one in VTube
  // Studio
  if (models?._currentModelID === id) models.showOnStage(await readLoadedModelId(id))
  const isBusy = (outcome: SwitchResult) => !outcome.success && 'reason' in outcome && outcome.reason === 'switching'
  return whenFree(async () => models?.switchModel(id, quietly), isBusy, isOver)
}

/** Returns the id of the loaded model, empty for none, or `known` if VTube Studio doesn't answer. */
export async function readLoadedModelId(known: string): Promise<string> {
  const answer = await apiService.cpGetCurrentModel()
  if (answer.success) return answer.model.modelID
  return isNobodyOnStage(answer) ? '' : known
}

export function triggerOverlay(
  panel: Panel,
  presetId: string,
  isOver = () => false,
): Promise<ColorOverlayTriggerResult | undefined> {
  const isBusy = (outcome: ColorOverlayTriggerResult) => !outcome.success && outcome.code === 'CO_TRIGGER_BUSY'
  return whenFree(async () => panel.getTab('postfx')?.triggerColorOverlayForWorkflow(presetId), isBusy, isOver)
}

/** How long the next change waits for one that is still running. */
const maxBusyMs = 30_000

/** Repeats a change while VTube Studio is busy with another one, such as a user's click or a step of a stopped show. */
async function whenFree<Outcome>(
  ask: () => Promise<Outcome | undefined>,
  isBusy: (outcome: Outcome) => boolean,
  isOver: () => boolean,
): Promise<Outcome | undefined> {
  const deadline = Date.now() + maxBusyMs
  for (;;) {
    const outcome = await ask()
    if (!outcome || !isBusy(outcome) || Date.now() > deadline) return outcome
    await delay(200)
    if (isOver()) return outcome
  }
}

/** Stops a camera move and leaves the model where it is. */
export function haltCamera(panel: Panel): void {
  void panel.getTab('cameras')?.stopCamera({ silent: true })
}
