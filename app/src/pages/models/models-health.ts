import { showMessageBox } from '../../components/message-box.ts'
import { apiService } from '../../services/api-service.ts'
import { i18n } from '../../services/i18n.ts'
import { isVtsClosed } from '../../services/late-answer.ts'
import { raiseWindow } from '../../utils/raise-window.ts'
import type { ModelsPage } from './models-page.ts'

export type Timer = ReturnType<typeof setTimeout>

const firstCheckDelayMs = 30_000
const checkIntervalMs = 15_000
const maxMisses = 2

type WatchingPage = Pick<
  ModelsPage,
  'vtsPath' | '_vfsHealthCheckDelayTimer' | '_vfsHealthCheckTimer' | '_vfsHealthCheckWarned' | '_vfsHealthCheckInFlight'
>

/**
 * Checks every 15 s after a launch whether the virtual drive is still there. VTube Studio can't read encrypted models
 * without it.
 */
export function startVfsHealthCheck(page: WatchingPage, driveLetter: string): void {
  stopVfsHealthCheck(page)
  page._vfsHealthCheckWarned = false
  console.log(`[VFS Health] checks of ${driveLetter}: begin in 30 s`)
  page._vfsHealthCheckDelayTimer = setTimeout(() => {
    page._vfsHealthCheckDelayTimer = null
    const timer = setInterval(() => check(page, watch), checkIntervalMs)
    const watch = { driveLetter, folder: page.vtsPath ?? '', timer, misses: 0 }
    page._vfsHealthCheckTimer = watch.timer
  }, firstCheckDelayMs)
}

export function stopVfsHealthCheck(page: WatchingPage): void {
  clearTimeout(page._vfsHealthCheckDelayTimer ?? undefined)
  clearInterval(page._vfsHealthCheckTimer ?? undefined)
  page._vfsHealthCheckDelayTimer = null
  page._vfsHealthCheckTimer = null
}

interface Watch {
  readonly driveLetter: string
  /** Folder of the VTube Studio that reads models from the drive. Another VTube Studio may run without it. */
  readonly folder: string
  readonly timer: Timer
  misses: number
}

/** Skips this check if the last one still runs. An answer is ignored if the watch has ended meanwhile. */
async function check(page: WatchingPage, watch: Watch): Promise<void> {
  if (page._vfsHealthCheckInFlight) return
  page._vfsHealthCheckInFlight = true
  try {
    const state = await stateOf(watch)
    if (page._vfsHealthCheckTimer === watch.timer) applyDriveState(page, watch, state)
  } catch (error) {
    console.error('[VFS Health]', error)
  } finally {
    page._vfsHealthCheckInFlight = false
  }
}

function applyDriveState(page: WatchingPage, watch: Watch, state: DriveState): void {
  if (state === 'present') {
    watch.misses = 0
  } else if (state === 'released') {
    console.log('[VFS Health] VTube Studio was closed, and the drive with it')
    stopVfsHealthCheck(page)
  } else {
    watch.misses += 1
    console.warn(`[VFS Health] ${watch.driveLetter}: is missing, ${watch.misses} of ${maxMisses}`)
    if (watch.misses < maxMisses) return
    page._vfsHealthCheckWarned = true
    stopVfsHealthCheck(page)
    void modelsShowVfsDriveDropWarning(watch.driveLetter)
  }
}

/** `released`: the drive was removed because VTube Studio was closed. */
type DriveState = 'present' | 'released' | 'missing'

async function stateOf({ driveLetter, folder }: Watch): Promise<DriveState> {
  const { exists } = await apiService.checkDriveExists(driveLetter)
  if (exists) return 'present'
  return (await isVtsClosed(folder)) ? 'released' : 'missing'
}

export async function modelsShowVfsDriveDropWarning(driveLetter: string): Promise<void> {
  void raiseWindow()
  await showMessageBox({ text: i18n.t('models.driveLost', { letter: driveLetter }) })
}
