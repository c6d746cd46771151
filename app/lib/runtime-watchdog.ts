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

/**
 * Starts the watchdog, a separate process that guards the encrypted runtime after the launcher has closed. A late
 * answer must never lead to a watchdog for the wrong runtime: one with another folder, edition or drive letter, or one
 * that was stopped meanwhile.
 */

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

interface StartedWatchdog {
  readonly pid: number | undefined
  readonly identityKey: string
}

let history = NO_RUNTIME_YET
let launchSeq = 0
let lastStarted: StartedWatchdog | null = null
let ensuring: { target: ActionContext; outcome: Promise<WatchdogOutcome> } | null = null

/**
 * Runs an action that can start a runtime, then starts the watchdog if the runtime needs one, even if the action fails.
 */
export async function withRuntimeWatchdog<Answer extends Result>(
  vtsRoot: string | null,
  globalEdition: boolean,
  options: { readonly probeRuntimeOnSuccess?: boolean },
  run: (context: ActionContext) => Promise<Answer>,
): Promise<Answer> {
  const actionContext = captureRuntimeWatchdogAction(vtsRoot, globalEdition)
  runningActions += 1
  const follow = (result: Result) =>
    ensureRuntimeWatchdogAfterRuntimeAction(result, vtsRoot, globalEdition, { ...options, actionContext })
  try {
    const result = await run(actionContext)
    await follow(result)
    return result
  } catch (error) {
    await follow({ ...failure(error), code: 'BACKEND_CALL_FAILED' })
    throw error
  } finally {
    runningActions -= 1
    finishedActions += 1
  }
}
let runningActions = 0
let finishedActions = 0

/**
 * Returns what `look` finds out about the runtime, or `otherwise` when an action that can start a runtime ran
 * meanwhile.
 */
export async function unlessRuntimeStarts<Finding>(look: () => Promise<Finding>, otherwise: Finding): Promise<Finding> {
  const endedBefore = finishedActions
  const finding = runningActions === 0 ? await look() : otherwise
  return runningActions === 0 && finishedActions === endedBefore ? finding : otherwise
}

/** Records the runtime that an action uses. Call this when the action arrives, before it waits for anything. */
export function captureRuntimeWatchdogAction(
  vtsRoot: string | null | undefined,
  globalEdition: boolean,
  letter?: string,
): ActionContext {
  const changed = afterAction(history, identityOf(vtsRoot, globalEdition, letter))
  history = changed
  return changed.latest
}

/** Starts the watchdog after an action if the runtime needs one. Never throws: the outcome has a reason instead. */
export async function ensureRuntimeWatchdogAfterRuntimeAction(
  result: Result,
  vtsRoot: string | null | undefined,
  globalEdition: boolean,
  options: { readonly probeRuntimeOnSuccess?: boolean; readonly actionContext?: ActionContext } = {},
): Promise<WatchdogOutcome> {
  const given = options.actionContext ?? captureRuntimeWatchdogAction(vtsRoot, globalEdition)
  const context = validTarget(given)
  if (!context) return notStarted('launcher_stopping')
  retryDelayMs = firstRetryMs
  // A failed action may have mounted the drive before it failed
  if (!result.success || options.probeRuntimeOnSuccess) return ensureForActiveRuntime(context)
  return started(startWatchdog(context), 'watchdog_started_after_success')
}

/**
 * Records that a stop begins. Earlier actions are ignored from now on, and no watchdog starts until the stop has ended.
 */
export function beginRuntimeStopAction(vtsRoot: string | null | undefined, globalEdition: boolean): StopContext {
  history = afterStopBegan(history)
  return { ...identityOf(vtsRoot, globalEdition), stopGeneration: history.stopGeneration }
}

/**
 * Returns the backend arguments of a stop. Call this before the stop waits for anything, so that a change of settings
 * can't redirect it.
 */
export function runtimeStopBackendArgs(stop: StopContext, extra: BackendArguments = {}): BackendArguments {
  return {
    vts: stop.vtsRoot || state.currentVtsRoot,
    mount: stop.mountLetter,
    ...extra,
    ...switches({ global_edition: stop.globalEdition }),
  }
}

export function finishRuntimeStopAction(result: Result): void {
  if (result.success) {
    launchSeq += 1
    lastStarted = null
    state.runtimeWatchdogStarted = false
  }
  history = afterStopEnded(history)
}

/** Starts the watchdog again after a failed stop, if the runtime is still active. */
export async function recoverRuntimeWatchdogAfterFailedStop(result: Result, stop: StopContext): Promise<void> {
  if (result.success || isQuittingOrUpdating()) return
  const target = targetAfterFailedStop(history, stop)
  if (!target) return
  const { vtsRoot, globalEdition, mountLetter } = target
  const actionContext = history.latest ?? captureRuntimeWatchdogAction(vtsRoot, globalEdition, mountLetter)
  await ensureRuntimeWatchdogAfterRuntimeAction(result, vtsRoot, globalEdition, { actionContext })
}

function validTarget(context: ActionContext): ActionContext | null {
  return isQuittingOrUpdating() ? null : targetOf(history, context)
}

function isQuittingOrUpdating(): boolean {
  return state.isQuitting || state.isUpdating
}

/**
 * Repeats a check that got no answer. A busy computer may answer later, and until the watchdog runs, quitting the launcher
 * stops the runtime and takes the avatar away. No watchdog starts without an answer: if VTube Studio is closed, the
 * watchdog would remove a runtime that the user has just prepared.
 */
function retryLater(context: ActionContext): void {
  if (!validTarget(context)) return
  clearTimeout(retryTimer)
  retryTimer = setTimeout(() => void ensureForActiveRuntime(context), retryDelayMs).unref()
  retryDelayMs = Math.min(retryDelayMs * 2, 60_000)
}
const firstRetryMs = 1000
let retryDelayMs = firstRetryMs
let retryTimer: NodeJS.Timeout | undefined

async function ensureForActiveRuntime(context: ActionContext): Promise<WatchdogOutcome> {
  if (!validTarget(context)) return notStarted('launcher_stopping')
  let answer: AnyAnswer
  try {
    const args = { vts: context.vtsRoot || state.currentVtsRoot, mount: context.mountLetter }
    answer = await callPython('runtime-mount-status', args, { timeoutMs: 8000 })
  } catch (error) {
    log().warn('[runtime-watchdog] runtime side-effect check failed; watchdog was not started:', errorText(error))
    retryLater(context)
    return notStarted('runtime_status_failed')
  }
  if (!validTarget(context)) return notStarted('launcher_stopping')
  if (!answer.success) retryLater(context)
  const refusalReason = refusalReasonOf(answer)
  if (refusalReason) return notStarted(refusalReason)
  // A second watchdog would end at once, and starting it takes longer than the rest of a click on a model
  const isGuarded = CONFIG.isOwnBackend && answer.watchdog_active === true
  if (isGuarded) return { started: true, reason: 'watchdog_ensured', reused: true }
  log().info('[runtime-watchdog] launcher runtime is active; ensuring watchdog ownership')
  return ensureForRunningVts(context)
}

/**
 * Starts the watchdog if VTube Studio runs. Only one check runs at a time: a newer action replaces its target, and all
 * callers get the same outcome.
 */
function ensureForRunningVts(context: ActionContext): Promise<WatchdogOutcome> | WatchdogOutcome {
  if (!installationKey(context.vtsRoot || state.currentVtsRoot)) return notStarted('vts_root_missing')
  const target = validTarget(context)
  if (!target) return notStarted('launcher_stopping')
  if (ensuring) {
    if (target.seq > ensuring.target.seq) {
      if (!isSameRuntime(target, ensuring.target)) {
        log().info('[runtime-watchdog] ensure target changed while VTS check was pending; using latest target')
      }
      ensuring.target = target
    }
    return ensuring.outcome
  }
  const current = { target, outcome: Promise.resolve(notStarted('launcher_stopping')) }
  ensuring = current
  current.outcome = checkAndStart(current).finally(() => {
    if (ensuring === current) ensuring = null
  })
  return current.outcome
}

async function checkAndStart(pending: { target: ActionContext }): Promise<WatchdogOutcome> {
  for (;;) {
    const target = validTarget(pending.target)
    if (!target) return notStarted('launcher_stopping')
    const answer = await checkVtsRunning(target.vtsRoot || state.currentVtsRoot || '').catch((error: unknown) => {
      log().warn('[runtime-watchdog] VTS running-state check failed; watchdog was not started:', errorText(error))
      return null
    })
    const current = validTarget(pending.target)
    if (!current) return notStarted('launcher_stopping')
    // The answer is about another runtime, or from before a stop: check again
    if (!isSameRuntime(current, target)) continue
    if (!answer?.success) retryLater(current)
    if (answer === null) return notStarted('vts_check_failed')
    if (!isVtsRunning(answer)) return notStarted('vts_not_running')
    return started(startWatchdog(current), 'watchdog_ensured')
  }
}

function startWatchdog(target: ActionContext): { pid?: number; reused?: boolean } | null {
  if (target.vtsRoot) state.currentVtsRoot = target.vtsRoot
  if (lastStarted?.identityKey === target.identityKey && isProcessAlive(lastStarted.pid)) {
    log().info('[runtime-watchdog] reusing the watchdog that has just been started', lastStarted.pid)
    return { pid: lastStarted.pid, reused: true }
  }
  launchSeq += 1
  state.runtimeWatchdogStarted = false
  try {
    const { pid } = spawnPythonDetached('runtime-watchdog', {
      vts: target.vtsRoot || state.currentVtsRoot,
      mount: target.mountLetter,
      watchdog_interval: 60,
      watchdog_settle_seconds: 1.5,
      watchdog_poll_seconds: 2,
      ...switches({ global_edition: target.globalEdition }),
      update_edition: editionWord(target.globalEdition),
    })
    lastStarted = { pid, identityKey: target.identityKey }
    checkAfterStart(pid, launchSeq)
    return { pid }
  } catch (error) {
    log().warn('[runtime-watchdog] 拉起失败:', errorText(error))
    return null
  }
}

/** Checks after 2.5 s whether the watchdog still runs. Later its process id may belong to another program. */
function checkAfterStart(pid: number | undefined, launch: number): void {
  setTimeout(() => {
    if (launch !== launchSeq) return
    if (lastStarted?.pid === pid) lastStarted = null
    state.runtimeWatchdogStarted = isProcessAlive(pid)
    if (!state.runtimeWatchdogStarted) {
      log().warn('[runtime-watchdog] 守护进程未保持运行，将在退出启动器时回退到旧停止流程')
    }
  }, 2500).unref()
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
