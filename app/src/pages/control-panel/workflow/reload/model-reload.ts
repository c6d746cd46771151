import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { errorText } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import { isPending } from '../../live/reload-status-rules.ts'
import type { ModelConfigReloadStatus } from '../../reload-status.ts'
import type { PlaybackHost } from '../host.ts'
import type { WorkflowScript } from '../records.ts'
import { domainOf, domainsOf } from '../run/reload-need.ts'
import { operationsOf } from '../run/tab-operations.ts'
import { clearReloadFlags, type Reload, runsAfter } from './reload-flags.ts'
import { waitForVtsModelReady } from './vts-ready.ts'

/** What the buttons tell meanwhile. On the way to a run the run button waits too. */
export interface ReloadInProgress {
  readonly mode: 'reload' | 'restart'
  readonly beforeRun: boolean
}

/** Has VTube Studio load what the panel has written for the model, so that every step of a workflow can run. */
export class WorkflowModelReload {
  readonly #host: PlaybackHost
  readonly #flight = new SingleFlight<boolean>()
  inProgress: ReloadInProgress | null = null

  constructor(host: PlaybackHost) {
    this.#host = host
  }

  /** True when the workflow may run; the user has been told why not. Who asks while it goes on shares the outcome. */
  async run({ silent = false }: { readonly silent?: boolean } = {}): Promise<boolean> {
    const script = this.#host._currentScript()
    return script !== null && this.#flight.run(() => this.#reload(script, silent).catch(tellOfFailure))
  }

  async #reload(script: WorkflowScript, silent: boolean): Promise<boolean> {
    const host = this.#host
    const before = await host.cp.refreshModelConfigReloadState({ notifyTabs: true })
    if (!isPending(before)) {
      clearReloadFlags(host, script, step => domainOf(step) !== null)
      host._syncStepState()
      return true
    }
    this.#show({ mode: modeOf(before), beforeRun: silent })
    try {
      const reload = await this.#apply(before)
      if (!reload) return false
      await this.#takeOver(script, reload)
      if (!silent) showSuccess(i18n.t(reload.wasRestart ? 'workflow.restartReady' : 'workflow.reloadReady'))
      return true
    } finally {
      this.#show(null)
      host._renderWithScroll(true)
    }
  }

  #show(progress: ReloadInProgress | null): void {
    this.inProgress = progress
    this.#host._syncStepState()
  }

  /** Null when it failed, or VTube Studio does not come back. */
  async #apply(statusBefore: ModelConfigReloadStatus): Promise<Reload | null> {
    const { cp } = this.#host
    const result = await cp.applyUnifiedModelConfigReload({
      reloadWait: 4.5,
      rerenderShell: true,
      rerenderActiveTab: false,
      notifyTabs: true,
      reason: 'workflow-one-click-reload',
      statusBefore,
    })
    if (!result.success) {
      if (!result.cancelled) showWarning(reasonOf(result) || i18n.t('workflow.applyConfigFailed'))
      return null
    }
    const before = result.statusBefore ?? statusBefore
    const after = result.statusAfter ?? cp.getModelConfigReloadState()
    const wasRestart = result.applyMode === 'restart'
    if (!result.reloadDone && !result.restartDone) return { before, after, wasNeeded: false, wasRestart }
    if (!(await waitForVtsModelReady(wasRestart ? 60_000 : 20_000))) {
      showWarning(i18n.t(wasRestart ? 'workflow.apiNotReadyAfterRestart' : 'workflow.apiNotReadyAfterReload'))
      return null
    }
    return { before, after: await cp.refreshModelConfigReloadState({ notifyTabs: true }), wasNeeded: true, wasRestart }
  }

  /** The model's keys may have other ids now, and the tabs may offer more. */
  async #takeOver(script: WorkflowScript, reload: Reload): Promise<void> {
    const { cp, catalog } = this.#host
    const { backgrounds } = reload.before.domains
    clearReloadFlags(this.#host, script, step => runsAfter(step, reload))
    await cp.refreshModelContext({
      rerenderShell: true,
      rerenderActiveTab: false,
      notifyTabs: true,
      refreshConfigStatus: false,
      reason: 'workflow-one-click-reload-post',
    })
    await operationsOf(catalog.getTab('postfx'))._coPanel?.refresh()
    if (backgrounds.needsReload || domainsOf(script.steps).backgrounds) {
      await operationsOf(catalog.getTab('backgrounds'))._fetchBackgrounds?.({ force: true, silent: true })
    }
  }
}

function tellOfFailure(error: unknown): false {
  console.error('[Workflow] model config reload failed:', error)
  showWarning(`${i18n.t('workflow.applyConfigFailed')}: ${errorText(error)}`)
  return false
}

function modeOf({ summary, applyMode }: ModelConfigReloadStatus): ReloadInProgress['mode'] {
  return [summary.applyMode, applyMode].find(mode => mode !== 'none') === 'restart' ? 'restart' : 'reload'
}
