import type { Result } from '../../../../../shared/results.ts'
import { bridge } from '../../../services/fake-bridge.ts'
import { PanelAway } from '../frame/panel-away.ts'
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

/** For tests: the panel without a page. What is drawn and what the tabs are told goes into the bridge's journal. */
export class FakePanel {
  readonly state = newPanelState()
  readonly registry = new TabRegistry()
  readonly guard = new ApplyGuard()
  readonly screen = {
    show: () => {},
    hide: () => {},
    redraw: () => {},
    drawFrame: () => this.away.follow(this.recovery.isRunning),
    drawTab: () => tell(`draw ${this.state.currentTab}`),
    showError: ({ error }: Result) => tell(`error ${error}`),
    setLoading: (isLoading: boolean) => {
      this.state.isLoading = isLoading
    },
  }
  readonly context = new LiveContext(this)
  readonly reload = new ConfigReload(this)
  readonly recovery = new VtsRecovery(this)
  readonly monitor = new ModelMonitor(this)
  readonly entry = new PanelEntry(this)
  readonly away = new PanelAway(this)

  readonly tabs = { expressions: new ToldTab('expressions'), models: new ToldTab('models') }

  constructor() {
    for (const id of ['expressions', 'models'] as const) this.registry.registerTab(id, id, '', this.tabs[id])
  }
}

export class ToldTab extends CPTabBase {
  readonly #id: TabId

  constructor(id: TabId) {
    super({} as Panel)
    this.#id = id
  }

  render(): void {}

  override onActivate(): void {
    tell(`activate ${this.#id}`)
  }

  override onDeactivate(): void {
    tell(`deactivate ${this.#id}`)
  }

  override onVtsLost(): void {
    tell(`lost ${this.#id}`)
  }

  override onModelChanged(): void {
    tell(`other model ${this.#id}`)
  }

  override onDataRefreshed(): void {
    tell(`refreshed ${this.#id}`)
  }

  /** Of the models tab. */
  showOnStage(modelID: string): void {
    tell(`on stage ${modelID || 'nobody'}`)
  }
}

function tell(text: string): void {
  bridge.journal.push(text)
}

export function hotkeysOf(modelID: string) {
  return { success: true, model: { modelID, modelName: modelID, modelLoaded: true }, hotkeys: [] }
}

export const noModel = { success: false, error: 'No model loaded', reason: 'no_model' }
export const noConnection = { success: false, error: 'No answer', reason: 'connection' }
