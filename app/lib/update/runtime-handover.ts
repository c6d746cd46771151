import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import { type AnyAnswer, errorText } from '../../../shared/results.ts'
import { switches } from '../backend-process.ts'
import { invokePythonSafe } from '../python-bridge.ts'
import { Registry } from '../registry.ts'
import { fallbackCacheState, waitForRuntimeStop } from '../runtime-stop-coordinator.ts'
import { log, state } from '../shared.ts'
import { createRuntimeRecoveryBackup, modelCacheFolder } from './recovery-backups.ts'

/** What the user is told before the update goes on with the model settings of an earlier save. */
export interface RecoveryDecision {
  readonly fallbackCache: UnknownRecord
  readonly cachePath: string
  /** Empty when nothing was there to copy, or when copying failed. */
  readonly backupPath: string
  readonly backupError: string
}

/** The runtime is not known to be down with everything saved, so no installer may start. */
export class RuntimeNotReleased extends Error {
  /** Set when only the user can say whether to go on. */
  readonly decision: RecoveryDecision | undefined
  readonly translations: Translations

  constructor(reason: string, translations: Translations = {}, decision?: RecoveryDecision) {
    super(reason || 'Runtime cache could not be verified')
    this.translations = translations
    this.decision = decision
  }
}

/** The reason in other languages, as far as the backend gave it. */
interface Translations {
  readonly error_en?: unknown
  readonly error_ja?: unknown
}

export type StopVerdict =
  | { readonly kind: 'released' }
  | { readonly kind: 'blocked'; readonly reason: string }
  | { readonly kind: 'recovered'; readonly reason: string }

/** Judges the backend's answer to a stop. Only what it says outright counts. */
export function judgeStop(stop: AnyAnswer): StopVerdict {
  const hasStopped = stop.success
  const reason = textOf(stop.error) || textOf(stop.message)
  if (hasStopped && stop.runtimeRecovered === true) {
    if (stop.vfsUnmounted !== true) {
      return { kind: 'blocked', reason: reason || 'Runtime could not be safely unmounted' }
    }
    // Nothing was saved before, so nothing older can come back.
    if (fallbackCacheState(stop) === 'absent') return { kind: 'released' }
    return { kind: 'recovered', reason: reason || 'Recent model changes may not have been saved' }
  }
  const wasIdle = stop.runtimeWasActive === false
  const isSaved = stop.runtimeWasActive === true && stop.cacheCommitted === true && stop.vfsUnmounted === true
  if (hasStopped && (wasIdle || isSaved)) return { kind: 'released' }
  return { kind: 'blocked', reason }
}

/** Ends the encrypted runtime before its programs are replaced. Throws `RuntimeNotReleased` when that is not certain. */
export async function prepareRuntimeForUpdateVerified(): Promise<void> {
  state.isUpdating = true
  const place = runtimePlace()
  if (!place) return
  const answer = await stopRuntime(place)
  const verdict = judgeStop(answer)
  if (verdict.kind === 'released') {
    log().info('[Update] Runtime cache commit verified', answer.cacheCommit ?? {})
    return
  }
  const { error_en, error_ja } = answer
  const decision = verdict.kind === 'recovered' ? await decisionOn(answer, verdict.reason) : undefined
  throw new RuntimeNotReleased(verdict.reason, { error_en, error_ja }, decision)
}

/** Where there surely is no runtime, nothing needs to be saved, and a show with other models goes on. */
export async function mayHoldChanges(place = runtimePlace()): Promise<boolean> {
  if (!place) return false
  const status = await invokePythonSafe('runtime-mount-status', place, { timeoutMs: 8000 })
  return status.launcher_runtime_evidence !== false
}

type RuntimePlace = Readonly<Record<'vts' | 'mount', string>>

function runtimePlace(): RuntimePlace | null {
  const vts = state.currentVtsRoot || Registry.getVtsPath()
  return vts ? { vts, mount: state.launcherSettings.virtualDrive || 'O' } : null
}

async function stopRuntime(place: RuntimePlace): Promise<AnyAnswer> {
  const skip_vts = !(await mayHoldChanges(place))
  try {
    return await waitForRuntimeStop(
      { ...place, ...switches({ skip_vts, global_edition: true }) },
      { timeoutMs: 180_000, timeoutMessage: 'Runtime cache verification timed out' },
    )
  } catch (error) {
    throw new RuntimeNotReleased(errorText(error))
  }
}

async function decisionOn(stop: UnknownRecord, reason: string): Promise<RecoveryDecision> {
  const recovery = isRecord(stop.recoveryResult) ? stop.recoveryResult : {}
  const told = [stop.fallbackCache, recovery.fallbackCache].find(isRecord)
  const decision = {
    fallbackCache: { ...told, state: fallbackCacheState(stop) },
    cachePath: modelCacheFolder(),
    backupPath: '',
    backupError: '',
  }
  try {
    return { ...decision, backupPath: await createRuntimeRecoveryBackup(reason) }
  } catch (error) {
    return { ...decision, backupError: errorText(error) }
  }
}
