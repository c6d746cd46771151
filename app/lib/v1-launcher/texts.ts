import type { Text } from '../../../shared/text.ts'

/** Texts that the user reads while the V1 launcher is installed. */
export interface SwitchTexts {
  readonly noFolder: string
  readonly wrongFolder: string
  readonly noAddress: string
  readonly damaged: string
  readonly notSigned: string
  readonly diskFull: string
  readonly folderRefused: string
  readonly noRelease: string
  readonly unreachable: string
  readonly looking: string
  readonly downloading: string
  readonly starting: string
  readonly done: string
  readonly notStarted: string
  failed(reason: string): string
  notReplaced(program: string): string
  driveInUse(letter: string): string
  percent(percent: number): string
  /** Paragraphs of the message box at the end. */
  started(program: string): readonly string[]
}

export const switchTexts: Readonly<Record<keyof Text, SwitchTexts>> = {
  zh: {
    noFolder: 'VTS路径未设置',
    wrongFolder: 'VTS路径无效',
    noAddress: '无法获取V1启动器下载链接',
    damaged: '下载的文件不完整或已损坏',
    notSigned: '下载的文件没有官方签名',
    diskFull: '磁盘空间不足',
    folderRefused: '无法写入 VTube Studio 文件夹',
    noRelease: '下载服务器目前没有提供可用的版本',
    unreachable: '无法连接 V1 启动器的下载服务器。请检查网络后重试。也可以继续使用当前启动器：重新启动模型即可。',
    looking: '正在获取下载链接...',
    downloading: '正在下载V1启动器...',
    starting: '下载完成，正在启动...',
    done: '切换成功',
    failed: reason => `V1 启动器未能安装：${reason}。请稍后重试，或继续使用当前启动器。`,
    notStarted: 'V1 启动器已安装，但未能启动。请打开程序位置，手动启动它。',
    notReplaced: program => `无法替换 VTube Studio 文件夹中的 ${program}，它可能正在运行`,
    driveInUse: letter => `虚拟盘 ${letter}: 仍在使用中，已取消下载 V1。请先重置全部模型并等待虚拟盘卸载。`,
    percent: percent => `正在下载... ${percent}%`,
    started: program => [
      'V1启动器已启动。',
      `程序位置：${program}`,
      'V1 会自动创建桌面快捷方式。使用前请关闭 VTube Studio 内的弹窗，并同意它的 API 请求。',
    ],
  },
  en: {
    noFolder: 'VTS path not set',
    wrongFolder: 'VTS path is invalid',
    noAddress: 'Failed to get V1 launcher download URL',
    damaged: 'the downloaded file is incomplete or damaged',
    notSigned: 'the downloaded file is not signed by its maker',
    diskFull: 'the disk is full',
    folderRefused: 'nothing can be written to the VTube Studio folder',
    noRelease: 'the download server has no version to offer at the moment',
    unreachable:
      'The V1 launcher could not be downloaded. Check your internet connection and try again. You can also stay with this launcher: just launch your model again.',
    looking: 'Getting download URL...',
    downloading: 'Downloading V1 launcher...',
    starting: 'Download complete, launching...',
    done: 'Switch Successful',
    failed: reason => `The V1 launcher could not be installed: ${reason}. Try again later, or stay with this launcher.`,
    notStarted: 'The V1 launcher is installed, but did not start. Open the program folder and start it there.',
    notReplaced: program => `${program} in the VTube Studio folder can't be replaced, perhaps because it is running`,
    driveInUse: letter =>
      `Virtual drive ${letter}: is still active. Reset all models and wait for it to unmount before downloading V1.`,
    percent: percent => `Downloading... ${percent}%`,
    started: program => [
      'V1 launcher started.',
      `Program: ${program}`,
      'V1 creates its own desktop shortcut. Close any VTube Studio dialogs and approve its API request before use.',
    ],
  },
  ja: {
    noFolder: 'VTube Studio のフォルダーが設定されていません',
    wrongFolder: 'VTube Studio のフォルダーが無効です',
    noAddress: 'V1 ランチャーのダウンロード先を取得できませんでした',
    damaged: 'ダウンロードしたファイルが不完全か、破損しています',
    notSigned: 'ダウンロードしたファイルに正規の署名がありません',
    diskFull: 'ディスクの空き容量がありません',
    folderRefused: 'VTube Studio のフォルダーに書き込めません',
    noRelease: '現在ダウンロードできるバージョンがありません',
    unreachable:
      'V1 ランチャーをダウンロードできませんでした。インターネット接続を確認して、もう一度お試しください。このランチャーを使い続ける場合は、モデルを起動し直してください。',
    looking: 'ダウンロード先を確認しています...',
    downloading: 'V1 ランチャーをダウンロードしています...',
    starting: 'ダウンロード完了。起動しています...',
    done: '切り替えました',
    failed: reason =>
      `V1 ランチャーをインストールできませんでした：${reason}。しばらくしてから試すか、このランチャーを使い続けてください。`,
    notStarted:
      'V1 ランチャーをインストールしましたが、起動できませんでした。プログラムの場所を開いて、手動で起動してください。',
    notReplaced: program => `VTube Studio フォルダーの ${program} を置き換えられません。実行中の可能性があります`,
    driveInUse: letter =>
      `仮想ドライブ ${letter}: はまだ使用中です。すべてのモデルをリセットし、ドライブの解除を待ってから V1 をダウンロードしてください。`,
    percent: percent => `ダウンロード中... ${percent}%`,
    started: program => [
      'V1 ランチャーを起動しました。',
      `プログラムの場所：${program}`,
      'V1 がデスクトップにショートカットを作成します。使用前に VTube Studio のダイアログを閉じ、API の使用を許可してください。',
    ],
  },
}
