import path from 'node:path'
import { errorText } from '../../app/shared/results.ts'
import type { CommandResult } from '../command.ts'
import { failureOf } from '../vts/errors.ts'
import { resourcesFolder } from './program.ts'

/** What the user reads, in all languages of the interface. */
export interface Text {
  readonly zh: string
  readonly en: string
  readonly ja: string
}

/** Ends a runtime command with a result of its own. */
export class RuntimeFailure extends Error {
  readonly result: CommandResult

  constructor(code: string, text: Text, members: Readonly<Record<string, unknown>> = {}) {
    super(text.en)
    this.result = { success: false, code, ...errorIn(text), message: text.en, ...members }
  }
}

export function errorIn({ zh, en, ja }: Text) {
  return { error: zh, error_en: en, error_ja: ja }
}

/** The result of an operation; whatever goes wrong on the way becomes a record with a reason. */
export async function resultOf(operation: () => Promise<CommandResult>): Promise<CommandResult> {
  try {
    return await operation()
  } catch (error) {
    if (error instanceof RuntimeFailure) return error.result
    return failureOf(error) ?? { success: false, code: 'RUNTIME_FAILED', error: errorText(error) }
  }
}

/** Reasons that come from a drive driver are known to the page, which then offers to install or remove it. */
export function driveFailure(reason: string, letter: string): RuntimeFailure {
  const text = driveTexts[reason] ?? driveTexts.drive_start_failed
  const suggestion = reason === 'drive_letter_in_use' ? otherLetter : anotherTry
  return new RuntimeFailure(
    reason.startsWith('dokan_') ? 'DOKAN_RUNTIME_NOT_READY' : 'VFS_START_FAILED',
    text(letter),
    {
      reason,
      suggestion: suggestion.zh,
      suggestion_en: suggestion.en,
      suggestion_ja: suggestion.ja,
      ...(reason.startsWith('dokan_') && { dokan_setup: path.join(resourcesFolder(), 'DokanSetup.exe') }),
    },
  )
}

const driveTexts: Readonly<Record<string, (letter: string) => Text>> & {
  drive_start_failed: (letter: string) => Text
} = {
  drive_start_failed: letter => ({
    zh: `虚拟盘 ${letter}: 未能启动`,
    en: `The virtual drive ${letter}: could not be started`,
    ja: `仮想ドライブ ${letter}: を起動できませんでした`,
  }),
  drive_letter_in_use: letter => ({
    zh: `盘符 ${letter}: 已被其他磁盘占用`,
    en: `The letter ${letter}: belongs to another drive`,
    ja: `ドライブ文字 ${letter}: は別のドライブが使用しています`,
  }),
  dokan_not_installed: () => ({
    zh: '未安装虚拟盘驱动',
    en: 'The driver of the virtual drive is not installed',
    ja: '仮想ドライブのドライバーがインストールされていません',
  }),
  dokan_incompatible: () => incompatible,
  dokan_version_incompatible: () => incompatible,
  dokan_reboot_required: () => ({
    zh: '虚拟盘驱动需要重启 Windows 后才能使用',
    en: 'The driver of the virtual drive needs a restart of Windows',
    ja: '仮想ドライブのドライバーを使うには Windows の再起動が必要です',
  }),
}

const incompatible: Text = {
  zh: '虚拟盘驱动版本不兼容',
  en: 'The installed driver of the virtual drive does not fit',
  ja: 'インストール済みの仮想ドライブのドライバーは対応していません',
}

const otherLetter: Text = {
  zh: '请在设置中选择其他盘符，或移除占用该盘符的磁盘。',
  en: 'Choose another letter in the settings, or remove the drive that uses it.',
  ja: '設定で別のドライブ文字を選ぶか、使用中のドライブを取り外してください。',
}

const anotherTry: Text = {
  zh: '请重新启动电脑后再试一次。',
  en: 'Restart the computer and try again.',
  ja: 'パソコンを再起動してから、もう一度お試しください。',
}
