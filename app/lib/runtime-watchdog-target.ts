import type { AnyAnswer } from '../../shared/results.ts'

/** Decides for which runtime a watchdog may start, by the order of actions and stops. */

export interface RuntimeIdentity {
  readonly vtsRoot: string
  readonly globalEdition: boolean
  readonly mountLetter: string
  /** Key that is the same for all spellings of the runtime's folder. */
  readonly identityKey: string
}

/** The runtime that an action uses, as it was when the action arrived. */
export interface ActionContext extends RuntimeIdentity {
  readonly stopGeneration: number
  readonly seq: number
}

export interface StopContext extends RuntimeIdentity {
  readonly stopGeneration: number
}

export interface RuntimeHistory {
  /** Number of stops begun. Actions from before the last one are ignored. */
  readonly stopGeneration: number
  readonly stopsInFlight: number
  readonly lastSeq: number
  /** The latest action since the last stop began. */
  readonly latest: ActionContext | null
}

export const NO_RUNTIME_YET: RuntimeHistory = { stopGeneration: 0, stopsInFlight: 0, lastSeq: 0, latest: null }

export function afterAction(
  history: RuntimeHistory,
  identity: RuntimeIdentity,
): RuntimeHistory & { readonly latest: ActionContext } {
  const seq = history.lastSeq + 1
  return { ...history, lastSeq: seq, latest: { ...identity, stopGeneration: history.stopGeneration, seq } }
}

export function afterStopBegan(history: RuntimeHistory): RuntimeHistory {
  const { stopGeneration, stopsInFlight } = history
  return { ...history, stopGeneration: stopGeneration + 1, stopsInFlight: stopsInFlight + 1, latest: null }
}

export function afterStopEnded(history: RuntimeHistory): RuntimeHistory {
  return { ...history, stopsInFlight: Math.max(0, history.stopsInFlight - 1) }
}

/**
 * Returns the action whose runtime may get a watchdog, or null. An older action for the same runtime is replaced by the
 * latest one, so that it still leads to a watchdog. An action for another runtime is ignored.
 */
export function targetOf(history: RuntimeHistory, context: ActionContext): ActionContext | null {
  const { latest, stopsInFlight } = history
  return stopsInFlight === 0 && latest && isSameRuntime(latest, context) ? latest : null
}

/** True when both actions use the same runtime, and no stop began between them. */
export function isSameRuntime(one: ActionContext, other: ActionContext): boolean {
  return one.identityKey === other.identityKey && one.stopGeneration === other.stopGeneration
}

/**
 * Returns the runtime that needs its watchdog back after a failed stop: that of a newer action, or else the stopped
 * one. Null when a newer stop handles it.
 */
export function targetAfterFailedStop(history: RuntimeHistory, stop: StopContext): RuntimeIdentity | null {
  const isNewest = history.stopsInFlight === 0 && history.stopGeneration === stop.stopGeneration
  return isNewest ? (history.latest ?? stop) : null
}

/**
 * Returns why no watchdog may start, or null when this launcher's runtime is active. Linked model folders are no proof,
 * since another installation may have created them.
 */
export function refusalReasonOf(answer: AnyAnswer) {
  if (!answer.success) return 'runtime_status_unavailable'
  const { active, owned_vfs_process, slow_runtime_present } = answer
  const isOurs = active === true && (owned_vfs_process === true || slow_runtime_present === true)
  return isOurs ? null : 'no_launcher_runtime_side_effect'
}

export function isVtsRunning(answer: AnyAnswer): boolean {
  return answer.success && answer.vts_running === true
}
