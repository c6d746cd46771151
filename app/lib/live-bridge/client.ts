import type { ChildProcessWithoutNullStreams } from 'node:child_process'
import { ExclusiveGate } from '../../../shared/async/exclusive-gate.ts'
import { LatestWins } from '../../../shared/async/latest-wins.ts'
import { SingleFlight } from '../../../shared/async/single-flight.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { commandLimits } from '../../../shared/live-limits.ts'
import { isRecord, type UnknownRecord } from '../../../shared/records.ts'
import { errorText, failure } from '../../../shared/results.ts'
import { log, sendToPage } from '../shared.ts'
import { BridgeChild } from './child.ts'
import { BRIDGE_ERROR, BridgeError, bridgeErrors, bridgeFailure, withReason } from './errors.ts'
import { runExclusively } from './exclusive-commands.ts'
import { afterFailure, afterTimeout, HEALTHY, type HealthRules, isLost } from './health.ts'
import { spawnBridgeProcess, withLocation } from './launch.ts'
import {
  NO_MODEL_STYLES,
  type StyleStep,
  withPersonalStyles,
  withPresetStyles,
  withSceneLighting,
} from './model-styles.ts'

export const MODEL_STYLE_REQUEST_TIMEOUT_MS = commandLimits.model_style_sync

export interface BridgeClientOptions extends HealthRules {
  readonly startupTimeoutMs: number
  readonly shutdownTimeoutMs: number
  /** Added to the timeout of each request, so that the backend reports its own, more exact timeout first. */
  readonly requestTimeoutGraceMs: number
  readonly maxRequestRetries: number
  readonly spawnProcess: () => ChildProcessWithoutNullStreams
  /** Milliseconds of a clock that never jumps. */
  readonly now: () => number
  readonly delay: (milliseconds: number) => Promise<void>
}

const DEFAULTS: BridgeClientOptions = {
  startupTimeoutMs: 10_000,
  shutdownTimeoutMs: 5000,
  requestTimeoutGraceMs: 750,
  maxRequestRetries: 1,
  retryBaseDelayMs: 250,
  retryMaxDelayMs: 15_000,
  timeoutRestartThreshold: 3,
  timeoutRestartWindowMs: 30_000,
  spawnProcess: spawnBridgeProcess,
  now: () => performance.now(),
  delay,
}

interface LatestRequest {
  readonly payload: UnknownRecord
  readonly budgetMs: number
}

/**
 * Sends requests to VTube Studio through a child process. The first request starts the child, and a lost child is
 * replaced. A request that fails is answered with a record and never throws.
 */
export class VtsLiveBridgeClient {
  readonly label: string
  readonly #options: BridgeClientOptions
  readonly #start = new SingleFlight<BridgeChild>()
  readonly #recovery = new SingleFlight<void>()
  readonly #oneShots = new ExclusiveGate()
  readonly #latest = new Map<string, LatestWins<LatestRequest, unknown>>()
  /** The newest child. A new one starts only after this one has exited. */
  #child: BridgeChild | undefined
  #nextId = 1
  #closed = false
  #health = HEALTHY
  #nextOneShot = Promise.withResolvers<void>()
  #styles = NO_MODEL_STYLES
  #styleSubmissions = 0

  constructor(label = 'control', options: Partial<BridgeClientOptions> = {}) {
    this.label = label
    this.#options = { ...DEFAULTS, ...options }
  }

  /** Returns the command's own result, or `success: false` with `error` and a `code` from `BRIDGE_ERROR`. */
  async request(command: string, payload: UnknownRecord = {}, budgetMs = 1500): Promise<unknown> {
    for (let retries = 0; ; retries += 1) {
      let child: BridgeChild | undefined
      try {
        child = await this.#readyChild()
        return withReason(await this.#send(child, command, payload, budgetMs))
      } catch (cause) {
        const { error, final } = await this.#recoverFrom(cause, child ?? this.#child)
        const mayRepeat = child === undefined || !isUnsafeToRepeat(payload)
        if (final || !mayRepeat || retries >= this.#options.maxRequestRetries)
          return bridgeFailure(error, retries > 0 ? ` (retried ${retries} time)` : '')
      }
    }
  }

  /**
   * Sends values that replace each other, such as positions while the user drags. Per key only one request is open, and
   * only the newest one waits behind it.
   */
  async requestLatest(command: string, key: string, payload: UnknownRecord = {}, budgetMs = 1500): Promise<unknown> {
    const target = `${command}:${key || 'default'}`
    const queue = this.#latest.get(target) ?? this.#newQueue(command)
    this.#latest.set(target, queue)
    try {
      return await queue.submit({ payload, budgetMs })
    } finally {
      if (queue.idle) this.#latest.delete(target)
    }
  }

  /**
   * Stops the child, then runs an operation that needs VTube Studio or its files to itself. No child starts until all
   * such operations have ended, so the operation must not use the bridge: it would wait for itself.
   */
  async runExclusiveOneShot<Result>(
    operation: () => Promise<Result> | Result,
    { resume = true }: { readonly resume?: boolean } = {},
  ): Promise<Result> {
    if (typeof operation !== 'function') throw new TypeError('Exclusive VTS operation must be a function')
    this.#nextOneShot.resolve()
    this.#nextOneShot = Promise.withResolvers()
    try {
      return await this.#oneShots.run(async () => {
        if (this.#closed) throw bridgeErrors.isClosed()
        await this.#stop(this.#child, bridgeErrors.paused())
        return runExclusively(operation)
      })
    } finally {
      if (resume) await this.#resume()
    }
  }

  /** Closes the client for good. Waiting operations fail, and no new child starts. */
  async close(): Promise<void> {
    this.#closed = true
    await this.#stop(this.#child, bridgeErrors.closed())
  }

  /** Sets the user's own colours. Ignores a revision that is older than the current one. */
  syncModelStyles(snapshot: unknown = {}): Promise<unknown> {
    return this.#submitStyles(withPersonalStyles(this.#styles, snapshot))
  }

  /** Sets the colours of one layer. The `preset` layer of workflows covers the user's `personal` colours. */
  async syncModelStyleLayer(layer = 'preset', snapshot: unknown = {}): Promise<unknown> {
    const name = String(layer ?? '')
      .trim()
      .toLowerCase()
    if (name === 'personal') return this.syncModelStyles(snapshot)
    if (name === 'preset') return this.#submitStyles(withPresetStyles(this.#styles, snapshot))
    const error = `Unsupported model-style layer: ${name || '(empty)'}`
    return { success: false, code: 'MODEL_STYLE_LAYER_INVALID', error }
  }

  /**
   * With `sceneLightingActive`, sends the colours again, mixed for this lighting. Without it, the child applies the
   * colours that it already has.
   */
  reapplyModelStyles(options: unknown = {}): Promise<unknown> {
    const { sceneLightingActive, force, reason, modelID, modelId } = isRecord(options) ? options : {}
    if (typeof sceneLightingActive === 'boolean') {
      return this.#submitStyles(withSceneLighting(this.#styles, sceneLightingActive, force === true))
    }
    const payload = { reason: String(reason ?? ''), modelID: String(modelID || modelId || '') }
    return this.requestLatest('model_style_reapply', 'current-model', payload, MODEL_STYLE_REQUEST_TIMEOUT_MS)
  }

  async #readyChild(): Promise<BridgeChild> {
    if (this.#closed) throw bridgeErrors.isClosed()
    return this.#child?.ready ? this.#child : this.#start.run(() => this.#startChild())
  }

  async #startChild(): Promise<BridgeChild> {
    do {
      await this.#oneShots.idle()
      await this.#recovery.current
      if (this.#child && !this.#child.exited) {
        if (this.#child.ready) return this.#child
        throw bridgeErrors.previousStillRuns()
      }
      const pause = this.#health.backoffUntil - this.#options.now()
      if (pause > 0) await this.#options.delay(pause)
    } while (this.#oneShots.pending > 0)
    if (this.#closed) throw bridgeErrors.isClosed()

    const child = this.#spawn()
    this.#child = child
    try {
      await child.waitUntilReady(this.#options.startupTimeoutMs)
      return child
    } catch (error) {
      await this.#stop(child, error as BridgeError)
      throw error
    }
  }

  #spawn(): BridgeChild {
    try {
      const child: BridgeChild = new BridgeChild(this.#options.spawnProcess(), {
        onLine: () => {
          this.#health = HEALTHY
        },
        onReady: () => this.#restoreStyles(child),
        onVtsChange: change => sendToPage('vts-change', change),
        onBackgroundChange: name => sendToPage('background-change', name),
        onItemsChange: () => sendToPage('items-change', null),
        onErrorOutput: text => log().info(`[VTS Live ${this.label} stderr]`, text),
      })
      return child
    } catch (error) {
      throw bridgeErrors.cannotStart(error)
    }
  }

  #send(child: BridgeChild, command: string, payload: UnknownRecord, budgetMs: number): Promise<unknown> {
    const request = { id: this.#nextId++, command, payload: withLocation(payload) }
    return child.send(request, Math.max(1, budgetMs || 1) + this.#options.requestTimeoutGraceMs)
  }

  async #stop(child: BridgeChild | undefined, reason: BridgeError): Promise<void> {
    await child?.stop(reason, this.#options.shutdownTimeoutMs)
  }

  /** Stops the child if the error requires a new one. Requests that fail together share one recovery. */
  async #recoverFrom(error: unknown, child: BridgeChild | undefined): Promise<{ error: unknown; final: boolean }> {
    if (!(error instanceof BridgeError) || !this.#callsForNewChild(error)) return { error, final: true }
    try {
      await this.#recovery.run(() => {
        this.#health = afterFailure(this.#health, this.#options.now(), this.#options)
        return this.#stop(child, error)
      })
      return { error, final: false }
    } catch (stopError) {
      return { error: stopError, final: true }
    }
  }

  #callsForNewChild(error: BridgeError): boolean {
    if (error.code === BRIDGE_ERROR.CLOSED) return false
    if (error.code !== BRIDGE_ERROR.REQUEST_TIMEOUT) return true
    const now = this.#options.now()
    this.#health = afterTimeout(this.#health, now)
    return isLost(this.#health, now, this.#options)
  }

  #newQueue(command: string): LatestWins<LatestRequest, unknown> {
    return new LatestWins({
      run: ({ payload, budgetMs }) => this.request(command, payload, budgetMs),
      superseded: () => ({ success: true, skipped: true, superseded: true }),
      merge: (overtaken, newest) =>
        overtaken.payload.forceApply === true
          ? { ...newest, payload: { ...newest.payload, forceApply: true } }
          : newest,
    })
  }

  /** Starts a new child if colours have to be restored. Without colours, the next request starts it. */
  async #resume(): Promise<void> {
    if (this.#oneShots.pending > 0 || this.#closed || !this.#styles.composed) return
    const started = this.#readyChild().catch(error =>
      log().warn(`[VTS Live ${this.label}] resume after one-shot failed:`, errorText(error)),
    )
    // Another exclusive operation can delay the start for minutes, and the finished one must not wait for that
    await Promise.race([started, this.#nextOneShot.promise])
  }

  async #submitStyles(step: StyleStep): Promise<unknown> {
    this.#styles = step.styles
    if ('answer' in step) return step.answer
    const payload = { snapshot: step.composed, forceApply: step.forceApply }
    this.#styleSubmissions += 1
    try {
      return await this.requestLatest('model_style_sync', 'snapshot', payload, MODEL_STYLE_REQUEST_TIMEOUT_MS)
    } finally {
      this.#styleSubmissions -= 1
    }
  }

  /** Sends the colours to a new child before any other request, unless newer colours are about to be sent. */
  async #restoreStyles(child: BridgeChild): Promise<void> {
    const { composed } = this.#styles
    if (!composed || this.#styleSubmissions > 0) return
    const payload = { snapshot: composed }
    const answer = await this.#send(child, 'model_style_sync', payload, MODEL_STYLE_REQUEST_TIMEOUT_MS).catch(failure)
    const { success, error, applyError } = isRecord(answer) ? answer : {}
    if (success === true) return
    const reason = error || applyError || 'Model style hydration failed'
    log().warn(`[VTS Live ${this.label}] model style hydration failed:`, reason)
  }
}

/** Returns true if a repeated request could take effect twice, such as a hotkey that would toggle back. */
function isUnsafeToRepeat({ action, item_unique_instance }: UnknownRecord): boolean {
  return action === 'trigger_hotkey' || (action === 'load_item' && item_unique_instance !== 'true')
}
