import { Generation, type Run } from '../../../shared/async/generation.ts'
import { isRecord } from '../../../shared/records.ts'
import { payloadOf } from '../../../shared/results.ts'
import { features } from '../../config/features.ts'
import { showMessageBox } from './message-box.ts'

const firstWait = 30_000
const period = 15_000
const missesForWarning = 2

/** Watches the virtual drive after a launch. VTube Studio cannot read encrypted models without it. */
export class DriveWatch {
  readonly #watches = new Generation()
  #delay: ReturnType<typeof setTimeout> | undefined
  #repeat: ReturnType<typeof setInterval> | undefined
  #isChecking = false

  start(driveLetter: string): void {
    this.stop()
    const watch = { driveLetter, run: this.#watches.begin(), misses: 0 }
    console.log(`[VFS Health] checks of ${driveLetter}: begin in 30 s`)
    this.#delay = setTimeout(() => {
      this.#repeat = setInterval(() => this.#check(watch), period)
    }, firstWait)
  }

  stop(): void {
    this.#watches.cancel()
    clearTimeout(this.#delay)
    clearInterval(this.#repeat)
  }

  async #check(watch: Watch): Promise<void> {
    if (this.#isChecking) return
    this.#isChecking = true
    try {
      const state = await stateOf(watch.driveLetter)
      if (watch.run.current) this.#follow(watch, state)
    } catch (error) {
      console.error('[VFS Health]', error)
    } finally {
      this.#isChecking = false
    }
  }

  #follow(watch: Watch, state: DriveState): void {
    if (state === 'present') {
      watch.misses = 0
    } else if (state === 'released') {
      console.log('[VFS Health] VTube Studio was closed, and the drive with it')
      this.stop()
    } else {
      watch.misses += 1
      console.warn(`[VFS Health] ${watch.driveLetter}: is missing, ${watch.misses} of ${missesForWarning}`)
      if (watch.misses < missesForWarning) return
      this.stop()
      void modelsShowVfsDriveDropWarning(watch.driveLetter)
    }
  }
}

interface Watch {
  readonly driveLetter: string
  readonly run: Run
  misses: number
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
  launcher.flashWindow().catch(() => {})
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
