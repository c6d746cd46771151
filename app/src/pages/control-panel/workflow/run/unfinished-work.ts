import { delay } from '../../../../../../shared/async/time-limit.ts'

/** What VTube Studio is still at, although its show may have been stopped. */
interface Work {
  readonly isOver: () => boolean
  readonly end: Promise<unknown>
}

const underWay = new Set<Work>()

/** How long it may hold up the next show. */
const patienceMs = 30_000

/** For work that no other show can begin beside: a model on its way, or half a folder. */
export async function asUnfinished<Result>(end: Promise<Result>, isOver: () => boolean): Promise<Result> {
  const work = { isOver, end }
  underWay.add(work)
  try {
    return await end
  } finally {
    underWay.delete(work)
  }
}

/** Settles when the stopped shows have left the stage. */
export async function stageIsLeft(): Promise<void> {
  const left = [...underWay].filter(({ isOver }) => isOver())
  if (left.length > 0) await Promise.race([Promise.allSettled(left.map(({ end }) => end)), delay(patienceMs)])
}
