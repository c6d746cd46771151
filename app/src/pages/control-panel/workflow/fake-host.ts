/*
 * Provides a real workflow tab whose panel, neighbouring tabs and some API calls are replaced for
 * tests. `fakeStage` prepares the shared globals, then makes the host, and registers its own
 * clean-up, so it has to be called inside a test. Operations made with `op` run through `#run`,
 * which notes them, waits on a timer and gives the answer set for the target's id. A test fills
 * `durations`, `answers`, `status` and the `missing` and `traits` of a tab, lets time pass and
 * compares `journal`. Messages to the user are kept apart from that, in the bridge's own journal.
 */
import { onTestFinished, vi } from 'vitest'
import type { UnknownRecord } from '../../../../../shared/records.ts'
import { apiService } from '../../../services/api-service.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { bridge } from '../../../services/fake-bridge.ts'
import { stage } from '../../../stage/stage.ts'
import { cleanStatus } from '../live/reload-status-rules.ts'
import type { Panel } from '../panel.ts'
import type { TabResource, WorkflowExecutionStrategy } from '../resource.ts'
import { CPTabBase } from '../tab-base.ts'
import { FakeAudio } from './audio/fake-audio.ts'
import { CPWorkflowTab } from './workflow-tab.ts'

type Traits = Partial<WorkflowExecutionStrategy>

/** Sets up one test: a workflow tab with fake timers, fake audio and empty storage. */
export function fakeStage(): FakeHost {
  // Comes before the host is made, so that it can't start a real timer.
  vi.useFakeTimers()
  bridge.journal = []
  // An answer that the test has already set stays.
  bridge.answers.checkVtsRunning ??= { success: true, vts_running: true }
  for (const method of ['warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('Audio', FakeAudio)
  // These are static and shared by all tests of a file, so each test has to begin with them empty.
  Object.assign(FakeAudio, { made: [], startMs: 0 })
  // Written into the existing state object, so that modules holding on to it see the blank values
  // too.
  Object.assign(cpStateStore.state, blankState())
  // Runs whether the test passes or fails. The stage stops while the timers are still fake, and
  // the spies on the console and on `apiService` are removed last.
  onTestFinished(() => {
    stage.stop()
    vi.useRealTimers()
    vi.unstubAllGlobals()
    vi.restoreAllMocks()
  })
  const host = new FakeHost()
  // Can't come earlier, because the panel belongs to the host.
  vi.stubGlobal('controlPanelPage', host.cp)
  return host
}

/** Returns the messages that the user has seen since the test began. */
export function shownMessages(): readonly string[] {
  // The bridge's journal has other entries as well. A message is known by its kind and a space at
  // the start.
  return bridge.journal.filter(entry => /^(success|info|warning|error) /.test(entry))
}

/** Module and execution strategy of each resource type. */
const strategies: Readonly<Record<string, readonly [moduleId: string, strategy: WorkflowExecutionStrategy]>> = {
  expression: ['expressions', { action: 'triggerHotkey' }],
  expressionFolder: ['expressions', { action: 'runFolder' }],
  item: ['items', { action: 'loadItem' }],
  itemFolder: ['items', { action: 'runItemFolder' }],
  itemScene: ['items', { action: 'applyItemScene' }],
  camera: ['cameras', { action: 'restoreCamera', exclusiveGroup: 'camera-motion' }],
  cameraFolder: ['cameras', { action: 'runFolder', exclusiveGroup: 'camera-motion' }],
  background: ['backgrounds', { action: 'switchBackground' }],
  backgroundFolder: ['backgrounds', { action: 'runFolder', requiresReload: true, preflightDelay: 5000 }],
  physicsWind: ['backgrounds', { action: 'applyPhysicsWind' }],
  postfx: ['postfx', { action: 'activatePreset' }],
  co_light: ['postfx', { action: 'triggerColorOverlay', apiBarrier: true, deferToPhaseEnd: true }],
  model: ['models', { action: 'switchModel', postExecuteDelay: 2500, alwaysDelay: true }],
  modelStyle: ['modelStyles', { action: 'applyModelStyle' }],
}

export const stepTypes = Object.keys(strategies)

/**
 * Types without an entry above belong to `workflow`.
 */
export function moduleOf(type: string): string {
  return strategies[type]?.[0] ?? 'workflow'
}

/** Finds every resource except those in `missing`. */
class FakeTab extends CPTabBase {
  readonly missing = new Set<string>()
  /**
   * Changes to the strategy of single resources, by id. They are laid over the strategy of the
   * type.
   */
  readonly traits = new Map<string, Traits>()

  render(): void {}

  override resolveWorkflowResource(id: string, type?: string | null): TabResource | null {
    return this.missing.has(id) ? null : { id, type: type ?? '', name: id }
  }

  override getWorkflowExecutionStrategy({ id, type }: TabResource): WorkflowExecutionStrategy | null {
    const strategy = strategies[type]?.[1]
    // The traits come last and win. For a model with `{ postExecuteDelay: 0 }` the delay is 0,
    // while `alwaysDelay` stays true. A type without a strategy gives null, whatever its traits.
    return strategy ? { ...strategy, ...this.traits.get(id) } : null
  }
}

/** A workflow tab beside fake tabs, whose operations are noted in `journal` with their times. */
export class FakeHost extends CPWorkflowTab {
  journal: string[] = []
  /** How many milliseconds an operation takes, and what it answers, by the id of its target. */
  readonly durations = new Map<string, number>()
  /**
   * An `Error` in here is thrown instead of returned. Without an entry an operation answers `{
   * success: true }`.
   */
  readonly answers = new Map<string, unknown>()
  /**
   * May be replaced during a test, since the panel's functions read it at each call.
   */
  status = cleanStatus
  readonly tabs = new Map<string, FakeTab & UnknownRecord>()
  /**
   * Reports a successful reload without doing anything, and as a spy it can be asked for its
   * calls.
   */
  override readonly _modelReload = {
    inProgress: null,
    run: vi.fn(async () => true),
    clearOutdatedReloadFlags: () => {},
  }
  #startedAt = 0

  constructor() {
    // `#panel()` needs `this`, which exists only after `super`, so the panel starts empty and is
    // filled on the next line.
    super({} as Panel)
    Object.assign(this.cp, this.#panel())
    // Makes an operation that is noted under `name`: `op('camera')` called with `c1` gives the
    // entry `camera c1` behind its time.
    const op = (name: string) => (id: string) => this.#run(name, id)
    this.#addTab('expressions', {
      // Looks the method up at each call, so it reaches the spy that is only installed further
      // down. The entry is therefore `expression` with the id.
      triggerHotkeyForWorkflow: (id: string) => apiService.cpTriggerHotkey(id),
      catchUp: async () => {},
      // Gives each id exactly one hotkey, which has that same id.
      runnableHotkeysOf: (id: string) => [{ hotkeyID: id, type: 'ToggleExpression', file: `${id}.exp3.json` }],
      pressFolder: op('expressions'),
      endExpressions: () => apiService.cpDeactivateAllExpressions(),
      hasPendingWorkflowReload: () => false,
    })
    this.#addTab('items', {
      loadItemForWorkflow: op('item'),
      runFolderForWorkflow: op('items'),
      applyItemSceneForWorkflow: op('scene'),
      restoreScene: async () => {},
      clearStage: (kept?: readonly string[]) => apiService.cpUnloadAllItems(kept),
      ensureItemSceneRuntimeReady: async () => ({ success: true }),
      refreshWorkflowItemScenes: async () => true,
    })
    this.#addTab('cameras', {
      restoreCamera: op('camera'),
      runFolder: op('cameras'),
      stopCamera: async () => this.note('camera halts'),
      _store: { getCamera: () => null, getMembers: () => [] },
    })
    this.#addTab('backgrounds', {
      switchBackground: op('background'),
      applyPhysicsWind: op('wind'),
      _fetchBackgrounds: async () => {},
    })
    this.#addTab('postfx', {
      activatePreset: op('effect'),
      triggerColorOverlayForWorkflow: op('lighting'),
      endEffects: (fadeTime: number) => apiService.cpDeactivateAllPP(fadeTime),
      _coPanel: { hasPendingWorkflowReload: () => false, refresh: async () => {} },
    })
    this.#addTab('models', {
      // The panel has the new model only after the operation has finished. Until then, and after
      // an `Error`, the former `modelID` stays.
      switchModel: async (id: string) => {
        const answer = await this.#run('model', id)
        Object.assign(this.cp, { modelInfo: { ...this.cp.modelInfo, modelID: id } })
        return answer
      },
    })
    this.#addTab('modelStyles', {
      // Without a name there is no `style` entry; an empty list of groups goes to the API instead.
      applyModelStyleForWorkflow: ({ name }: { readonly name?: string }) =>
        name ? this.#run('style', name) : apiService.cpModelStyleLayerSync('preset', { groups: [] }),
      // `own styles` is not the id of a resource but a fixed key, by which a test can set this
      // answer.
      prepareWorkflowStartModelStyles: async () => this.answers.get('own styles') ?? { success: true },
    })
    vi.spyOn(apiService, 'cpTriggerHotkey').mockImplementation(op('expression') as never)
    // Reads `modelInfo` when called, so it follows a switch of the model.
    const loadedModel = async () => ({ success: true, model: this.cp.modelInfo }) as never
    vi.spyOn(apiService, 'cpGetCurrentModel').mockImplementation(loadedModel)
  }

  /** Empties the journal. Its times count from now. */
  startJournal(): void {
    // Makes a new array, so a reference taken earlier still has the old entries.
    this.journal = []
    this.#startedAt = performance.now()
  }

  note(text: string): void {
    // Whole milliseconds since `startJournal`, then the text, such as `20 item hat`.
    this.journal.push(`${Math.round(performance.now() - this.#startedAt)} ${text}`)
  }

  async #run(operation: string, id: string): Promise<unknown> {
    // Noted before the wait, so the time in the journal is that of the start, not of the end.
    this.note(`${operation} ${id}`)
    // Even a duration of 0 goes through a timer, so the test has to let the timers run.
    await new Promise(resolve => setTimeout(resolve, this.durations.get(id) ?? 20))
    const answer = this.answers.get(id) ?? { success: true }
    // Thrown only after the wait: a failing operation takes as long as one that succeeds.
    if (answer instanceof Error) throw answer
    return answer
  }

  #addTab(id: string, operations: UnknownRecord): void {
    // Set on the instance itself, so an operation goes before a method of the same name in the
    // class.
    this.tabs.set(id, Object.assign(new FakeTab(this.cp), operations))
  }

  #panel(): Partial<Panel> {
    return {
      init: async () => {},
      isActive: () => false,
      hotkeys: [],
      modelInfo: { modelID: 'kohaku', modelName: 'Kohaku', modelLoaded: true },
      // Looked up at each call, because the tabs are added after the panel has been filled.
      getTab: id => this.tabs.get(id) as never,
      getModelConfigReloadState: () => this.status,
      _buildModelConfigReloadPayload: () => ({}),
      refreshModelConfigReloadState: async () => this.status,
      refreshModelContext: async ({ reason } = {}) => {
        this.note(`look: ${reason}`)
        return { success: true, code: '', message: '' }
      },
      waitForModelContext: async id => {
        this.note(`${id} is there`)
        return { success: true, code: '', message: '' }
      },
      // Reports that the reload was done but leaves `status` alone. A test that needs another
      // status afterwards has to set it.
      applyUnifiedModelConfigReload: async ({ reason } = {}) => {
        this.note(`reload: ${reason}`)
        return { success: true, reloadDone: true, restartDone: false, applyMode: 'reload' }
      },
    }
  }

  /**
   * Spies take the place of drawing, so tests need no page and can count the calls.
   */
  override _renderWithScroll = vi.fn()
  override _syncStepState = vi.fn()
}
