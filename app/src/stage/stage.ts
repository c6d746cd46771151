import { ExclusiveGate } from '../../../shared/async/exclusive-gate.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { errorText } from '../../../shared/results.ts'
import { i18n } from '../services/i18n.ts'
import { vtsStartedAt } from '../services/late-answer.ts'
import { inUserLanguage } from '../services/user-language.ts'
import { showError } from '../utils/toast.ts'
import { type Piece, Show, type StepsFrom, Turn } from './show.ts'

export interface StagePiece extends Piece {
  /** Leads the show through its gates. False refuses it, and the user knows why. */
  readonly prepare: (show: Show) => Promise<boolean>
  readonly stepsFrom: StepsFrom
  /** Asked at the end. False: it has not been seen to its end. */
  readonly wasSeen?: () => Promise<boolean>
}

/** `cancelled`: given up before it began. */
export type ShowEnd = Show['end'] | 'refused' | 'cancelled'

/** How long VTube Studio may hold up the next show with what it is still at for the last one. */
const patienceMs = 30_000

/**
 * VTube Studio is one stage. This alone knows who has it, who comes next, what is still under way and what is being
 * cleared. All others ask and watch.
 */
export class Stage {
  /** In the order of their clicks. */
  readonly #next = new Set<Turn>()
  readonly #clearing = new ExclusiveGate()
  /** Shows that have ended in the middle of something. */
  readonly #leaving = new Set<Promise<unknown>>()
  readonly #watchers = new Set<() => void>()
  /** The preset that has left its scene there. */
  #sceneOf = ''
  /** Where the last show was stopped, as long as nobody has cleared what it had brought. */
  #stopped: { readonly script: string; readonly playheadMs: number; readonly at: number } | null = null
  #show: Show | null = null

  /** What plays, or is about to. */
  get show(): Show | null {
    return this.#show
  }

  /** Plays it as soon as the stage is free. Never rejects. */
  async play(piece: StagePiece, turn = new Turn()): Promise<ShowEnd> {
    if (turn.signal.aborted) return 'cancelled'
    this.makeWayFor(turn)
    this.#next.delete(turn)
    const show = new Show(piece, turn)
    this.#show = show
    turn.signal.addEventListener('abort', () => this.#leave(show))
    this.#tell(show)
    try {
      await this.untilClear()
      await this.untilLeft()
      await this.#noticeOtherVts()
      const isReady = !show.isOver && (await piece.prepare(show))
      // The user may have thought of it only now
      if (isReady) await this.untilClear()
      if (show.isOver) return 'cancelled'
      if (!isReady) return 'refused'
      this.#sceneOf = ''
      show.isPlaying = true
      this.#tell(show)
      await show.play(piece.stepsFrom)
      if (show.end === 'completed' && piece.wasSeen && !(await piece.wasSeen())) {
        show.end = 'failed'
        // A step that could not turn the lighting off has ended the show already
        if (this.#sceneOf === turn.preset) this.#sceneOf = ''
        this.#tell()
      }
      return show.end
    } catch (error) {
      console.error('[Workflow] run failed:', error)
      if (!show.isOver) showError(i18n.t('workflow.endedEarly', { reason: inUserLanguage(errorText(error)) }))
      return 'failed'
    } finally {
      turn.abort()
    }
  }

  /** At once, with playhead, music and a running camera move. False when nothing played. */
  stop(): boolean {
    const show = this.#show
    show?.turn.abort()
    return show !== null
  }

  /**
   * A script that goes on from this time finds there what its steps before the answer have brought. 0: it begins anew, also
   * because it would find what is still to come.
   */
  broughtUntil(script: string, playheadMs: number): number {
    const stopped = this.#stopped
    return stopped?.script === script && playheadMs >= stopped.playheadMs ? stopped.playheadMs : 0
  }

  /** What the last one showed has gone with it. */
  async #noticeOtherVts(): Promise<void> {
    const stopped = this.#stopped
    if (stopped && (await vtsStartedAt()) > stopped.at) this.loseScene()
  }

  #leave(show: Show): void {
    const { id, playheadMs } = show.script
    this.#show = null
    if (show.isPlaying) this.#stopped = show.end === 'completed' ? null : { script: id, playheadMs, at: Date.now() }
    if (show.end === 'completed') this.#sceneOf = show.turn.preset
    const left = show.untilLeft()
    this.#leaving.add(left)
    void left.then(() => this.#leaving.delete(left))
    this.#tell(show)
  }

  /** Settles when nothing of the stopped shows is under way any more that another could not begin beside. */
  async untilLeft(): Promise<void> {
    if (this.#leaving.size > 0) await Promise.race([Promise.all(this.#leaving), delay(patienceMs)])
  }

  untilClear(): Promise<void> {
    return this.#clearing.idle()
  }

  /** The next show waits for it: what is still being removed would take parts of it along. */
  clear<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#stopped = null
    return this.#clearing.run(work)
  }

  // Presets, which take their time before they come on stage

  /** Null while the same one is being prepared already. */
  announce(preset: string): Turn | null {
    if (this.isPreparing(preset)) return null
    const turn = new Turn(preset)
    this.#next.add(turn)
    this.#tell()
    return turn
  }

  /** The newest wish counts. What plays ends, and so does what was asked for earlier and would only flash up. */
  makeWayFor(turn: Turn): void {
    for (const earlier of this.#next) {
      if (earlier === turn) break
      this.withdraw(earlier)
    }
    this.stop()
  }

  withdraw(turn: Turn): void {
    turn.abort()
    if (this.#next.delete(turn)) this.#tell()
  }

  /** One preset, or all. What the user has asked for since still comes. */
  end(preset?: string): void {
    const isMeant = (turn: Turn) => turn.preset !== '' && (preset === undefined || turn.preset === preset)
    for (const turn of this.#next) if (isMeant(turn)) this.withdraw(turn)
    if (this.#show && isMeant(this.#show.turn)) this.stop()
    this.#sceneOf = ''
    this.#tell()
  }

  /** VTube Studio has been closed. */
  loseScene(): void {
    this.#stopped = null
    if (this.#sceneOf === '') return
    this.#sceneOf = ''
    this.#tell()
  }

  isPreparing(preset: string): boolean {
    return [...this.#next].some(turn => turn.preset === preset)
  }

  isPlaying(preset: string): boolean {
    return this.#show?.turn.preset === preset
  }

  hasScene(preset: string): boolean {
    return this.#sceneOf === preset
  }

  /** Gives the function that ends it. */
  watch(react: () => void): () => void {
    this.#watchers.add(react)
    return () => this.#watchers.delete(react)
  }

  #tell(show?: Show): void {
    show?.piece.onChange?.()
    for (const react of this.#watchers) react()
  }
}

export const stage = new Stage()
