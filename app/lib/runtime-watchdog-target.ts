import type { AnyAnswer } from '../../shared/results.ts'

/** Decides for which runtime a watchdog may start, out of the order in which actions and stops have arrived. */

export interface RuntimeIdentity {
  readonly vtsRoot: string
  readonly globalEdition: boolean
  readonly mountLetter: string
  /** Equal for one runtime, however its folder is written. */
  readonly identityKey: string
}

/** The runtime that an action works on, fixed when the action arrives. */
export interface ActionContext extends RuntimeIdentity {
  readonly stopGeneration: number
  readonly seq: number
}

export interface StopContext extends RuntimeIdentity {
  readonly stopGeneration: number
}

export interface RuntimeHistory {
  /** Stops begun so far; an action from before the last one is void. */
  readonly stopGeneration: number
  readonly stopsInFlight: number
  readonly lastSeq: number
  /** The newest action since the last stop began. */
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
 * The context to act on, or null when it is void. An older action for the same runtime moves on to the newest one, so
 * the action that ends last still gets its watchdog; one for another runtime never replaces a newer target.
 */
export function targetOf(history: RuntimeHistory, context: ActionContext): ActionContext | null {
  const { latest, stopsInFlight } = history
  return stopsInFlight === 0 && latest && isSameRuntime(latest, context) ? latest : null
}

/** Through a stop a runtime becomes another one: what was found out before is no longer true. */
export function isSameRuntime(one: ActionContext, other: ActionContext): boolean {
  return one.identityKey === other.identityKey && one.stopGeneration === other.stopGeneration
}

/** Whose watchdog a failed stop brings back: that of a newer action, else its own. Null when a newer stop sees to it. */
export function targetAfterFailedStop(history: RuntimeHistory, stop: StopContext): RuntimeIdentity | null {
  const isNewest = history.stopsInFlight === 0 && history.stopGeneration === stop.stopGeneration
  return isNewest ? (history.latest ?? stop) : null
}

/** Only a runtime of this launcher counts. Projected folders alone prove nothing: another installation has such too. */
export function faultInStatus(answer: AnyAnswer) {
  if (!answer.success) return 'runtime_status_unavailable'
  const { active, owned_vfs_process, slow_runtime_present } = answer
  const isOurs = active === true && (owned_vfs_process === true || slow_runtime_present === true)
  return isOurs ? null : 'no_launcher_runtime_side_effect'
}

export function isVtsRunning(answer: AnyAnswer): boolean {
  return answer.success && answer.vts_running === true
}
