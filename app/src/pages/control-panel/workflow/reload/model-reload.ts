import { SingleFlight } from '../../../../../../shared/async/single-flight.ts'
import { errorText } from '../../../../../../shared/results.ts'
import { i18n } from '../../../../services/i18n.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { domainOf, domainsOf, pendingDomains } from '../../../../stage/reload-need.ts'
import { warnOfVts } from '../../../../stage/vts-warning.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import { mayApply } from '../../live/ask-before-restart.ts'
import { cleanStatus, isPending } from '../../live/reload-status-rules.ts'
import { waitForVtsModelReady } from '../../live/vts-ready.ts'
import type { Panel } from '../../panel.ts'
import type { ModelConfigReloadStatus } from '../../reload-status.ts'
import type { PlaybackHost } from '../host.ts'
import type { WorkflowScript, WorkflowStep } from '../workflow-records.ts'
import { type Reload, runsAfter, withoutReloadFlags } from './reload-flags.ts'

/**
 * The reload in progress, for the texts of the buttons. `beforeRun`: a run waits for it, so the Run button shows it
 * too.
 */
export interface ReloadInProgress {
  readonly mode: 'reload' | 'restart'
  readonly beforeRun: boolean
}

/**
 * Reloads the model, or restarts VTube Studio, so that changed settings take effect and every step of a workflow can
 * run.
 */
export class WorkflowModelReload {
  readonly #panel: Panel
  readonly #tab: Pick<PlaybackHost, 'store' | '_renderWithScroll'> | undefined
  readonly #flight = new SingleFlight<boolean>()
  inProgress: ReloadInProgress | null = null

  /** `tab`: the workflow tab, whose steps no longer ask for a reload once the model has been reloaded. */
  constructor(panel: Panel, tab?: Pick<PlaybackHost, 'store' | '_renderWithScroll'>) {
    this.#panel = panel
    this.#tab = tab
  }

  /**
   * Reloads the model if necessary. False when that failed, after the user has been told. Calls during a reload get its
   * result.
   */
  run(script: WorkflowScript, { silent = false }: { readonly silent?: boolean } = {}): Promise<boolean> {
    return this.#flight.run(() => this.#reload(script, silent).catch(showFailure))
  }

  /** Clears the reload marks of steps whose settings the model has loaded since they were added. */
  clearOutdatedReloadFlags(script: WorkflowScript): void {
    const status = this.#panel.getModelConfigReloadState()
    // The status has not been read, or could not be read
    if (!status.success || !status.modelID) return
    const waiting = pendingDomains(status)
    this.#clearReloadFlags(script, step => {
      const domain = domainOf(step)
      return domain !== null && !waiting[domain]
    })
  }

  async #reload(script: WorkflowScript, silent: boolean): Promise<boolean> {
    // Run and keyboard shortcuts don't say that VTube Studio will restart. The button of the reload does
    const told = silent ? cleanStatus : this.#panel.getModelConfigReloadState()
    const before = await this.#panel.refreshModelConfigReloadState({ notifyTabs: true })
    if (!before.success && !isPending(before)) {
      // Nobody knows whether a reload is needed. The steps keep their marks, and a run can begin without it
      if (!silent) showWarning(reasonOf(before) || i18n.t('workflow.applyConfigFailed'))
      return silent
    }
    if (!isPending(before)) {
      this.#clearReloadFlags(script, step => domainOf(step) !== null)
      this.#show(null)
      return true
    }
    if (!(await mayApply(told, before))) return false
    this.#show({ mode: modeOf(before), beforeRun: silent })
    try {
      const reload = await this.#apply(before)
      if (!reload) return false
      await this.#updateAfterReload(script, reload)
      if (!silent) showSuccess(i18n.t(reload.wasRestart ? 'workflow.restartReady' : 'workflow.reloadReady'))
      return true
    } finally {
      this.#show(null)
    }
  }

  #show(progress: ReloadInProgress | null): void {
    this.inProgress = progress
    this.#tab?._renderWithScroll(true)
  }

  #clearReloadFlags(script: WorkflowScript, isReady: (step: WorkflowStep) => boolean): void {
    const steps = withoutReloadFlags(script.steps, isReady)
    if (steps) this.#tab?.store.updateScript(script.id, { steps })
  }

  /** Null when the reload failed, or when VTube Studio doesn't answer after it. */
  async #apply(statusBefore: ModelConfigReloadStatus): Promise<Reload | null> {
    const panel = this.#panel
    const result = await panel.applyUnifiedModelConfigReload({ reason: 'workflow-one-click-reload', statusBefore })
    if (!result.success) {
      if (!result.cancelled) showWarning(reasonOf(result) || i18n.t('workflow.applyConfigFailed'))
      return null
    }
    const before = result.statusBefore ?? statusBefore
    const after = result.statusAfter ?? panel.getModelConfigReloadState()
    const wasRestart = result.applyMode === 'restart'
    if (!result.reloadDone && !result.restartDone) return { before, after, wasNeeded: false, wasRestart }
    if (!(await waitForVtsModelReady(wasRestart ? 60_000 : 20_000))) {
      warnOfVts(i18n.t(wasRestart ? 'workflow.apiNotReadyAfterRestart' : 'workflow.apiNotReadyAfterReload'))
      return null
    }
    return {
      before,
      after: await panel.refreshModelConfigReloadState({ notifyTabs: true }),
      wasNeeded: true,
      wasRestart,
    }
  }

  /**
   * Updates the steps and tabs after a reload: the model's hotkeys may have new ids, and there may be new backgrounds.
   */
  async #updateAfterReload(script: WorkflowScript, reload: Reload): Promise<void> {
    const panel = this.#panel
    this.#clearReloadFlags(script, step => runsAfter(step, reload))
    await panel.refreshModelContext({ rerenderShell: true, reason: 'workflow-one-click-reload-post' })
    await panel.getTab('postfx')?._coPanel.refresh()
    if (reload.before.domains.backgrounds.needsReload || domainsOf(script.steps).backgrounds) {
      await panel.getTab('backgrounds')?._fetchBackgrounds({ force: true, silent: true })
    }
  }
}

function showFailure(error: unknown): false {
  console.error('[Workflow] model config reload failed:', error)
  showWarning(i18n.t('workflow.applyConfigError', { reason: errorText(error) }))
  return false
}

function modeOf({ summary, applyMode }: ModelConfigReloadStatus): ReloadInProgress['mode'] {
  return [summary.applyMode, applyMode].find(mode => mode !== 'none') === 'restart' ? 'restart' : 'reload'
}
