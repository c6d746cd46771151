import { inLanguage, type Text } from '../../../shared/text.ts'

/** Texts that the user reads while the V1 launcher is installed. */
export function switchTexts(language: keyof Text) {
  return inLanguage(texts, language)
}

export type SwitchTexts = ReturnType<typeof switchTexts>

const texts = {
  noFolder: { zh: 'VTS路径未设置', en: 'VTS path not set', ja: 'VTube Studio のフォルダーが設定されていません' },
  wrongFolder: { zh: 'VTS路径无效', en: 'VTS path is invalid', ja: 'VTube Studio のフォルダーが無効です' },
  noAddress: {
    zh: '无法获取V1启动器下载链接',
    en: 'Failed to get V1 launcher download URL',
    ja: 'V1 ランチャーのダウンロード先を取得できませんでした',
  },
  damaged: {
    zh: '下载的文件不完整或已损坏',
    en: 'the downloaded file is incomplete or damaged',
    ja: 'ダウンロードしたファイルが不完全か、破損しています',
  },
  notSigned: {
    zh: '下载的文件没有官方签名',
    en: 'the downloaded file is not signed by its maker',
    ja: 'ダウンロードしたファイルに正規の署名がありません',
  },
  diskFull: { zh: '磁盘空间不足', en: 'the disk is full', ja: 'ディスクの空き容量がありません' },
  folderRefused: {
    zh: '无法写入 VTube Studio 文件夹',
    en: 'nothing can be written to the VTube Studio folder',
    ja: 'VTube Studio のフォルダーに書き込めません',
  },
  noRelease: {
    zh: '下载服务器目前没有提供可用的版本',
    en: 'the download server has no version to offer at the moment',
    ja: '現在ダウンロードできるバージョンがありません',
  },
  unreachable: {
    zh: '无法连接 V1 启动器的下载服务器。请检查网络后重试。也可以继续使用当前启动器：重新启动模型即可。',
    en: 'The V1 launcher could not be downloaded. Check your internet connection and try again. You can also stay with this launcher: just launch your model again.',
    ja: 'V1 ランチャーをダウンロードできませんでした。インターネット接続を確認して、もう一度お試しください。このランチャーを使い続ける場合は、モデルを起動し直してください。',
  },
  looking: { zh: '正在获取下载链接...', en: 'Getting download URL...', ja: 'ダウンロード先を確認しています...' },
  downloading: {
    zh: '正在下载V1启动器...',
    en: 'Downloading V1 launcher...',
    ja: 'V1 ランチャーをダウンロードしています...',
  },
  starting: {
    zh: '下载完成，正在启动...',
    en: 'Download complete, launching...',
    ja: 'ダウンロード完了。起動しています...',
  },
  done: { zh: '切换成功', en: 'Switch Successful', ja: '切り替えました' },
  failed: {
    zh: (reason: string) => `V1 启动器未能安装：${reason}。请稍后重试，或继续使用当前启动器。`,
    en: (reason: string) =>
      `The V1 launcher could not be installed: ${reason}. Try again later, or stay with this launcher.`,
    ja: (reason: string) =>
      `V1 ランチャーをインストールできませんでした：${reason}。しばらくしてから試すか、このランチャーを使い続けてください。`,
  },
  notStarted: {
    zh: 'V1 启动器已安装，但未能启动。请打开程序位置，手动启动它。',
    en: 'The V1 launcher is installed, but did not start. Open the program folder and start it there.',
    ja: 'V1 ランチャーをインストールしましたが、起動できませんでした。プログラムの場所を開いて、手動で起動してください。',
  },
  notReplaced: {
    zh: (program: string) => `无法替换 VTube Studio 文件夹中的 ${program}，它可能正在运行`,
    en: (program: string) => `${program} in the VTube Studio folder can't be replaced, perhaps because it is running`,
    ja: (program: string) => `VTube Studio フォルダーの ${program} を置き換えられません。実行中の可能性があります`,
  },
  driveInUse: {
    zh: (letter: string) => `虚拟盘 ${letter}: 仍在使用中，已取消下载 V1。请先重置全部模型并等待虚拟盘卸载。`,
    en: (letter: string) =>
      `Virtual drive ${letter}: is still active. Reset all models and wait for it to unmount before downloading V1.`,
    ja: (letter: string) =>
      `仮想ドライブ ${letter}: はまだ使用中です。すべてのモデルをリセットし、ドライブの解除を待ってから V1 をダウンロードしてください。`,
  },
  percent: {
    zh: (percent: number) => `正在下载... ${percent}%`,
    en: (percent: number) => `Downloading... ${percent}%`,
    ja: (percent: number) => `ダウンロード中... ${percent}%`,
  },
  /** Paragraphs of the message box at the end. */
  started: {
    zh: (program: string) => [
      'V1启动器已启动。',
      `程序位置：${program}`,
      'V1 会自动创建桌面快捷方式。使用前请关闭 VTube Studio 内的弹窗，并同意它的 API 请求。',
    ],
    en: (program: string) => [
      'V1 launcher started.',
      `Program: ${program}`,
      'V1 creates its own desktop shortcut. Close any VTube Studio dialogs and approve its API request before use.',
    ],
    ja: (program: string) => [
      'V1 ランチャーを起動しました。',
      `プログラムの場所：${program}`,
      'V1 がデスクトップにショートカットを作成します。使用前に VTube Studio のダイアログを閉じ、API の使用を許可してください。',
    ],
  },
}
