/*
 * Turns a short reason such as `links_refused` into the failure that tells the user why the
 * virtual drive can't be used. `driveFailure` looks the reason up in a table of texts and
 * suggestions in three languages, puts the drive letter before the text, and hands the reason on
 * in the details. Its callers in `drive.ts` throw what it returns; nothing is thrown here.
 */
import path from 'node:path'
import { type Text, textMembers } from '../../shared/text.ts'
import { type ActionFailure, failureWithCode } from '../failures.ts'
import { resourcesFolder } from './program.ts'

/**
 * Describes for the user why the virtual drive can't be used. For reasons that begin with `dokan_` the page offers to
 * install or remove the driver.
 */
export function driveFailure(reason: string, letter: string): ActionFailure {
  // A reason without an entry falls back to the general text: `drive_start_failed`, for one, is
  // not in the table.
  const { text, suggestion } = failureTexts[reason] ?? startFailed
  // Only the text gets the letter, as in "Q: the virtual drive did not start". The English texts
  // therefore begin in lower case, while suggestions are whole sentences.
  const withLetter = ({ zh, en, ja }: Text): Text => ({
    zh: `${letter}: ${zh}`,
    en: `${letter}: ${en}`,
    ja: `${letter}: ${ja}`,
  })
  // The prefix alone decides, even for a reason that the table lacks. `dokan_reboot_required`
  // gives `DOKAN_RUNTIME_NOT_READY` and the path of the setup program; `links_refused` gives
  // `VFS_START_FAILED` without `dokan_setup`, since spreading `false` adds nothing.
  const isDriver = reason.startsWith('dokan_')
  return failureWithCode(isDriver ? 'DOKAN_RUNTIME_NOT_READY' : 'VFS_START_FAILED', withLetter(text), {
    reason,
    ...textMembers('suggestion', suggestion),
    ...(isDriver && { dokan_setup: path.join(resourcesFolder(), 'DokanSetup.exe') }),
  })
}

interface FailureText {
  readonly text: Text
  readonly suggestion: Text
}

/**
 * Must stand above `startFailed` and the table, which read it while the module loads.
 */
const restart: Text = {
  zh: '请重新启动电脑后再试一次。',
  en: 'Restart the computer and try again.',
  ja: 'パソコンを再起動してから、もう一度お試しください。',
}

const startFailed: FailureText = {
  text: { zh: '虚拟盘未能启动', en: 'the virtual drive did not start', ja: '仮想ドライブを起動できませんでした' },
  suggestion: restart,
}

const incompatible: FailureText = {
  text: {
    zh: '虚拟盘驱动版本不兼容',
    en: 'the installed driver of the virtual drive does not fit',
    ja: '仮想ドライブのドライバーのバージョンが対応していません',
  },
  suggestion: {
    zh: '请卸载旧驱动并重新启动电脑。',
    en: 'Remove the old driver and restart the computer.',
    ja: '古いドライバーを削除して、パソコンを再起動してください。',
  },
}

/**
 * Keys are the reasons as callers pass them, so renaming one here alone silently brings up the
 * general text.
 */
const failureTexts: Readonly<Record<string, FailureText>> = {
  drive_letter_in_use: {
    text: {
      zh: '该盘符已被其他磁盘占用',
      en: 'this letter belongs to another drive',
      ja: 'このドライブ文字は使用中です',
    },
    suggestion: {
      zh: '请在设置中选择其他盘符，或移除占用该盘符的磁盘。',
      en: 'Choose another letter in the settings, or remove the drive that uses it.',
      ja: '設定で別のドライブ文字を選ぶか、使用中のドライブを取り外してください。',
    },
  },
  used_by_other_vts: {
    text: {
      zh: '另一个正在运行的 VTube Studio 正通过该盘符使用加密模型',
      en: 'another running VTube Studio has its encrypted models on this drive',
      ja: '起動中の別の VTube Studio が、このドライブの暗号化モデルを使用しています',
    },
    suggestion: {
      zh: '请关闭该 VTube Studio，或在设置中选择其他盘符。',
      en: 'Close that VTube Studio, or choose another letter in the settings.',
      ja: 'その VTube Studio を終了するか、設定で別のドライブ文字を選んでください。',
    },
  },
  links_refused: {
    text: {
      zh: '无法在 VTube Studio 的模型文件夹中创建链接',
      en: "links cannot be made in VTube Studio's model folder",
      ja: 'VTube Studio のモデルフォルダーにリンクを作成できません',
    },
    suggestion: {
      zh: '请检查该文件夹的写入权限，或启用慢速模式。',
      en: 'Check that the folder may be written to, or turn on Slow Mode.',
      ja: 'フォルダーの書き込み権限を確認するか、低速モードを有効にしてください。',
    },
  },
  dokan_not_installed: {
    text: {
      zh: '未安装虚拟盘驱动',
      en: 'the driver of the virtual drive is missing',
      ja: '仮想ドライブのドライバーがありません',
    },
    suggestion: { zh: '请安装驱动。', en: 'Install the driver.', ja: 'ドライバーをインストールしてください。' },
  },
  dokan_incompatible: incompatible,
  dokan_version_incompatible: incompatible,
  dokan_reboot_required: {
    text: {
      zh: '虚拟盘驱动需要重启 Windows 后才能使用',
      en: 'the driver of the virtual drive waits for a restart of Windows',
      ja: '仮想ドライブのドライバーは Windows の再起動を待っています',
    },
    suggestion: restart,
  },
}
