import { LatestWins } from '../../../../../shared/async/latest-wins.ts'
import { delay } from '../../../../../shared/async/time-limit.ts'
import type { ItemMove } from '../../../../bridge/control-panel.ts'
import { apiService } from '../../../services/api-service.ts'
import { reasonOf } from '../../../services/user-language.ts'
import { vtsEngine } from '../settings/vts-engine.ts'

/** `overtaken`: a newer place went to VTube Studio instead. */
export type MoveOutcome =
  | { readonly kind: 'moved'; readonly instanceID: string }
  | { readonly kind: 'failed'; readonly reason: string }
  | { readonly kind: 'overtaken' }

export type ItemPlace = Pick<ItemMove, 'positionX' | 'positionY' | 'size' | 'rotation' | 'order' | 'fileName'>

/** Lets an item follow the mouse: VTube Studio gets the newest place, as often as the user's settings allow. */
export class ItemMover {
  readonly #moves = new LatestWins<ItemMove, MoveOutcome>({
    run: async move => {
      const [outcome] = await Promise.all([send(move), delay(vtsEngine.getInterval())])
      return outcome
    },
    superseded: () => ({ kind: 'overtaken' }),
  })

  /** What is left out of the place stays as it is. */
  move(instanceId: string, place: ItemPlace): Promise<MoveOutcome> {
    // A little longer than the pause, so that the item glides
    const timeInSeconds = Math.min(0.08, Math.max(0.016, (vtsEngine.getInterval() / 1000) * 1.25))
    return this.#moves.submit({ ...place, instanceId, live: true, minIntervalSeconds: 0.016, timeInSeconds })
  }
}

async function send(move: ItemMove): Promise<MoveOutcome> {
  const answer = await apiService.cpMoveItem(move)
  if (!answer.success) return { kind: 'failed', reason: reasonOf(answer) || 'unknown' }
  const { instanceID = '', superseded } = { ...answer, ...answer.data }
  return superseded ? { kind: 'overtaken' } : { kind: 'moved', instanceID: instanceID || (move.instanceId ?? '') }
}
