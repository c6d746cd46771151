import { ExclusiveGate } from '../../../../../../shared/async/exclusive-gate.ts'
import { isRecord, type UnknownRecord } from '../../../../../../shared/records.ts'
import type { Result } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import type { ExecutionAction } from '../../resource.ts'
import type { CPTabBase } from '../../tab-base.ts'
import type { WorkflowCatalog } from '../catalog.ts'
import { neighbours } from '../neighbours.ts'
import type { PlayableStep } from '../records.ts'
import { bareResource, strategyFor, targetIdOf } from './strategies.ts'
import { asUnfinished } from './unfinished-work.ts'

/** What the tabs do for workflows. Each has its own of them. */
export interface TabOperations {
  /** Runs the members of a folder. */
  runFolder(folderId: string): Promise<unknown>
  runFolderForWorkflow(folderId: string, options: Pick<ItemLoad, 'isOver'>): Promise<unknown>
  loadItemForWorkflow(itemId: string, options: ItemLoad): Promise<unknown>
  applyItemSceneForWorkflow(sceneId: string, options: SceneLoad): Promise<unknown>
  /** Settles when the model stands still. */
  restoreCamera(cameraId: string): Promise<unknown>
  stopCamera(options: { readonly silent: boolean }): unknown
  switchBackground(backgroundId: string): Promise<unknown>
  applyPhysicsWind(id: string, options: UnknownRecord): Promise<unknown>
  triggerColorOverlayForWorkflow(presetId: string): Promise<OverlayResult>
  activatePreset(name: string, options: { readonly silent: boolean }): Promise<unknown>
  switchModel(modelId: string): Promise<unknown>
  applyModelStyleForWorkflow(snapshot: UnknownRecord): Promise<unknown>

  // Before a run

  /** Reads the item scenes that VTube Studio has saved. */
  refreshWorkflowItemScenes(): Promise<boolean>
  /** Makes the key with which VTube Studio shows an item scene. */
  ensureItemSceneRuntimeReady(config: UnknownRecord): Promise<Result>
  /** Brings back the user's own colours and clears those of the last workflow. */
  prepareWorkflowStartModelStyles(): Promise<Result>
  /** Changes wait for a reload of the model. */
  hasPendingWorkflowReload(): boolean
  _fetchBackgrounds(options: CardRead): Promise<unknown>
  _fetchItems(options: CardRead): Promise<unknown>
  _fetchModels(options: CardRead): Promise<unknown>
  /** The cards were read at least once. */
  readonly _hasFetched: boolean
  /** The screen's lighting, within the effects. */
  readonly _coPanel: { hasPendingWorkflowReload(): boolean; refresh(): Promise<unknown> } | null
  readonly _currentModelID: string
}

interface CardRead {
  readonly force?: boolean
  readonly silent: boolean
}

export interface OverlayResult extends Result {
  /** VTube Studio shows what was asked for. */
  readonly confirmed?: boolean
}

/** The show has ended, so what still waits for its turn is not wanted any more. */
type IsOver = () => boolean

export interface ItemLoad {
  readonly step: PlayableStep
  readonly isOver: IsOver
  readonly loadSettings: unknown
}

export interface SceneLoad {
  readonly step: PlayableStep
  readonly isOver: IsOver
  readonly itemSceneConfig: UnknownRecord
}

/** Runs the step. Null when its tab has nothing to run, as for folders that only sort. */
export function operationFor(
  catalog: WorkflowCatalog,
  step: PlayableStep,
): ((isOver: IsOver) => Promise<unknown>) | null {
  const action = strategyFor(catalog, step, bareResource(step))?.action
  const operation = action && Object.hasOwn(operations, action) ? operations[action] : null
  const tab = operationsOf(catalog.getTab(step.moduleId))
  if (!operation || (operation.needs && !tab[operation.needs])) return null
  return async isOver => {
    const work = operation.run(tab as TabOperations, targetIdOf(step), step, isOver)
    return operation.holdsStage ? asUnfinished(work, isOver) : work
  }
}

interface Operation {
  /** Without it the tab has nothing to run. */
  readonly needs?: keyof TabOperations
  /** The next show waits for its end, even after a stop. */
  readonly holdsStage?: true
  readonly run: (tab: TabOperations, targetId: string, step: PlayableStep, isOver: IsOver) => Promise<unknown>
}

/** VTube Studio loads one model at a time, and its tab refuses a second. */
const modelSwitches = new ExclusiveGate()
let lastModelId = ''

/** False when another model has been asked for since: this one may be gone before anybody sees it ready. */
export function isLastModel(modelId: string): boolean {
  return modelId === lastModelId
}

const operations: Readonly<Record<ExecutionAction, Operation>> = {
  triggerHotkey: { run: async (_tab, id) => (id ? apiService.cpTriggerHotkey(id) : undefined) },
  runFolder: { needs: 'runFolder', holdsStage: true, run: (tab, id) => tab.runFolder(id) },
  runItemFolder: {
    needs: 'runFolderForWorkflow',
    run: (tab, id, _step, isOver) => tab.runFolderForWorkflow(id, { isOver }),
  },
  loadItem: {
    needs: 'loadItemForWorkflow',
    run: (tab, id, step, isOver) => {
      const loadSettings = step.params?.loadSettings ?? step.meta?.itemLoadSettings
      return tab.loadItemForWorkflow(id, { step, loadSettings, isOver })
    },
  },
  applyItemScene: {
    needs: 'applyItemSceneForWorkflow',
    run: async (tab, id, step, isOver) => {
      const itemSceneConfig = neighbours.ItemSceneConfigProtocol?.fromStep(step)
      return itemSceneConfig ? tab.applyItemSceneForWorkflow(id, { step, itemSceneConfig, isOver }) : sceneWithoutConfig
    },
  },
  restoreCamera: { needs: 'restoreCamera', run: (tab, id) => tab.restoreCamera(id) },
  switchBackground: { needs: 'switchBackground', holdsStage: true, run: (tab, id) => tab.switchBackground(id) },
  applyPhysicsWind: { needs: 'applyPhysicsWind', run: (tab, id, step) => tab.applyPhysicsWind(id, windOf(step)) },
  triggerColorOverlay: { holdsStage: true, run: triggerColorOverlay },
  activatePreset: {
    needs: 'activatePreset',
    holdsStage: true,
    run: (tab, id) => tab.activatePreset(id, { silent: true }),
  },
  switchModel: {
    needs: 'switchModel',
    holdsStage: true,
    run(tab, id, _step, isOver) {
      lastModelId = id
      return modelSwitches.run(async () => (isOver() ? undefined : tab.switchModel(id)))
    },
  },
  applyModelStyle: {
    needs: 'applyModelStyleForWorkflow',
    run: (tab, _id, step) => tab.applyModelStyleForWorkflow(recordOf(step.params?.modelStyleSnapshot)),
  },
}

async function triggerColorOverlay(tab: Partial<TabOperations>, presetId: string): Promise<unknown> {
  if (!presetId) return undefined
  return tab.triggerColorOverlayForWorkflow ? tab.triggerColorOverlayForWorkflow(presetId) : overlayUnavailable
}

const sceneWithoutConfig = { success: false, reason: 'missing_item_scene_config', error: 'Item Scene 配置不完整' }

const overlayUnavailable = {
  success: false,
  confirmed: false,
  code: 'CO_RUNTIME_UNAVAILABLE',
  error: '光效运行模块尚未准备好，无法确认屏幕光源着色是否应用',
}

/** The wind blows as long as its clip is. */
function windOf({ params, durationMs = 0 }: PlayableStep): UnknownRecord {
  const { durationSeconds: _own, ...wind } = recordOf(params?.physicsWind)
  return durationMs > 0 ? { ...wind, durationSeconds: durationMs / 1000 } : wind
}

/** Some targets can be used although their tab does not list them now, by what the step itself knows of them. */
export function canRunUnresolved(catalog: WorkflowCatalog, step: PlayableStep): boolean {
  const tab = catalog.getTab(step.moduleId)
  const id = targetIdOf(step)
  if (!tab || !id) return false
  const offers = operationsOf(tab)
  const { moduleId, type } = step
  if (type === 'co_light' || moduleId === 'colorOverlay') return Boolean(offers.triggerColorOverlayForWorkflow)
  switch (`${moduleId} ${type}`) {
    case 'cameras camera':
      return Boolean(offers.restoreCamera && neighbours.cameraStoreInstance?.getCamera(id))
    case 'items item':
      return Boolean(offers.loadItemForWorkflow)
    case 'items itemScene':
      return Boolean(offers.applyItemSceneForWorkflow && neighbours.ItemSceneConfigProtocol?.fromStep(step))
    case 'models model':
      return Boolean(offers.switchModel)
    case 'modelStyles modelStyle':
      return Boolean(offers.applyModelStyleForWorkflow) && hasStyleGroups(step)
    default:
      return false
  }
}

function hasStyleGroups({ params }: PlayableStep): boolean {
  return Array.isArray(recordOf(params?.modelStyleSnapshot).groups)
}

/** Leaves the model where a camera move has brought it. */
export function haltCamera(catalog: WorkflowCatalog): void {
  operationsOf(catalog.getTab('cameras')).stopCamera?.({ silent: true })
}

/** Tabs have their operations by agreement. */
export function operationsOf(tab: CPTabBase | null | undefined): Partial<TabOperations> {
  return (tab ?? {}) as Partial<TabOperations>
}

function recordOf(value: unknown): UnknownRecord {
  return isRecord(value) ? value : {}
}
