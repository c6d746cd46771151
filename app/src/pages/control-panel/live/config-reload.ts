/*
 * Gathers what the panel's tabs have staged, asks the backend whether that needs a reload or
 * restart, and sends it in one sync. `apply` reads the status, holds the guard during the sync,
 * then clears the applied hotkeys, reads the model again and determines the new status. If the
 * connection breaks on the way, a second status read decides whether the change counts as done.
 * The latest accepted status is kept here and passed to the tabs through `emit`.
 */
import { delay } from '../../../../../shared/async/time-limit.ts'
import { isRecord, type UnknownRecord } from '../../../../../shared/records.ts'
import { isConnectionLost, type Refused } from '../../../../../shared/results.ts'
import type { SyncedModelFile } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { configService } from '../../../services/config-service.ts'
import { stage } from '../../../stage/stage.ts'
import type { PanelParts } from '../panel-parts.ts'
import type { ModelConfigApplyOptions, ModelConfigApplyResult, ModelConfigReloadStatus } from '../reload-status.ts'
import { cleanStatus, isPending, statusAfterFailedRead } from './reload-status-rules.ts'

/**
 * The longest wait for the model after a restart, in milliseconds.
 */
const restartMs = 60_000
/** Time that VTube Studio needs after the connection broke, before it is asked for the result. */
const confirmationMs = 1500

type ReloadParts = Pick<PanelParts, 'registry' | 'screen' | 'guard' | 'context'>

/** Collects changes that VTube Studio reads only when it loads a model, and applies all of them with one reload. */
export class ConfigReload {
  readonly #parts: ReloadParts
  /**
   * Null until a status is stored, and again after `emit(null)`. Readers of `status` then get the
   * clean status.
   */
  #status: ModelConfigReloadStatus | null = null
  #lastRequest = 0
  /**
   * Number of the newest request whose answer was accepted. It only grows.
   */
  #lastAnswered = 0

  constructor(parts: ReloadParts) {
    this.#parts = parts
  }

  get status(): ModelConfigReloadStatus {
    return this.#status ?? cleanStatus
  }

  /** Collects the changes that the tabs have prepared. If two tabs set the same member, the later tab wins. */
  buildPayload(): UnknownRecord {
    // Tabs are asked in registry order. A tab that returns no record adds nothing.
    const fragments: readonly unknown[] = this.#parts.registry.tabs.map(tab => tab.getModelConfigReloadPayload())
    return Object.assign({}, ...fragments.filter(isRecord))
  }

  emit(status: ModelConfigReloadStatus | null): void {
    // Stored before the tabs are told, so a tab that reads `status` in its handler sees the new
    // one.
    this.#status = status
    for (const tab of this.#parts.registry.tabs) tab.onModelConfigReloadStatusChanged(status)
  }

  /**
   * Returns the answer to this very request, even if a newer one has already replaced it as the
   * stored status. Without a given payload, the tabs are asked for theirs at the time of the call.
   */
  async refresh({
    notifyTabs = true,
    payload = this.buildPayload(),
  }: {
    readonly notifyTabs?: boolean
    readonly payload?: UnknownRecord
  } = {}): Promise<ModelConfigReloadStatus> {
    this.#lastRequest += 1
    // Taken before the wait, because other calls may raise the counter meanwhile. If request 2 is
    // answered first, `#lastAnswered` is 2, and the later answer to request 1 is not stored.
    const number = this.#lastRequest
    const answer = await apiService.cpGetModelConfigReloadStatus(payload)
    const status = answer.success ? answer : statusAfterFailedRead(this.status, answer.error ?? '')
    // Drop a late answer: it may be about the previous model, and the tabs would then discard their prepared hotkeys
    if (number > this.#lastAnswered) {
      this.#lastAnswered = number
      this.#status = status
    }
    // Announces the stored status, not this answer, so a late request can't take the tabs back to
    // an older state.
    if (notifyTabs) this.emit(this.#status)
    return status
  }

  /**
   * Resolves with `success: false` when the status can't be read or the backend refuses; it
   * doesn't throw for these. If nothing is pending, it succeeds with `skipped` and sends nothing.
   */
  async apply(given: ModelConfigApplyOptions = {}): Promise<ModelConfigApplyResult> {
    // An option given explicitly as undefined replaces its default, so leave it out instead.
    const options = { ...defaultOptions, ...given }
    // The patch wins over the tabs' own members. This same payload serves the status read, the
    // sync and the check after a broken connection.
    const payload = { ...this.buildPayload(), ...options.payloadPatch }
    // Silent, since the tabs are told once the outcome is known. A caller that passes
    // `statusBefore` saves this request.
    const before = options.statusBefore ?? (await this.refresh({ notifyTabs: false, payload }))
    if (!before.success) {
      return { ...notDone, success: false, error: before.error || '无法检查模型配置重载状态', statusAfter: this.status }
    }
    if (!before.needsReload) {
      if (options.notifyTabs) this.emit(before)
      const message = '当前模型配置已是最新，无需重载'
      return { ...notDone, success: true, message, statusBefore: before, statusAfter: before, skipped: true }
    }
    const { guard, screen } = this.#parts
    guard.begin()
    screen.drawFrame()
    // The guard counts running changes, so each `begin` needs its `end`, also when the sync
    // throws. Otherwise its count would never return to zero. The frame is drawn after each of the
    // two, when the guard has already changed.
    try {
      return await this.#sync(payload, before, options)
    } finally {
      guard.end()
      screen.drawFrame()
    }
  }

  async #sync(
    payload: UnknownRecord,
    statusBefore: ModelConfigReloadStatus,
    options: ApplyOptions,
  ): Promise<ModelConfigApplyResult> {
    // These two members come last and replace any of the same name in the payload.
    const sent = { ...payload, reload_wait: options.reloadWait, use_steam: configService.getUseSteamLaunch() }
    const answer = await apiService.cpSyncModelConfig(sent)
    const syncResult = { ...answer }
    if (!answer.success) {
      const outcome = await this.#afterFailedSync(answer, payload, statusBefore, options)
      return { ...outcome, syncResult, statusBefore }
    }
    // Must come before `#statusAfter`, which collects a new payload from the tabs. Hotkeys still
    // staged would be sent along as pending again.
    this.#clearStagedKeys(statusBefore, payload)
    await this.#readContext(answer, statusBefore, options)
    return {
      success: true,
      message: answer.message || '模型配置已同步并完成一次重载',
      syncResult,
      statusBefore,
      statusAfter: await this.#statusAfter(answer.statusAfter, options),
      reloadDone: answer.reloadDone,
      restartDone: answer.restartDone,
      applyMode: answer.applyMode || statusBefore.applyMode || 'reload',
      skipped: false,
    }
  }

  /** Checks the status after a failure, since the model may have been reloaded before the connection broke. */
  async #afterFailedSync(
    answer: Refused,
    payload: UnknownRecord,
    statusBefore: ModelConfigReloadStatus,
    { notifyTabs }: ApplyOptions,
  ): Promise<ModelConfigApplyResult> {
    // Only a lost connection leaves the outcome open. Any other refusal, such as an open window or
    // a cancellation, is final and skips the wait.
    if (isConnectionLost(answer)) {
      await delay(confirmationMs)
      // Asks about the payload that was sent, not about what the tabs hold by now.
      const statusAfter = await this.refresh({ payload, notifyTabs })
      if (statusAfter.success && !isPending(statusAfter)) {
        this.#clearStagedKeys(statusBefore, payload)
        return {
          success: true,
          message: '模型配置已应用，连接中断后已通过状态检查确认',
          statusAfter,
          reloadDone: true,
          restartDone: false,
          applyMode: statusBefore.applyMode || 'reload',
          skipped: false,
          recoveredAfterBridgeError: true,
        }
      }
    }
    // The staged changes were not cleared, so the tabs get the status from before and keep
    // offering them.
    if (notifyTabs) this.emit(statusBefore)
    const error = answer.error || answer.message || '模型配置总重载失败'
    const { applyMode } = statusBefore
    // `applyMode` comes last to replace the "none" of `notDone`, so the caller still learns what
    // kind of change is pending.
    return { ...notDone, success: false, cancelled: answer.cancelled, error, statusAfter: statusBefore, applyMode }
  }

  async #readContext(
    { restartDone, modelID }: Pick<SyncedModelFile, 'restartDone' | 'modelID'>,
    statusBefore: ModelConfigReloadStatus,
    { rerenderShell, rerenderActiveTab, notifyTabs, reason }: ApplyOptions,
  ): Promise<void> {
    const { context, screen } = this.#parts
    if (!restartDone) {
      await context.refreshModelContext({ rerenderShell, rerenderActiveTab, notifyTabs, reason })
      return
    }
    stage.loseScene()
    const wait = { timeoutMs: restartMs, notifyTabs, reason: `${reason}:restart` }
    // The backend may not name the model. Then the one from before the sync is awaited.
    await context.waitForModelContext(modelID || statusBefore.modelID, wait)
    if (rerenderActiveTab) screen.drawTab()
  }

  /** Returns the status after the change. The backend's own status is used if the new request fails or is outdated. */
  async #statusAfter(
    backendStatus: ModelConfigReloadStatus | undefined,
    { notifyTabs }: ApplyOptions,
  ): Promise<ModelConfigReloadStatus> {
    const fresh = await this.refresh({ notifyTabs })
    if (!backendStatus) return fresh
    const isClean = backendStatus.success !== false && !isPending(backendStatus)
    // The new status wins unless it reports pending changes while the backend already reports
    // none. If both report some, the new one is used.
    if (fresh.success && !(isClean && isPending(fresh))) return fresh
    if (notifyTabs) this.emit(backendStatus)
    return backendStatus
  }

  /** Removes the applied hotkeys from the list of pending ones. Hotkeys that the user has chosen since stay pending. */
  #clearStagedKeys({ domains }: ModelConfigReloadStatus, { expression_updates: applied }: UnknownRecord): void {
    // Judged by the status from before the sync: without pending expression changes then, nothing
    // of theirs was applied.
    if (!domains.expressions.needsReload) return
    this.#parts.registry.getTab('expressions')?.clearPendingWorkflowReloadState?.({ rerender: false, applied })
  }
}

/**
 * Merged under the caller's options. `reason` is passed on with the context refresh, with
 * ":restart" added after a restart.
 */
const defaultOptions = {
  reloadWait: 4.5,
  rerenderShell: true,
  rerenderActiveTab: false,
  notifyTabs: true,
  reason: 'unified-model-config-reload',
}

/**
 * The intersection makes the members with defaults required, so the private methods needn't check
 * for undefined.
 */
type ApplyOptions = ModelConfigApplyOptions & typeof defaultOptions

/**
 * Spread first into results where no reload is known to have happened, so that later members can
 * override it.
 */
const notDone = { reloadDone: false, restartDone: false, applyMode: 'none' } as const
