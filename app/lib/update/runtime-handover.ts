import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import { type AnyAnswer, errorText } from '../../../shared/results.ts'
import { switches } from '../backend-process.ts'
import { invokePythonSafe } from '../python-bridge.ts'
import { fallbackCacheState, waitForRuntimeStop } from '../runtime-stop-coordinator.ts'
import { log, state } from '../shared.ts'
import { lastVtsFolder } from '../vts-folder.ts'
import { createRuntimeRecoveryBackup, modelCacheFolder } from './recovery-backups.ts'

/** What the user is told before the update continues with an older save of the model settings. */
export interface RecoveryDecision {
  readonly fallbackCache: UnknownRecord
  readonly cachePath: string
  /** Folder of the backup. Empty when there was nothing to copy, or when copying failed. */
  readonly backupPath: string
  readonly backupError: string
}

/** Thrown when the runtime may still be running or hold unsaved changes, so that no installer may start. */
export class RuntimeNotReleased extends Error {
  /** Set when the user may decide to update anyway. */
  readonly decision: RecoveryDecision | undefined
  readonly translations: Translations

  constructor(reason: string, translations: Translations = {}, decision?: RecoveryDecision) {
    super(reason || 'Runtime cache could not be verified')
    this.translations = translations
    this.decision = decision
  }
}

/** Translations of the reason why the runtime could not be released, if the backend sent them. */
interface Translations {
  readonly error_en?: unknown
  readonly error_ja?: unknown
}

export type StopVerdict =
  | { readonly kind: 'released' }
  | { readonly kind: 'blocked'; readonly reason: string }
  | { readonly kind: 'recovered'; readonly reason: string }

/** Judges the backend's answer to a stop. Missing members never count as a success. */
export function judgeStop(stop: AnyAnswer): StopVerdict {
  const hasStopped = stop.success
  const reason = textOf(stop.error) || textOf(stop.message)
  if (hasStopped && stop.runtimeRecovered === true) {
    if (stop.vfsUnmounted !== true) {
      return { kind: 'blocked', reason: reason || 'Runtime could not be safely unmounted' }
    }
    // There is no earlier save, so no older model settings can come back.
    if (fallbackCacheState(stop) === 'absent') return { kind: 'released' }
    return { kind: 'recovered', reason: reason || 'Recent model changes may not have been saved' }
  }
  const wasIdle = stop.runtimeWasActive === false
  const isSaved = stop.runtimeWasActive === true && stop.cacheCommitted === true && stop.vfsUnmounted === true
  if (hasStopped && (wasIdle || isSaved)) return { kind: 'released' }
  return { kind: 'blocked', reason }
}

/**
 * Stops the model runtime before its programs are replaced. Throws `RuntimeNotReleased` when that can't be verified.
 */
export async function prepareRuntimeForUpdateVerified(): Promise<void> {
  state.isUpdating = true
  const runtime = runtimeArguments()
  if (!runtime) return
  const answer = await stopRuntime(runtime)
  const verdict = judgeStop(answer)
  if (verdict.kind === 'released') {
    log().info('[Update] Runtime cache commit verified', answer.cacheCommit ?? {})
    return
  }
  const { error_en, error_ja } = answer
  const decision = verdict.kind === 'recovered' ? await decisionOn(answer, verdict.reason) : undefined
  throw new RuntimeNotReleased(verdict.reason, { error_en, error_ja }, decision)
}

/** False when there is certainly no runtime: then nothing needs saving, and VTube Studio can keep running. */
export async function mayHaveUnsavedChanges(runtime = runtimeArguments()): Promise<boolean> {
  if (!runtime) return false
  const status = await invokePythonSafe('runtime-mount-status', runtime, { timeoutMs: 8000 })
  return status.launcher_runtime_evidence !== false
}

type RuntimeArguments = Readonly<Record<'vts' | 'mount', string>>

function runtimeArguments(): RuntimeArguments | null {
  const vts = lastVtsFolder()
  return vts ? { vts, mount: state.launcherSettings.virtualDrive || 'O' } : null
}

async function stopRuntime(runtime: RuntimeArguments): Promise<AnyAnswer> {
  const skip_vts = !(await mayHaveUnsavedChanges(runtime))
  try {
    return await waitForRuntimeStop(
      { ...runtime, ...switches({ skip_vts, global_edition: true }) },
      { timeoutMs: 180_000, timeoutMessage: 'Runtime cache verification timed out' },
    )
  } catch (error) {
    throw new RuntimeNotReleased(errorText(error))
  }
}

async function decisionOn(stop: UnknownRecord, reason: string): Promise<RecoveryDecision> {
  const recovery = isRecord(stop.recoveryResult) ? stop.recoveryResult : {}
  const cacheInfo = [stop.fallbackCache, recovery.fallbackCache].find(isRecord)
  const decision = {
    fallbackCache: { ...cacheInfo, state: fallbackCacheState(stop) },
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
