import { type AnyAnswer, errorText, failure, type Result } from '../../shared/results.ts'
import { switches } from './backend-process.ts'
import { type BackendArguments, callPython, spawnPythonDetached } from './python-bridge.ts'
import {
  type ActionContext,
  afterAction,
  afterStopBegan,
  afterStopEnded,
  isSameRuntime,
  isVtsRunning,
  NO_RUNTIME_YET,
  type RuntimeIdentity,
  refusalReasonOf,
  type StopContext,
  targetAfterFailedStop,
  targetOf,
} from './runtime-watchdog-target.ts'
import { CONFIG, log, normalizeVirtualDrive, state } from './shared.ts'
import { checkVtsRunning, installationKey } from './vts-check.ts'

export type { ActionContext }

export interface WatchdogOutcome {
  readonly started: boolean
  readonly reason:
    | 'watchdog_started_after_success'
    | 'watchdog_ensured'
    | 'watchdog_start_failed'
    | 'launcher_stopping'
    | 'vts_root_missing'
    | 'vts_check_failed'
    | 'vts_not_running'
    | 'runtime_status_failed'
    | 'runtime_status_unavailable'
    | 'no_launcher_runtime_side_effect'
  readonly pid?: number
  readonly reused?: boolean
}

interface ActionOptions {
  /** Asks after a successful action whether a runtime is active. By default, the watchdog starts without asking. */
  readonly probeRuntimeOnSuccess?: boolean
}

interface PendingCheck {
  target: ActionContext
  outcome: Promise<WatchdogOutcome>
}

const firstRetryMs = 1000

/**
 * Starts the watchdog, a separate process that guards the encrypted runtime after the launcher has closed. A late
 * answer must never lead to a watchdog for the wrong runtime: one with another folder, edition or drive letter, or one
 * that was stopped meanwhile.
 */
class RuntimeWatchdog {
  #history = NO_RUNTIME_YET
  #runningActions = 0
  /** Asks whether VTube Studio runs, before the watchdog starts. */
  #pendingCheck: PendingCheck | null = null
  #retryDelayMs = firstRetryMs
  #retryTimer: NodeJS.Timeout | undefined
  /** Changes with each start of a watchdog and each successful stop. */
  #launchSeq = 0
  /** Forgotten after 2.5 s. */
  #lastStarted: { readonly pid: number | undefined; readonly identityKey: string } | null = null

  /**
   * Runs an action that can start a runtime, then starts the watchdog if the runtime needs one, even if the action
   * fails.
   */
  async withRuntimeWatchdog<Answer extends Result>(
    vtsRoot: string | null,
    globalEdition: boolean,
    options: ActionOptions,
    run: (context: ActionContext) => Promise<Answer>,
  ): Promise<Answer> {
    const actionContext = this.captureRuntimeWatchdogAction(vtsRoot, globalEdition)
    this.#runningActions += 1
    const follow = (result: Result) =>
      this.ensureRuntimeWatchdogAfterRuntimeAction(result, vtsRoot, globalEdition, { ...options, actionContext })
    try {
      const result = await run(actionContext)
      await follow(result)
      return result
    } catch (error) {
      await follow({ ...failure(error), code: 'BACKEND_CALL_FAILED' })
      throw error
    } finally {
      this.#runningActions -= 1
    }
  }

  /**
   * Returns what `look` finds out about the runtime, or `otherwise` when an action that can start a runtime ran
   * meanwhile.
   */
  async unlessRuntimeStarts<Finding>(look: () => Promise<Finding>, otherwise: Finding): Promise<Finding> {
    if (this.#runningActions > 0) return otherwise
    const lastAction = this.#history.lastSeq
    const finding = await look()
    return this.#history.lastSeq === lastAction ? finding : otherwise
  }

  /** Records the runtime that an action uses. Call this when the action arrives, before it waits for anything. */
  captureRuntimeWatchdogAction(
    vtsRoot: string | null | undefined,
    globalEdition: boolean,
    letter?: string,
  ): ActionContext {
    const changed = afterAction(this.#history, identityOf(vtsRoot, globalEdition, letter))
    this.#history = changed
    return changed.latest
  }

  /** Starts the watchdog after an action if the runtime needs one. Never throws: the outcome has a reason instead. */
  async ensureRuntimeWatchdogAfterRuntimeAction(
    result: Result,
    vtsRoot: string | null | undefined,
    globalEdition: boolean,
    options: ActionOptions & { readonly actionContext?: ActionContext } = {},
  ): Promise<WatchdogOutcome> {
    const given = options.actionContext ?? this.captureRuntimeWatchdogAction(vtsRoot, globalEdition)
    const context = this.#validTarget(given)
    if (!context) return notStarted('launcher_stopping')
    this.#retryDelayMs = firstRetryMs
    // A failed action may have mounted the drive before it failed
    if (!result.success || options.probeRuntimeOnSuccess) return this.#ensureForActiveRuntime(context)
    return started(this.#startWatchdog(context), 'watchdog_started_after_success')
  }

  /**
   * Records that a stop begins. Earlier actions are ignored from now on, and no watchdog starts until the stop has
   * ended.
   */
  beginRuntimeStopAction(vtsRoot: string | null | undefined, globalEdition: boolean): StopContext {
    this.#history = afterStopBegan(this.#history)
    return { ...identityOf(vtsRoot, globalEdition), stopGeneration: this.#history.stopGeneration }
  }

  finishRuntimeStopAction(result: Result): void {
    if (result.success) {
      this.#launchSeq += 1
      this.#lastStarted = null
      state.runtimeWatchdogStarted = false
    }
    this.#history = afterStopEnded(this.#history)
  }

  /** Starts the watchdog again after a failed stop, if the runtime is still active. */
  async recoverRuntimeWatchdogAfterFailedStop(result: Result, stop: StopContext): Promise<void> {
    if (result.success || isQuittingOrUpdating()) return
    const target = targetAfterFailedStop(this.#history, stop)
    if (!target) return
    const { vtsRoot, globalEdition, mountLetter } = target
    const actionContext = this.#history.latest ?? this.captureRuntimeWatchdogAction(vtsRoot, globalEdition, mountLetter)
    await this.ensureRuntimeWatchdogAfterRuntimeAction(result, vtsRoot, globalEdition, { actionContext })
  }

  #validTarget(context: ActionContext): ActionContext | null {
    return isQuittingOrUpdating() ? null : targetOf(this.#history, context)
  }

  /**
   * Repeats a check that got no answer. A busy computer may answer later, and until the watchdog runs, quitting the
   * launcher stops the runtime and takes the avatar away. No watchdog starts without an answer: if VTube Studio is
   * closed, the watchdog would remove a runtime that the user has just prepared.
   */
  #retryLater(context: ActionContext): void {
    if (!this.#validTarget(context)) return
    clearTimeout(this.#retryTimer)
    this.#retryTimer = setTimeout(() => void this.#ensureForActiveRuntime(context), this.#retryDelayMs).unref()
    this.#retryDelayMs = Math.min(this.#retryDelayMs * 2, 60_000)
  }

  async #ensureForActiveRuntime(context: ActionContext): Promise<WatchdogOutcome> {
    if (!this.#validTarget(context)) return notStarted('launcher_stopping')
    let answer: AnyAnswer
    try {
      answer = await statusOf(context)
    } catch (error) {
      log().warn('[runtime-watchdog] runtime side-effect check failed; watchdog was not started:', errorText(error))
      this.#retryLater(context)
      return notStarted('runtime_status_failed')
    }
    if (!this.#validTarget(context)) return notStarted('launcher_stopping')
    if (!answer.success) this.#retryLater(context)
    const refusalReason = refusalReasonOf(answer)
    if (refusalReason) return notStarted(refusalReason)
    // A second watchdog would end at once, and starting it takes longer than the rest of a click on a model
    const isGuarded = CONFIG.isOwnBackend && answer.watchdog_active === true
    if (isGuarded) return { started: true, reason: 'watchdog_ensured', reused: true }
    log().info('[runtime-watchdog] launcher runtime is active; ensuring watchdog ownership')
    return this.#ensureForRunningVts(context)
  }

  /**
   * Starts the watchdog if VTube Studio runs. Only one check runs at a time: a newer action replaces its target, and all
   * callers get the same outcome.
   */
  #ensureForRunningVts(context: ActionContext): Promise<WatchdogOutcome> | WatchdogOutcome {
    if (!installationKey(folderOf(context))) return notStarted('vts_root_missing')
    const target = this.#validTarget(context)
    if (!target) return notStarted('launcher_stopping')
    if (this.#pendingCheck) {
      if (target.seq > this.#pendingCheck.target.seq) {
        if (!isSameRuntime(target, this.#pendingCheck.target)) {
          log().info('[runtime-watchdog] ensure target changed while VTS check was pending; using latest target')
        }
        this.#pendingCheck.target = target
      }
      return this.#pendingCheck.outcome
    }
    const current = { target, outcome: Promise.resolve(notStarted('launcher_stopping')) }
    this.#pendingCheck = current
    current.outcome = this.#checkAndStart(current).finally(() => {
      if (this.#pendingCheck === current) this.#pendingCheck = null
    })
    return current.outcome
  }

  async #checkAndStart(pending: { target: ActionContext }): Promise<WatchdogOutcome> {
    for (;;) {
      const target = this.#validTarget(pending.target)
      if (!target) return notStarted('launcher_stopping')
      const answer = await checkVtsRunning(folderOf(target) ?? '').catch((error: unknown) => {
        log().warn('[runtime-watchdog] VTS running-state check failed; watchdog was not started:', errorText(error))
        return null
      })
      const current = this.#validTarget(pending.target)
      if (!current) return notStarted('launcher_stopping')
      // The answer is about another runtime, or from before a stop: check again
      if (!isSameRuntime(current, target)) continue
      if (!answer?.success) this.#retryLater(current)
      if (answer === null) return notStarted('vts_check_failed')
      if (!isVtsRunning(answer)) return notStarted('vts_not_running')
      return started(this.#startWatchdog(current), 'watchdog_ensured')
    }
  }

  #startWatchdog(target: ActionContext): { pid?: number; reused?: boolean } | null {
    if (this.#lastStarted?.identityKey === target.identityKey && isProcessAlive(this.#lastStarted.pid)) {
      log().info('[runtime-watchdog] reusing the watchdog that has just been started', this.#lastStarted.pid)
      return { pid: this.#lastStarted.pid, reused: true }
    }
    this.#launchSeq += 1
    state.runtimeWatchdogStarted = false
    try {
      const { pid } = spawnPythonDetached('runtime-watchdog', {
        ...locationOf(target),
        watchdog_interval: 60,
        watchdog_settle_seconds: 1.5,
        watchdog_poll_seconds: 2,
        ...switches({ global_edition: target.globalEdition }),
        update_edition: editionWord(target.globalEdition),
      })
      this.#lastStarted = { pid, identityKey: target.identityKey }
      this.#checkAfterStart(target, pid, this.#launchSeq)
      return { pid }
    } catch (error) {
      log().warn('[runtime-watchdog] 拉起失败:', errorText(error))
      return null
    }
  }

  /** Checks after 2.5 s whether the watchdog still runs. Later its process id may belong to another program. */
  #checkAfterStart(target: ActionContext, pid: number | undefined, launch: number): void {
    setTimeout(async () => {
      if (launch !== this.#launchSeq || isQuittingOrUpdating()) return
      if (this.#lastStarted?.pid === pid) this.#lastStarted = null
      state.runtimeWatchdogStarted = isProcessAlive(pid)
      if (state.runtimeWatchdogStarted) return
      // A watchdog ends at once when an earlier one guards the runtime, or when there is no runtime
      const status: AnyAnswer = await statusOf(target).catch(failure)
      if (launch !== this.#launchSeq) return
      state.runtimeWatchdogStarted = status.success && status.watchdog_active === true
      if (state.runtimeWatchdogStarted || refusalReasonOf(status) === 'no_launcher_runtime_side_effect') return
      log().warn('[runtime-watchdog] 守护进程未保持运行，将在退出启动器时回退到旧停止流程')
    }, 2500).unref()
  }
}

function statusOf(runtime: RuntimeIdentity): Promise<AnyAnswer> {
  return callPython('runtime-mount-status', locationOf(runtime), { timeoutMs: 8000 })
}

export const runtimeWatchdog = new RuntimeWatchdog()

/**
 * Returns the backend arguments of a stop. Call this before the stop waits for anything, so that a change of settings
 * can't redirect it.
 */
export function runtimeStopBackendArgs(stop: StopContext, extra: BackendArguments = {}): BackendArguments {
  return { ...locationOf(stop), ...extra, ...switches({ global_edition: stop.globalEdition }) }
}

/** Returns the folder and drive letter of a runtime as backend arguments. */
export function locationOf(runtime: RuntimeIdentity) {
  return { vts: folderOf(runtime), mount: runtime.mountLetter }
}

/** Returns the current folder if none was known when the action arrived. */
function folderOf({ vtsRoot }: RuntimeIdentity): string | null {
  return vtsRoot || state.currentVtsRoot
}

function isQuittingOrUpdating(): boolean {
  return state.isQuitting || state.isUpdating
}

function isProcessAlive(pid: number | undefined): boolean {
  if (!pid || pid === process.pid) return false
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

function identityOf(vtsRoot: string | null | undefined, globalEdition: boolean, letter?: string): RuntimeIdentity {
  const folder = vtsRoot || state.currentVtsRoot || ''
  const mountLetter = normalizeVirtualDrive(letter || state.launcherSettings.virtualDrive)
  const identityKey = [installationKey(folder), editionWord(globalEdition), mountLetter].join('|')
  return { vtsRoot: folder, globalEdition, mountLetter, identityKey }
}

function editionWord(globalEdition: boolean): string {
  return globalEdition ? 'global' : 'cn'
}

function started(
  start: { pid?: number; reused?: boolean } | null,
  reason: 'watchdog_started_after_success' | 'watchdog_ensured',
): WatchdogOutcome {
  return start ? { started: true, reason, ...start } : notStarted('watchdog_start_failed')
}

function notStarted(reason: WatchdogOutcome['reason']): WatchdogOutcome {
  return { started: false, reason }
}
