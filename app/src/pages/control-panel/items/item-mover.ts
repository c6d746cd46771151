import { LatestWins } from '../../../../../shared/async/latest-wins.ts'
import { delay } from '../../../../../shared/async/time-limit.ts'
import type { ItemMove } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { vtsEngine } from '../settings/vts-engine.ts'

/** `overtaken`: a newer position was sent to VTube Studio instead. */
export type MoveOutcome =
  | { readonly kind: 'moved'; readonly instanceID: string }
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'overtaken' }

export type ItemPosition = Pick<ItemMove, 'positionX' | 'positionY' | 'size' | 'rotation' | 'order' | 'fileName'>

/** Moves an item while the user drags it. Sends only the newest position, at the interval from the panel's settings. */
export class ItemMover {
  readonly #moves = new LatestWins<ItemMove, MoveOutcome>({
    run: async move => {
      const [outcome] = await Promise.all([send(move), delay(vtsEngine.getInterval())])
      return outcome
    },
    superseded: () => ({ kind: 'overtaken' }),
  })

  /** Members missing in `position` aren't changed. */
  move(instanceId: string, position: ItemPosition): Promise<MoveOutcome> {
    // A little longer than the interval, so that the item moves smoothly
    const timeInSeconds = Math.min(0.08, Math.max(0.016, (vtsEngine.getInterval() / 1000) * 1.25))
    return this.#moves.submit({ ...position, instanceId, live: true, minIntervalSeconds: 0.016, timeInSeconds })
  }
}

async function send(move: ItemMove): Promise<MoveOutcome> {
  const answer = await apiService.cpMoveItem(move)
  if (!answer.success) return { kind: 'failed', reason: reasonOf(answer) || 'unknown' }
  const { instanceID = '', superseded } = answer.data ?? {}
  return superseded ? { kind: 'overtaken' } : { kind: 'moved', instanceID: instanceID || (move.instanceId ?? '') }
}
