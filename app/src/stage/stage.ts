import { ExclusiveGate } from '../../../shared/async/exclusive-gate.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { errorText, type Result } from '../../../shared/results.ts'
import { i18n } from '../services/i18n.ts'
import { isVtsClosed, vtsStartedAt } from '../services/late-answer.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { showError } from '../utils/toast.ts'
import { type PlayRequest, Show, type StepsFrom, Turn } from './show.ts'
import { type KeptScene, ShownPreset } from './shown-preset.ts'
import { readStoppedShow, type StoppedShow, storeStoppedShow } from './stopped-show.ts'

export interface StagePlayRequest extends PlayRequest {
  /** Prepares everything before the first step. False if the show can't begin; a message has told the user why. */
  readonly prepare: (show: Show) => Promise<boolean>
  readonly stepsFrom: StepsFrom
}

/** `cancelled`: stopped before the first step. `refused`: `prepare` returned false. */
export type ShowEnd = Show['end'] | 'refused' | 'cancelled'

/** The next show waits at most this long for the last steps of a stopped one. */
const maxStepWaitMs = 30_000

/** Plays one show at a time. The next show begins when the last one has ended and its scene is cleared. */
export class Stage {
  /** Shows that wait for their turn, in the order of the user's clicks. */
  readonly #next = new Set<Turn>()
  readonly #clearing = new ExclusiveGate()
  /** Steps of ended shows that are still running. */
  readonly #remainingSteps = new Set<Promise<unknown>>()
  readonly #listeners = new Set<() => void>()
  /** The show of the last played preset, until its scene is cleared or another show begins. */
  #lastPreset: Show | null = null
  /** When the scene was last cleared or lost, in milliseconds since 1970. 0 if that was before the last show. */
  #clearedAt = 0
  /** Knows the last preset also after a restart of the launcher. */
  readonly #shownPreset = new ShownPreset(() => this.#notify())
  /** Where the last show was stopped, until its scene is cleared. Undefined until it has been read from disk. */
  #stoppedShow: StoppedShow | null | undefined
  #show: Show | null = null

  /** The show that is playing or about to begin. */
  get show(): Show | null {
    return this.#show
  }

  /** Plays a show in place of the current one, as soon as the scene is cleared. Never rejects. */
  async play(request: StagePlayRequest, turn = new Turn()): Promise<ShowEnd> {
    if (turn.signal.aborted) return 'cancelled'
    this.stopOthers(turn)
    this.#next.delete(turn)
    const show = new Show(request, turn)
    this.#show = show
    turn.signal.addEventListener('abort', () => this.#endShow(show))
    this.#notify(show)
    try {
      await this.untilClear()
      await this.untilStepsEnd()
      await this.#forgetSceneAfterRestart()
      const isReady = !show.isOver && (await request.prepare(show))
      // The user may have started to clear the scene during the preparation
      if (isReady) await this.untilClear()
      if (show.isOver) return 'cancelled'
      if (!isReady) return 'refused'
      this.#lastPreset = null
      this.#clearedAt = 0
      this.#stopped = null
      show.isPlaying = true
      this.#shownPreset.store(show)
      this.#notify(show)
      await show.play(request.stepsFrom)
      show.outcomes.showSummary()
      if (show.end === 'completed' && turn.preset) await this.#checkPreset(show)
      return show.end
    } catch (error) {
      console.error('[Workflow] run failed:', error)
      if (!show.isOver) showError(i18n.t('workflow.endedEarly', { reason: inUserLanguage(errorText(error)) }))
      return 'failed'
    } finally {
      turn.abort()
    }
  }

  /** Marks a preset as failed if all its steps failed, or if VTube Studio has ended since the last one. */
  async #checkPreset(show: Show): Promise<void> {
    const { changedAt, areAllMissed } = show.outcomes
    if (!areAllMissed && !(await isVtsClosed()) && (await vtsStartedAt()) <= changedAt) return
    show.end = 'failed'
    this.#forgetPreset()
  }

  /** Stops the current show with its music and camera move. Returns false if no show was playing. */
  stop(): boolean {
    const show = this.#show
    show?.turn.abort()
    return show !== null
  }

  /**
   * Returns the playhead position up to which the scene still shows this workflow's earlier steps. Returns 0 if nothing
   * of them is left, or if the workflow starts before that position: the scene would already show later steps.
   */
  sceneShownUntil(script: string, playheadMs: number): number {
    const stopped = this.#stopped
    return stopped?.script === script && playheadMs >= stopped.playheadMs ? stopped.playheadMs : 0
  }

  /** Forgets the last scene if VTube Studio has been restarted since. */
  async #forgetSceneAfterRestart(): Promise<void> {
    const stopped = this.#stopped
    if (stopped && (await vtsStartedAt()) > stopped.at) this.loseScene()
  }

  get #stopped(): StoppedShow | null {
    if (this.#stoppedShow === undefined) this.#stoppedShow = readStoppedShow()
    return this.#stoppedShow
  }

  set #stopped(stopped: StoppedShow | null) {
    if (stopped || this.#stopped) storeStoppedShow(stopped)
    this.#stoppedShow = stopped
  }

  #endShow(show: Show): void {
    const { id, playheadMs } = show.script
    this.#show = null
    if (show.isPlaying) this.#stopped = show.end === 'completed' ? null : { script: id, playheadMs, at: Date.now() }
    if (show.isPlaying && show.turn.preset) this.#keepPreset(show)
    const remaining = show.untilStepsEnd()
    this.#remainingSteps.add(remaining)
    void remaining.then(() => this.#remainingSteps.delete(remaining))
    this.#notify(show)
  }

  #keepPreset(show: Show): void {
    this.#lastPreset = show
    // It was forgotten when the scene was cleared, but later steps have changed the scene again
    if (this.#clearedAt === 0 || !this.#isInScene(show)) return
    // So was the user's own item scene, which must not come back
    show.kept = { ...show.kept, ownScene: '' }
    this.#shownPreset.store(show)
  }

  /** Resolves when the remaining steps of stopped shows have ended, or after 30 s. */
  async untilStepsEnd(): Promise<void> {
    if (this.#remainingSteps.size > 0) await Promise.race([Promise.all(this.#remainingSteps), delay(maxStepWaitMs)])
  }

  /** Tells the user's own items and item scene from those that live presets have left. */
  readKeptScene(): Promise<KeptScene> {
    return this.#shownPreset.readKeptScene()
  }

  /**
   * Returns a function that finds the user's own item scene that the last preset has replaced. Call this before `end`,
   * which forgets the preset.
   */
  readReplacedScene(): () => string {
    return this.#shownPreset.readReplacedScene()
  }

  untilClear(): Promise<void> {
    return this.#clearing.idle()
  }

  /** Clears the scene. The next show waits for this, since its own items would be removed as well. */
  clear<Answer extends Result>(work: () => Promise<Answer>): Promise<Answer> {
    const stopped = this.#stopped
    this.#stopped = null
    return this.#clearing.run(async () => {
      const answer = await work()
      if (answer.success) this.#forgetPreset()
      // What is still there must not be loaded again or turned off when the stopped show goes on
      if (!answer.success) this.#stopped ??= stopped
      return answer
    })
  }

  // Live presets are prepared before they are played, for example downloaded

  /** Registers a preset that is being prepared. Null if the same preset is being prepared already. */
  announce(preset: string): Turn | null {
    if (this.isPreparing(preset)) return null
    const turn = new Turn(preset)
    this.#next.add(turn)
    this.#notify()
    return turn
  }

  /** Ends the current show and cancels all earlier requests, because the newest request counts. */
  stopOthers(turn: Turn): void {
    for (const earlier of this.#next) {
      if (earlier === turn) break
      this.withdraw(earlier)
    }
    this.#show?.replace()
  }

  withdraw(turn: Turn): void {
    turn.abort()
    if (this.#next.delete(turn)) this.#notify()
  }

  /**
   * Stops one preset, or all presets. Workflows of the user's own go on. Returns the ids of the user's own item instances
   * if the user wanted to keep some for the last preset. Null if the scene shows nothing of the playing preset, because it
   * was cleared meanwhile.
   */
  end(preset?: string): Promise<readonly string[]> | null {
    const isMeant = (turn: Turn) => turn.preset !== '' && (preset === undefined || turn.preset === preset)
    for (const turn of this.#next) if (isMeant(turn)) this.withdraw(turn)
    const playing = this.#show && isMeant(this.#show.turn) ? this.#show : null
    const keptItems = playing?.isPlaying && this.#isCleared(playing) ? null : this.#shownPreset.readKeptItems()
    if (playing) this.stop()
    this.#forgetPreset()
    return keptItems
  }

  /** Call this when VTube Studio has been closed. */
  loseScene(): void {
    this.#stopped = null
    this.#forgetPreset()
  }

  /** Call this when the scene shows nothing of the last preset any more. If it is still playing, later steps count. */
  #forgetPreset(): void {
    this.#clearedAt = Date.now()
    this.#shownPreset.forget()
    if (!this.#lastPreset) return
    this.#lastPreset = null
    this.#notify()
  }

  isPreparing(preset: string): boolean {
    return [...this.#next].some(turn => turn.preset === preset)
  }

  isPlaying(preset: string): boolean {
    return this.#show?.turn.preset === preset
  }

  /** Returns true if the scene still shows what this preset has changed, even if its show was stopped. */
  hasScene(preset: string): boolean {
    const show = this.#lastPreset
    if (show?.turn.preset !== preset) return this.#shownPreset.isFromEarlierRun(preset)
    return this.#isInScene(show)
  }

  #isInScene(show: Show): boolean {
    return !this.#isCleared(show) && (show.outcomes.done > 0 || show.end === 'completed')
  }

  /** Returns true if no step has changed the scene since it was cleared. */
  #isCleared({ outcomes }: Show): boolean {
    return outcomes.changedAt <= this.#clearedAt
  }

  /** Returns a function that removes the listener. */
  watch(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  #notify(show?: Show): void {
    show?.request.onChange?.()
    for (const listener of this.#listeners) listener()
  }
}

export const stage = new Stage()
