/*
 * Turns progress messages into text in the user's language. A message with a key is looked up
 * directly; one without is matched against known Chinese texts to find its key, first by parts and
 * then as a whole. A message that matches nothing goes through `inUserLanguage` instead, so new
 * backend texts still reach the user.
 */
import type { ProgressMessage } from '../../bridge/events.ts'
import { i18n, type TextParameters } from '../services/i18n.ts'
import { inUserLanguage } from '../services/user-language.ts'

/** Key of the step in which VTube Studio asks its user to let the launcher in. */
export const permissionAsked = 'progress.permissionAsked'

/** Returns what the backend does now, in the user's language. */
export function progressText({ key, message }: Pick<ProgressMessage, 'key' | 'message'>): string {
  // An empty key counts as no key, and the message itself is then translated.
  return key ? i18n.t(key) : translateProgressMessage(message)
}

/** Translates the Chinese progress text of another backend program, which sends no key, into the user's language. */
export function translateProgressMessage(message: string | null | undefined): string {
  if (!message) return ''
  // The type rules this out, but `page-names.ts` also publishes the function on `globalThis`,
  // where callers are not type-checked. Without this line, `includes` would throw on a number.
  if (typeof message !== 'string') return message
  const text = textFor(message)
  if (!text) return inUserLanguage(message)
  const translated = i18n.t(text.key, text.parameters)
  // A result equal to the key is taken to mean that there is no such text, so the original message
  // is shown rather than a key.
  return translated === text.key ? message : translated
}

interface ProgressText {
  readonly key: string
  readonly parameters?: TextParameters
}

/**
 * Finds the key of a text. Texts that contain a name or a number are recognised by a part of them, before the complete
 * texts.
 */
function textFor(message: string): ProgressText | undefined {
  const has = (part: string) => message.includes(part)
  // The number stands between the two parts, as in "请等待 20 秒", so both are tested separately.
  if (has('VTS正在加载中') || (has('请等待') && has('秒'))) return { key: 'progress.startingVts' }
  if (has('等待 VTS API 就绪并加载模型')) {
    // "(12s)" at the end gives "12". Without a count the text still needs a number, so it gets
    // "0".
    const seconds = /等待 VTS API 就绪并加载模型\.\.\. \((\d+)s\)/.exec(message)?.[1] ?? '0'
    return { key: 'progress.waitingVtsApiModel', parameters: { seconds } }
  }
  if (has('从缓存加载')) return { key: 'progress.loadingFromCache' }
  if (has('解密')) return { key: 'progress.decryptingDat' }
  if (has('等待VTS启动')) return { key: 'progress.startingVts' }
  if (has('尝试加载模型')) return { key: 'progress.loadingModel' }
  // Neither part contains the other, since "已" stands directly before "切换" only in the second, so
  // both tests are needed.
  if (has('已启动并切换到模型') || has('已切换到模型')) return { key: 'progress.success' }
  // This lookup is exact: a different space or punctuation mark makes it miss.
  const key = wholeTexts.get(message)
  return key ? { key } : undefined
}

/**
 * Several messages may share a key. An entry that contains one of the parts tested in `textFor`
 * would never be reached, because those tests come first.
 */
const wholeTexts: ReadonlyMap<string, string> = new Map([
  ['扫描DAT文件...', 'progress.scanningDat'],
  ['准备扫描模型...', 'progress.scanningModels'],
  ['验证文件完整性...', 'progress.validatingFiles'],
  ['清理旧版本模型...', 'progress.cleaningOldModels'],
  ['准备模型文件...', 'progress.preparingModelFiles'],
  ['启动虚拟文件系统...', 'progress.startingVfs'],
  ['创建符号链接...', 'progress.creatingSymlinks'],
  ['等待文件系统就绪...', 'progress.waitingFileSystem'],
  ['启动VTube Studio...', 'progress.startingVts'],
  ['正在启动 VTube Studio...', 'progress.startingVts'],
  ['未检测到加密模型，正在直接启动 VTube Studio...', 'progress.startingVts'],
  ['启动完成！', 'progress.launchComplete'],
  ['准备完成！', 'progress.prepareComplete'],
  ['准备中...', 'progress.preparing'],
  ['准备启动...', 'progress.preparing'],
  ['检查VTS状态...', 'progress.preparing'],
  ['检查 VTS API 状态...', 'progress.checkingVtsApi'],
  ['检查 VTube Studio 配置...', 'progress.checkingVtsConfig'],
  ['VTube Studio 配置已修正，正在重启...', 'progress.vtsConfigFixedRestarting'],
  ['检测到 VTube Studio 正在预热，继续等待 API...', 'progress.vtsWarmingWaitApi'],
  ['VTube Studio 配置已更新，等待 API 生效...', 'progress.vtsConfigUpdatedWaitingApi'],
  ['VTube Studio 已运行，检查 API 状态...', 'progress.vtsRunningCheckingApi'],
  ['VTube Studio 已就绪，等待模型切换...', 'progress.vtsReadyWaitingModelSwitch'],
  ['检查模型是否已加载...', 'progress.loadingModel'],
  ['模型未加载，重启 VTS...', 'progress.startingVts'],
  ['启动模型...', 'progress.loadingModel'],
  ['正在启动模型...', 'progress.loadingModel'],
  ['准备启动加密模型...', 'progress.preparingEncryptedModel'],
  ['尝试直接切换模型...', 'progress.switchingModelDirect'],
  ['正在准备加密模型和受保护素材...', 'progress.preparingEncryptedRuntime'],
  ['目标未就绪，正在准备加密模型和受保护素材链路...', 'progress.targetNotReadyPreparingRuntime'],
  ['加密链路已准备，正在切换目标模型...', 'progress.encryptedRuntimeReadySwitching'],
  ['等待 VTS 完全就绪并切换目标加密模型...', 'progress.waitingEncryptedModelSwitch'],
  ['检测到模型未进入 VTS 列表，自动重试启动链路...', 'progress.modelNotInVtsRetrying'],
  ['正在重置模型缓存...', 'progress.resettingModel'],
  ['重置完成！', 'progress.resetComplete'],
  ['重置中...', 'progress.resettingModel'],
])
