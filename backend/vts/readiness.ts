import type { ProcessIdentity } from '../../platform/processes.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { chineseAndEnglish } from '../../shared/text.ts'
import type { Progress, Step } from '../command.ts'
import { failureWithCode } from '../failures.ts'
import { texts } from './errors.ts'
import {
  apiSwitch,
  closeProgram,
  type Installation,
  pluginPort,
  runningProgram,
  startProgram,
  switchApiOn,
} from './installation.ts'
import { forgetRefusal, forgetWithdrawal } from './permission.ts'
import { LiveSession } from './session.ts'

export interface ReadinessOptions {
  readonly throughSteam: boolean
  /**
   * True when a running VTube Studio must not be restarted to switch its API on: it may be on air, so the user is asked
   * first.
   */
  readonly keepsOpen?: boolean
  progress(progress: Progress): void
  log(text: string): void
}

/** Time limit for the first answer after VTube Studio was started. */
const firstAnswerTimeoutMs = 120_000
/** VTube Studio may restart itself. After this time without a process it counts as closed. */
const maxAbsenceMs = 15_000

/** Starts VTube Studio if necessary, and waits until the launcher is connected and the user has let it in. */
export async function makeReady(installation: Installation, options: ReadinessOptions): Promise<AnyAnswer> {
  await forgetRefusal(installation.folder)
  const session = new LiveSession(installation, options.log)
  try {
    options.progress({ key: 'progress.preparing', message: '检查VTS状态...' })
    if (!(await runningProgram(installation))) await start(installation, options)
    return await waitForAnswer(session, installation, options)
  } finally {
    session.close()
  }
}

async function start(
  installation: Installation,
  options: ReadinessOptions,
  others: readonly ProcessIdentity[] = [],
): Promise<void> {
  options.progress({ key: 'progress.checkingVtsConfig', message: '检查 VTube Studio 配置...' })
  try {
    if ((await apiSwitch(installation)) === 'off') await switchApiOn(installation)
  } finally {
    // Start it even if its configuration can't be changed: it may have been closed for this
    options.progress({ key: 'progress.startingVts', message: '正在启动 VTube Studio...' })
    await startProgram(installation, options.throughSteam, others)
  }
}

async function waitForAnswer(
  session: LiveSession,
  installation: Installation,
  options: ReadinessOptions,
): Promise<AnyAnswer> {
  let deadline = Date.now() + firstAnswerTimeoutMs
  // With `throughSteam`, Steam may first have to start and to update VTube Studio
  const hasStarted = async () => !options.throughSteam || (await runningProgram(installation)) !== null
  let lastSeen = (await hasStarted()) ? Date.now() : deadline
  let isRestarted = false
  let isReported = false
  options.progress({ key: 'progress.checkingVtsApi', message: '检查 VTS API 状态...' })
  while (!(await session.connected(1000))) {
    if (session.state === 'refused') {
      if (await forgetWithdrawal(installation.folder)) continue
      return failureWithCode('VTS_PERMISSION_REFUSED', texts.permissionRefused).result
    }
    // VTube Studio's question to the user has no time limit
    if (session.state === 'asking') {
      if (!isReported) options.progress(permissionAsked)
      isReported = true
      continue
    }
    // VTube Studio was closed instead of answering
    if (session.hasAsked && !(await runningProgram(installation))) return noAnswer
    if (!isRestarted && (await needsRestart(installation))) {
      if (options.keepsOpen) return failureWithCode('VTS_API_OFF', notReady).result
      options.progress({ key: 'progress.vtsConfigFixedRestarting', message: 'VTube Studio 配置已修正，正在重启...' })
      const others = await closeProgram(installation, await pluginPort(installation))
      await start(installation, options, others)
      isRestarted = true
      deadline = Date.now() + firstAnswerTimeoutMs
      lastSeen = (await hasStarted()) ? Date.now() : deadline
    }
    if (await runningProgram(installation)) lastSeen = Date.now()
    if (Date.now() > Math.min(deadline, lastSeen + maxAbsenceMs)) return noAnswer
  }
  return { success: true }
}

const permissionAsked: Step = {
  key: 'progress.permissionAsked',
  message: chineseAndEnglish(texts.permissionAsked),
}

const notReady = {
  zh: 'VTube Studio 的插件接口没有响应。请确认 VTube Studio 已打开，并在其设置中启用“允许插件 API 访问”',
  en: 'VTube Studio does not answer. Make sure that it is open and that "Allow Plugin API access" is on in its settings',
  ja: 'VTube Studio が応答しません。起動していることと、設定の「プラグイン API のアクセスを許可」がオンになっていることを確認してください',
}

const noAnswer = failureWithCode('VTS_API_NOT_READY', notReady).result

/**
 * True when VTube Studio runs with its API off, as after every new installation. Allows a new process some time to open
 * its port. False when the configuration can't be read: VTube Studio may be on air, with another port.
 */
async function needsRestart(installation: Installation): Promise<boolean> {
  const saved = await apiSwitch(installation)
  if (saved === 'on' || saved === 'unknown') return false
  const running = await runningProgram(installation)
  return running !== null && Date.now() - running.startedAt > (saved === 'off' ? 5000 : 20_000)
}
