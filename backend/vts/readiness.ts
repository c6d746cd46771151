import type { ProcessIdentity } from '../../platform/processes.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { inBoth } from '../../shared/text.ts'
import type { Progress } from '../command.ts'
import { type FailureText, failed, texts } from './errors.ts'
import {
  closeProgram,
  type Installation,
  isApiSwitchedOn,
  pluginPort,
  runningProgram,
  startProgram,
  switchApiOn,
} from './installation.ts'
import { forgetRefusal, forgetWithdrawal } from './permission.ts'
import { LiveSession } from './session.ts'

export interface ReadinessOptions {
  readonly throughSteam: boolean
  /** A running VTube Studio that lets no plugins in stays as it is: it may be on air, and its user is to be asked first. */
  readonly keepsOpen?: boolean
  progress(progress: Progress): void
  log(text: string): void
}

/** How long VTube Studio may take from its start to the first answer. */
const patience = 120_000
/** It may start itself anew. Away for longer, it has been closed or has crashed. */
const longestAbsence = 15_000

/** Starts VTube Studio when it is closed, and waits until it answers and the user has let us in. */
export async function makeReady(installation: Installation, options: ReadinessOptions): Promise<AnyAnswer> {
  await forgetRefusal(installation.folder)
  const session = new LiveSession(installation, options.log)
  try {
    options.progress({ message: '检查VTS状态...' })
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
  options.progress({ message: '检查 VTube Studio 配置...' })
  if ((await isApiSwitchedOn(installation)) === false) await switchApiOn(installation)
  options.progress({ message: '正在启动 VTube Studio...' })
  await startProgram(installation, options.throughSteam, others)
}

async function waitForAnswer(
  session: LiveSession,
  installation: Installation,
  options: ReadinessOptions,
): Promise<AnyAnswer> {
  let deadline = Date.now() + patience
  // Steam may first have to start, and to bring VTube Studio up to date
  const hasCome = async () => !options.throughSteam || (await runningProgram(installation)) !== null
  let lastSeen = (await hasCome()) ? Date.now() : deadline
  let isRestarted = false
  let isTold = false
  options.progress({ message: '检查 VTS API 状态...' })
  while (!(await session.connected(1000))) {
    if (session.state === 'refused') {
      if (await forgetWithdrawal(installation.folder)) continue
      return failure('VTS_PERMISSION_REFUSED', texts.permissionRefused)
    }
    // The question stays open until the user has seen it.
    if (session.state === 'asking') {
      if (!isTold) options.progress({ message: inBoth(texts.permissionAsked) })
      isTold = true
      continue
    }
    // Closed in place of an answer
    if (session.hasAsked && !(await runningProgram(installation))) return failure('VTS_API_NOT_READY', notReady)
    if (!isRestarted && (await needsRestart(installation))) {
      if (options.keepsOpen) return failure('VTS_API_OFF', notReady)
      options.progress({ message: 'VTube Studio 配置已修正，正在重启...' })
      const others = await closeProgram(installation, await pluginPort(installation))
      await start(installation, options, others)
      isRestarted = true
      deadline = Date.now() + patience
      lastSeen = (await hasCome()) ? Date.now() : deadline
    }
    if (await runningProgram(installation)) lastSeen = Date.now()
    if (Date.now() > Math.min(deadline, lastSeen + longestAbsence)) return failure('VTS_API_NOT_READY', notReady)
  }
  return { success: true }
}

/** Callers of commands choose the language themselves. */
function failure(code: string, text: FailureText): AnyAnswer {
  return failed(text, { code, error: text.zh })
}

const notReady = {
  zh: 'VTube Studio 的插件接口没有响应。请确认 VTube Studio 已打开，并在其设置中启用“允许插件 API 访问”',
  en: 'VTube Studio does not answer. Make sure that it is open and that "Allow Plugin API access" is on in its settings',
  ja: 'VTube Studio が応答しません。起動していることと、設定の「プラグイン API のアクセスを許可」がオンになっていることを確認してください',
}

/** It runs with the API off, as every new installation does. One that has just started may still open its port. */
async function needsRestart(installation: Installation): Promise<boolean> {
  const isOn = await isApiSwitchedOn(installation)
  if (isOn) return false
  const running = await runningProgram(installation)
  return running !== null && Date.now() - running.startedAt > (isOn === false ? 5000 : 20_000)
}
