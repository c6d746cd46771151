import { isRecord } from '../../../../shared/records.ts'
import { payloadOf } from '../../../../shared/results.ts'
import { showMessageBox } from '../../components/message-box.ts'
import { features } from '../../config/features.ts'
import { raiseWindow } from '../../utils/raise-window.ts'
import type { ModelsPage } from './models-page.ts'

export type Timer = ReturnType<typeof setTimeout>

const firstWait = 30_000
const period = 15_000
const missesForWarning = 2

type WatchingPage = Pick<
  ModelsPage,
  '_vfsHealthCheckDelayTimer' | '_vfsHealthCheckTimer' | '_vfsHealthCheckWarned' | '_vfsHealthCheckInFlight'
>

/** Watches the virtual drive after a launch. VTube Studio cannot read encrypted models without it. */
export function startVfsHealthCheck(page: WatchingPage, driveLetter: string): void {
  stopVfsHealthCheck(page)
  page._vfsHealthCheckWarned = false
  console.log(`[VFS Health] checks of ${driveLetter}: begin in 30 s`)
  page._vfsHealthCheckDelayTimer = setTimeout(() => {
    page._vfsHealthCheckDelayTimer = null
    const watch = { driveLetter, timer: setInterval(() => check(page, watch), period), misses: 0 }
    page._vfsHealthCheckTimer = watch.timer
  }, firstWait)
}

export function stopVfsHealthCheck(page: WatchingPage): void {
  clearTimeout(page._vfsHealthCheckDelayTimer ?? undefined)
  clearInterval(page._vfsHealthCheckTimer ?? undefined)
  page._vfsHealthCheckDelayTimer = null
  page._vfsHealthCheckTimer = null
}

interface Watch {
  readonly driveLetter: string
  readonly timer: Timer
  misses: number
}

/** One at a time. The answers count only for a watch that still runs. */
async function check(page: WatchingPage, watch: Watch): Promise<void> {
  if (page._vfsHealthCheckInFlight) return
  page._vfsHealthCheckInFlight = true
  try {
    const state = await stateOf(watch.driveLetter)
    if (page._vfsHealthCheckTimer === watch.timer) follow(page, watch, state)
  } catch (error) {
    console.error('[VFS Health]', error)
  } finally {
    page._vfsHealthCheckInFlight = false
  }
}

function follow(page: WatchingPage, watch: Watch, state: DriveState): void {
  if (state === 'present') {
    watch.misses = 0
  } else if (state === 'released') {
    console.log('[VFS Health] VTube Studio was closed, and the drive with it')
    stopVfsHealthCheck(page)
  } else {
    watch.misses += 1
    console.warn(`[VFS Health] ${watch.driveLetter}: is missing, ${watch.misses} of ${missesForWarning}`)
    if (watch.misses < missesForWarning) return
    page._vfsHealthCheckWarned = true
    stopVfsHealthCheck(page)
    void modelsShowVfsDriveDropWarning(watch.driveLetter)
  }
}

/** `released`: gone together with VTube Studio, as it should be. */
type DriveState = 'present' | 'released' | 'missing'

async function stateOf(driveLetter: string): Promise<DriveState> {
  const { exists } = await launcher.checkDriveExists(driveLetter)
  if (exists) return 'present'
  const answer: unknown = await launcher.checkVtsRunning()
  const state = payloadOf(answer)
  const isKnown = isRecord(answer) && answer.success !== false && state.success !== false
  return isKnown && state.vts_running === false ? 'released' : 'missing'
}

/** The text follows the edition, not the chosen language. */
export async function modelsShowVfsDriveDropWarning(driveLetter: string): Promise<void> {
  const lines = features.isCN() ? chineseWarning(driveLetter) : englishWarning(driveLetter)
  void raiseWindow()
  await showMessageBox({ text: lines.join('\n') })
}

function chineseWarning(letter: string): string[] {
  return [
    `⚠️ 虚拟硬盘 ${letter}: 似乎已掉线`,
    '',
    `请打开"我的电脑"检查是否存在 ${letter}: 盘。`,
    '',
    '如果没有，说明虚拟硬盘启动失败或已断开，VTS中的加密模型将无法正常使用。',
    '',
    '建议：',
    '• 重新启动模型',
    '• 如果问题反复出现，请在「设置」中选择「使用V1启动器」，V1版本更稳定',
  ]
}

function englishWarning(letter: string): string[] {
  return [
    `⚠️ Virtual drive ${letter}: appears to be disconnected`,
    '',
    `Please open "My Computer" and check if drive ${letter}: exists.`,
    '',
    'If not, the virtual drive has failed or disconnected, and encrypted models in VTS will not work properly.',
    '',
    'Suggestions:',
    '• Restart models',
    '• If this keeps happening, go to Settings and use "V1 Launcher" for better stability',
  ]
}

export const modelsHealth = { modelsShowVfsDriveDropWarning }
Object.assign(globalThis, { modelsHealth })
