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
import { strategyFor, targetIdOf } from './strategies.ts'

interface StepWork {
  readonly panel: Panel
  readonly step: PlayableStep
  readonly id: string
  /** The show has ended, so what still waits for its turn is not wanted any more. */
  readonly isOver: () => boolean
}

interface Operation {
  /** The next show waits for its end, even after a stop: a model on its way, or half a folder. */
  readonly holdsStage?: true
  readonly run: (work: StepWork) => Promise<unknown> | undefined
}

/** VTube Studio loads one model at a time. */
const modelSwitches = new ExclusiveGate()
let lastModelId = ''

/** False when another model has been asked for since: this one may be gone before anybody sees it ready. */
export function isLastModel(modelId: string): boolean {
  return modelId === lastModelId
}

/** A show changes the stage all the time: it tells only what fails. */
const quietly = { silent: true } as const

const operations: Readonly<Record<ExecutionAction, Operation>> = {
  triggerHotkey: { run: ({ panel, id }) => panel.getTab('expressions')?.triggerHotkeyForWorkflow(id) },
  runFolder: { holdsStage: true, run: ({ panel, step, id }) => folderTabOf(panel, step)?.runFolder(id, quietly) },
  runItemFolder: { run: ({ panel, id, isOver }) => panel.getTab('items')?.runFolderForWorkflow(id, { isOver }) },
  loadItem: { run: ({ panel, id, step, isOver }) => panel.getTab('items')?.loadItemForWorkflow(id, { step, isOver }) },
  applyItemScene: {
    run: ({ panel, id, step, isOver }) => panel.getTab('items')?.applyItemSceneForWorkflow(id, { step, isOver }),
  },
  restoreCamera: { run: ({ panel, id }) => panel.getTab('cameras')?.restoreCamera(id, quietly) },
  switchBackground: {
    holdsStage: true,
    run: ({ panel, id }) => panel.getTab('backgrounds')?.switchBackground(id, quietly),
  },
  applyPhysicsWind: { run: ({ panel, id, step }) => panel.getTab('backgrounds')?.applyPhysicsWind(id, windOf(step)) },
  triggerColorOverlay: { holdsStage: true, run: ({ panel, id, isOver }) => light(panel, id, isOver) },
  activatePreset: {
    holdsStage: true,
    run: ({ panel, id }) => panel.getTab('postfx')?.activatePreset(id, quietly),
  },
  switchModel: {
    holdsStage: true,
    run({ panel, id, isOver }) {
      lastModelId = id
      return modelSwitches.run(async () => (isOver() ? undefined : bringModel(panel, id, isOver)))
    },
  },
  applyModelStyle: {
    run: ({ panel, step }) =>
      panel.getTab('modelStyles')?.applyModelStyleForWorkflow(recordOf(step.params?.modelStyleSnapshot)),
  },
}

/** Null where there is nothing to run: the target is gone, or is a folder that only sorts. */
export function operationFor(panel: Panel, step: PlayableStep, resource: TabResource | null): Operation | null {
  const action = strategyFor(panel, step)?.action
  if (!action || !Object.hasOwn(operations, action) || !targetIdOf(step)) return null
  if (action === 'runFolder' && !folderTabOf(panel, step)) return null
  return resource || canRunUnlisted(panel, step) ? operations[action] : null
}

function folderTabOf(panel: Panel, { moduleId }: PlayableStep) {
  return moduleId === 'expressions' || moduleId === 'cameras' ? panel.getTab(moduleId) : undefined
}

/** Some targets can be used although their tab does not list them now, by what the step itself knows of them. */
function canRunUnlisted(panel: Panel, step: PlayableStep): boolean {
  const { moduleId, type, params } = step
  if (moduleId === 'cameras') return Boolean(panel.getTab('cameras')?._store.getCamera(targetIdOf(step)))
  if (type === 'modelStyle') return Array.isArray(recordOf(params?.modelStyleSnapshot).groups)
  return type === 'co_light' || type === 'item' || type === 'itemScene' || type === 'model'
}

/** The wind blows as long as its clip is. */
function windOf({ params, durationMs = 0 }: PlayableStep): UnknownRecord {
  const { durationSeconds: _own, ...wind } = recordOf(params?.physicsWind)
  return durationMs > 0 ? { ...wind, durationSeconds: durationMs / 1000 } : wind
}

async function bringModel(panel: Panel, id: string, isOver: () => boolean): Promise<SwitchResult | undefined> {
  const models = panel.getTab('models')
  // The tab does nothing for the model on stage, which its user may have changed in VTube Studio since
  if (models?._currentModelID === id) models.showOnStage(await modelOnStage(id))
  const isBusy = (outcome: SwitchResult) => !outcome.success && 'reason' in outcome && outcome.reason === 'switching'
  return whenFree(async () => models?.switchModel(id, quietly), isBusy, isOver)
}

/** Its id, empty for none. While VTube Studio is silent it is the known one. */
export async function modelOnStage(known: string): Promise<string> {
  const answer = await apiService.cpGetCurrentModel()
  if (answer.success) return answer.model.modelID
  return isNobodyOnStage(answer) ? '' : known
}

export function light(
  panel: Panel,
  presetId: string,
  isOver = () => false,
): Promise<ColorOverlayTriggerResult | undefined> {
  const isBusy = (outcome: ColorOverlayTriggerResult) => !outcome.success && outcome.code === 'CO_TRIGGER_BUSY'
  return whenFree(async () => panel.getTab('postfx')?.triggerColorOverlayForWorkflow(presetId), isBusy, isOver)
}

/** How long a change that is under way may hold up the next. */
const busyMs = 30_000

/** VTube Studio makes some changes one at a time. The last one may be that of a click, or of a stopped show. */
async function whenFree<Outcome>(
  ask: () => Promise<Outcome | undefined>,
  isBusy: (outcome: Outcome) => boolean,
  isOver: () => boolean,
): Promise<Outcome | undefined> {
  const patience = Date.now() + busyMs
  for (;;) {
    const outcome = await ask()
    if (!outcome || !isBusy(outcome) || isOver() || Date.now() > patience) return outcome
    await delay(200)
  }
}

/** Leaves the model where a camera move has brought it. */
export function haltCamera(panel: Panel): void {
  void panel.getTab('cameras')?.stopCamera({ silent: true })
}
