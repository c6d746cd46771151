import type { ExclusiveCommand } from '../../bridge/events.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'
import { showError, showTask } from '../utils/toast.ts'

/** A launch of many encrypted models may well take this long. */
const PATIENCE_MS = 45_000

let waiting: ReturnType<typeof setTimeout> | undefined
let takeBack: (() => void) | undefined

/** One piece of work has VTube Studio to itself, and everything else waits. If it hangs, the user can end it. */
apiService.onExclusiveCommand(command => {
  clearTimeout(waiting)
  takeBack?.()
  takeBack = undefined
  if (command) waiting = setTimeout(() => offerEnd(command), command.startedAt + PATIENCE_MS - Date.now())
})

function offerEnd({ id }: ExclusiveCommand): void {
  const end = async () => {
    const answer = await apiService.endExclusiveCommand(id)
    if (!answer.success) showError(answer.error || i18n.t('work.cannotEnd'))
  }
  takeBack = showTask(() => i18n.t('work.takesLong'), { text: () => i18n.t('work.end'), run: end })
}
