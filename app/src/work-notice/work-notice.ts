import type { ExclusiveCommand } from '../../bridge/events.ts'
import { apiService } from '../services/api-service.ts'
import { i18n } from '../services/i18n.ts'
import { showError, showTask } from '../utils/toast.ts'

/** Launching many encrypted models can take this long. */
const NOTICE_DELAY_MS = 45_000

let noticeTimer: ReturnType<typeof setTimeout> | undefined
let closeNotice: (() => void) | undefined

/** Some commands use VTube Studio exclusively, and all others wait. If one takes too long, the user can end it. */
apiService.onExclusiveCommand(command => {
  clearTimeout(noticeTimer)
  closeNotice?.()
  closeNotice = undefined
  if (command) noticeTimer = setTimeout(() => showNotice(command), command.startedAt + NOTICE_DELAY_MS - Date.now())
})

function showNotice({ id }: ExclusiveCommand): void {
  const endCommand = async () => {
    const answer = await apiService.endExclusiveCommand(id)
    if (!answer.success) showError(answer.error || i18n.t('work.cannotEnd'))
  }
  closeNotice = showTask(() => i18n.t('work.takesLong'), { text: () => i18n.t('work.end'), run: endCommand })
}
