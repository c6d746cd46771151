import { InteractionGate } from './frame/interaction-lock.ts'
import { PanelNavigation } from './frame/navigation.ts'
import { PanelFrame, type PanelScreen } from './frame/panel-frame.ts'
import { PanelShell } from './frame/panel-shell.ts'
import { ViewSettings } from './frame/view-settings.ts'
import { VtsProblemMonitor } from './frame/vts-problem-monitor.ts'
import { ApplyGuard } from './live/apply-guard.ts'
import { ConfigReload } from './live/config-reload.ts'
import { LiveContext } from './live/live-context.ts'
import { ModelMonitor } from './live/model-monitor.ts'
import { PanelEntry } from './live/panel-entry.ts'
import { VtsRecovery } from './live/vts-recovery.ts'
import { newPanelState } from './panel-state.ts'
import { TabRegistry } from './tab-registry.ts'

/**
 * Creates the parts of the panel, which share one state. A part may use the others only after its constructor has
 * ended.
 */
export class PanelParts {
  readonly root = createRoot()
  readonly state = newPanelState()
  readonly registry = new TabRegistry()
  readonly navigation = new PanelNavigation(this.registry)
  readonly view = new ViewSettings(this.root)
  readonly screen: PanelScreen = new PanelFrame(this)
  readonly lock = new InteractionGate(() => this.screen.drawFrame())
  readonly guard = new ApplyGuard()
  readonly context = new LiveContext(this)
  readonly reload = new ConfigReload(this)
  readonly recovery = new VtsRecovery(this)
  readonly monitor = new ModelMonitor(this)
  readonly entry = new PanelEntry(this)
  readonly shell = new PanelShell(this)
  readonly vtsProblem = new VtsProblemMonitor(this)
}

/** Creates the panel's root element. It stays empty until the panel is first opened, which makes the start faster. */
function createRoot(): HTMLElement {
  const root = document.createElement('div')
  root.id = 'control-panel-fullscreen'
  root.className = 'cp-fullscreen'
  root.hidden = true
  document.body.append(root)
  return root
}
