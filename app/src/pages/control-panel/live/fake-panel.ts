/*
 * Wires the live parts of the control panel together without a page, so that tests can drive them
 * and compare what happened. The parts are given the panel itself and find each other through its
 * fields. Drawings of a tab and calls to a tab pass through record into the bridge's journal, in
 * the order in which they happen. The ready-made answers at the end play the replies of VTube
 * Studio.
 */
import type { Result } from '../../../../../shared/results.ts'
import { bridge } from '../../../services/fake-bridge.ts'
import { VtsProblemMonitor } from '../frame/vts-problem-monitor.ts'
import type { Panel, TabId } from '../panel.ts'
import { newPanelState } from '../panel-state.ts'
import { CPTabBase } from '../tab-base.ts'
import { TabRegistry } from '../tab-registry.ts'
import { ApplyGuard } from './apply-guard.ts'
import { ConfigReload } from './config-reload.ts'
import { LiveContext } from './live-context.ts'
import { ModelMonitor } from './model-monitor.ts'
import { PanelEntry } from './panel-entry.ts'
import { VtsRecovery } from './vts-recovery.ts'

/** The control panel without a page, for tests. It logs drawings and calls of the tabs in the bridge's journal. */
export class FakePanel {
  readonly state = newPanelState()
  readonly registry = new TabRegistry()
  readonly guard = new ApplyGuard()
  readonly screen = {
    show: () => {},
    hide: () => {},
    redraw: () => {},
    // Reads vtsProblem and recovery only when it is called, because both fields are set after this
    // one.
    drawFrame: () => this.vtsProblem.follow(this.recovery.isRunning),
    drawTab: () => record(`draw ${this.state.currentTab}`),
    showError: ({ error }: Result) => record(`error ${error}`),
    setLoading: (isLoading: boolean) => {
      this.state.isLoading = isLoading
    },
  }
  /**
   * Is handed the panel before reload and recovery exist, so its constructor may keep the
   * reference but not use those parts yet.
   */
  readonly context = new LiveContext(this)
  readonly reload = new ConfigReload(this)
  readonly recovery = new VtsRecovery(this)
  readonly monitor = new ModelMonitor(this)
  readonly entry = new PanelEntry(this)
  readonly vtsProblem = new VtsProblemMonitor(this)

  readonly tabs = { expressions: new RecordingTab('expressions'), models: new RecordingTab('models') }

  constructor() {
    for (const id of ['expressions', 'models'] as const) this.registry.registerTab(id, id, '', this.tabs[id])
  }
}

export class RecordingTab extends CPTabBase {
  readonly #id: TabId

  constructor(id: TabId) {
    super({} as Panel)
    this.#id = id
  }

  render(): void {}

  override onActivate(): void {
    record(`activate ${this.#id}`)
  }

  override onDeactivate(): void {
    record(`deactivate ${this.#id}`)
  }

  override onVtsLost(): void {
    record(`lost ${this.#id}`)
  }

  override onModelChanged(): void {
    record(`other model ${this.#id}`)
  }

  override onDataRefreshed(): void {
    record(`refreshed ${this.#id}`)
  }

  /** Exists only in the models tab. */
  showOnStage(modelID: string): void {
    record(`on stage ${modelID || 'nobody'}`)
  }
}

function record(text: string): void {
  bridge.journal.push(text)
}

export function hotkeysOf(modelID: string) {
  return { success: true, model: { modelID, modelName: modelID, modelLoaded: true }, hotkeys: [] }
}

/**
 * The context takes noModel for an empty stage and noConnection for a lost VTube Studio, so the
 * two lead to different paths.
 */
export const noModel = { success: false, error: 'No model loaded', reason: 'no_model' }
export const noConnection = { success: false, error: 'No answer', reason: 'connection' }
