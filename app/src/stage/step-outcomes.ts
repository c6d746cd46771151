import { isRecord } from '../../../shared/records.ts'
import { isConnectionLost, type Result } from '../../../shared/results.ts'
import { i18n } from '../services/i18n.ts'
import { reasonOf } from '../services/user-language.ts'
import { showWarning } from '../utils/toast.ts'
import { hasFailed } from './step-failure.ts'
import { vtsConnection } from './vts-connection.ts'

/** Counts the steps of a show that had an effect and those that had none. */
export class StepOutcomes {
  done = 0
  /** When a step last had an effect, in milliseconds since 1970. Before that, when the show was created. */
  changedAt = Date.now()
  #missed = 0
  readonly #vts = vtsConnection()
  /** Number of steps without effect, by the reason that is shown to the user. */
  readonly #reasons = new Map<string, number>()

  /** Counts the result of a step. Some operations return nothing; they count as done if VTube Studio is connected. */
  note(answer: unknown): void {
    if (!hasFailed(answer) && (isRecord(answer) || this.#vts.isConnected)) {
      this.done += 1
      this.changedAt = Date.now()
    } else this.#countMissed(reasonFor(answer))
  }

  /** Counts a step whose target was not found, unless the target is surely gone. */
  countWithoutTarget(isListRead: boolean): void {
    if (!isListRead) this.#countMissed(i18n.t('workflow.listNotRead'))
    else if (!this.#vts.isConnected) this.countUnanswered()
  }

  countUnanswered(): void {
    this.#countMissed(i18n.t('workflow.vtsDidNotAnswer'))
  }

  #countMissed(reason: string): void {
    this.#missed += 1
    this.#reasons.set(reason, 1 + (this.#reasons.get(reason) ?? 0))
  }

  /** Returns true if there were steps and none had an effect. */
  get areAllMissed(): boolean {
    return this.#missed > 0 && this.done === 0
  }

  /** Shows at the end of the show how many steps had no effect. */
  showSummary(): void {
    if (this.#missed === 0) return
    const [[reason] = ['']] = [...this.#reasons].sort(([, one], [, other]) => other - one)
    const counts = { count: this.#missed, total: this.#missed + this.done, reason }
    showWarning(i18n.t(reason ? 'workflow.stepsMissedBecause' : 'workflow.stepsMissed', counts))
  }
}

/** Empty if the answer has no text for users, only one for the log. */
function reasonFor(answer: unknown): string {
  if (!isRecord(answer) || isConnectionLost(answer as Result)) return i18n.t('workflow.vtsDidNotAnswer')
  return answer.error_en ? reasonOf(answer) : ''
}
