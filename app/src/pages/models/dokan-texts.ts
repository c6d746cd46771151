/*
 * Holds one row of texts per language, which `guidanceFor` picks by language and hands on whole to
 * `repairDokan` and `showInstalledApps`, so that a dialog and the messages after its button share
 * one language. `satisfies` demands a row for each `Language` but does not compare the keys of the
 * rows; that check comes from `DokanText`, where a row is passed on. `{path}` is a literal
 * placeholder that this table does not fill in, so a translation has to keep it unchanged, as it
 * does the `\n` line breaks. The Dokan version is written out in these texts and again in
 * `repairDokan`, so both change together.
 */
import type { Language } from '../../config/features.ts'

/**
 * Texts about a virtual drive that didn't start, and about switching to the V1 launcher. They are not in `texts.json`,
 * because the global edition shows them in English and Japanese only.
 */
export const DOKAN_TEXT = {
  'zh-CN': {
    titleMissing: '需要安装 Dokan',
    missing:
      '未检测到 Dokan。启动器可以运行随包的官方 Dokan 2.3.1 安装程序。不会修改模型缓存、VTS 设置或 X 盘内容。安装完成后请重新点击启动；如果 Windows 要求重启，请先重启。',
    install: '安装 Dokan',
    titleOld: 'Dokan 版本不兼容',
    old: '检测到旧版或混装的 Dokan。启动器不会自动卸载，也不会关闭资源管理器、直播伴侣、网盘等正在使用驱动的程序。请打开“已安装的应用”，手动卸载旧 Dokan Library，重启 Windows，再运行最新版启动器安装器。不要手动删除 dokan2.dll 或 dokan2.sys。',
    openApps: '打开已安装的应用',
    titleReboot: '需要重启 Windows',
    reboot: 'Dokan 卸载或更新尚在等待 Windows 重启。请先重启电脑，然后重新运行启动器；现在不要反复卸载或删除驱动文件。',
    useV1: '暂时使用 V1',
    later: '稍后处理',
    installed: 'Dokan 安装程序已完成。请重新点击启动；如果仍提示需要重启，请先重启 Windows。',
    installerOpened: '已打开官方 Dokan 安装程序。完成安装后请重新点击启动；如有提示请重启 Windows。',
    repairFailed: '无法自动完成 Dokan 安装。请运行随启动器提供的 DokanSetup.exe，或暂时使用 V1。',
    appsOpened: '已打开 Windows“已安装的应用”。请关闭使用 Dokan 的程序，手动卸载旧 Dokan Library，然后重启电脑。',
    appsFailed: '未能打开 Windows“已安装的应用”，请在 Windows 设置中手动打开。',
    v1Preparing: '正在准备 V1 启动器...',
    v1Ready: 'V1 启动器已启动',
    setVts: '请先设置 VTS 目录',
    v1ConfirmTitle: '切换到 V1 备用启动器',
    v1Confirm:
      'V1 与当前 V2 虚拟盘模式不能同时使用。继续后会先安全回存当前模型、重置全部 V2 模型缓存并卸载虚拟盘，然后下载最新版 Kestrow.exe 到 VTube Studio 根目录。\n\nV1 启动后会创建桌面快捷方式。使用前请关闭 VTube Studio 内的弹窗，并同意 API 请求。是否继续？',
    v1ConfirmAction: '重置并下载 V1',
    v1Resetting: '正在安全重置 V2 模型并卸载虚拟盘...',
    v1ResetFailed: 'V2 模型或虚拟盘未能安全重置，已取消切换到 V1：',
    v1ModelsReset: '您的模型已为此重置。它们的快捷键、配色等修改可以恢复。',
    v1RestoreModels: '恢复模型',
    v1OpenFolder: '打开程序位置',
    v1Close: '关闭',
    coexistTitle: '检测到 V1 启动器',
    coexistMessage:
      '检测到您电脑上装有 V1 启动器（{path}）。\n\nV1 与 V2 不兼容。请选择要使用的启动器：\n\n• 使用 V2：继续使用当前启动器（本次不再询问）\n• 使用 V1：退出 V2\n• 不再提示：以后打开都不再询问',
    coexistUseV1: '使用 V1',
    coexistUseV2: '使用 V2',
    coexistNeverAsk: '不再提示',
    coexistV1ConfirmTitle: '切换到 V1 启动器',
    coexistV1Confirm:
      'V1 与 V2 不兼容。切换到 V1 前会：\n1. 安全回存并重置 V2 模型\n2. 退出 V2 并打开 V1 启动器\n\n是否继续？',
    coexistV1ConfirmAction: '确定切换',
  },
  'en-US': {
    titleMissing: 'Dokan is required',
    missing:
      'Dokan was not detected. The launcher can run the official Dokan 2.3.1 installer bundled with it. Model caches, VTS settings, and the encrypted drive are not modified. Click Launch again after installation, and restart Windows first if requested.',
    install: 'Install Dokan',
    titleOld: 'Incompatible Dokan version',
    old: 'An old or mixed Dokan installation was detected. The launcher will not uninstall it or close Explorer, streaming, or storage apps that may use the driver. Open Installed apps, manually uninstall the old Dokan Library, restart Windows, then run the latest launcher installer again. Do not delete dokan2.dll or dokan2.sys manually.',
    openApps: 'Open Installed apps',
    titleReboot: 'Restart Windows',
    reboot:
      'A Dokan uninstall or update is waiting for a Windows restart. Restart the PC, then run the launcher again. Do not repeatedly uninstall or manually delete driver files.',
    useV1: 'Use V1 temporarily',
    later: 'Later',
    installed: 'The Dokan installer completed. Click Launch again, or restart Windows first if it is still required.',
    installerOpened:
      'The official Dokan installer was opened. Finish it, then click Launch again. Restart Windows if requested.',
    repairFailed: 'Dokan could not be installed automatically. Run the bundled DokanSetup.exe or use V1 temporarily.',
    appsOpened:
      'Windows Installed apps was opened. Close apps using Dokan, uninstall the old Dokan Library manually, then restart the PC.',
    appsFailed: 'Windows Installed apps could not be opened. Open it manually in Windows Settings.',
    v1Preparing: 'Preparing V1 launcher...',
    v1Ready: 'V1 launcher started',
    setVts: 'Please set the VTS directory first',
    v1ConfirmTitle: 'Switch to the V1 fallback launcher',
    v1Confirm:
      'V1 cannot run alongside the current V2 virtual-drive mode. Continuing will safely save the current model, reset all V2 model caches, unmount the virtual drive, and then download the latest V1 launcher into the VTube Studio folder.\n\nClose all VTube Studio dialogs and approve the V1 API request before use. Continue?',
    v1ConfirmAction: 'Reset and download V1',
    v1Resetting: 'Safely resetting V2 models and unmounting the virtual drive...',
    v1ResetFailed: 'V2 models or the virtual drive could not be reset safely. V1 was not installed: ',
    v1ModelsReset: 'Your models were reset for it. Their shortcuts, colors and other changes can be brought back.',
    v1RestoreModels: 'Restore models',
    v1OpenFolder: 'Open program folder',
    v1Close: 'Close',
    coexistTitle: 'V1 launcher detected',
    coexistMessage:
      'A V1 launcher was detected on this computer ({path}).\n\nV1 and V2 are incompatible. Choose which launcher to use:\n\n• Use V2: keep using the current launcher (asked again later)\n• Use V1: exit V2\n• Never ask again: stop asking on future launches',
    coexistUseV1: 'Use V1',
    coexistUseV2: 'Use V2',
    coexistNeverAsk: 'Never ask again',
    coexistV1ConfirmTitle: 'Switch to the V1 launcher',
    coexistV1Confirm:
      'V1 and V2 are incompatible. Switching to V1 will:\n1. Safely save and reset V2 models\n2. Exit V2 and open the V1 launcher\n\nContinue?',
    coexistV1ConfirmAction: 'Switch',
  },
  'ja-JP': {
    titleMissing: 'Dokan のインストールが必要です',
    missing:
      'Dokan が見つかりません。ランチャーに同梱された公式 Dokan 2.3.1 インストーラーを実行できます。モデルキャッシュ、VTS 設定、暗号化ドライブの内容は変更しません。インストール後にもう一度起動を押し、Windows から求められた場合は先に再起動してください。',
    install: 'Dokan をインストール',
    titleOld: 'Dokan のバージョンに互換性がありません',
    old: '古い、または混在した Dokan が検出されました。ランチャーは自動アンインストールを行わず、エクスプローラー、配信、ストレージアプリも終了しません。「インストールされているアプリ」を開き、古い Dokan Library を手動でアンインストールして Windows を再起動した後、最新版ランチャーのインストーラーを再実行してください。dokan2.dll / dokan2.sys を手動で削除しないでください。',
    openApps: 'インストール済みアプリを開く',
    titleReboot: 'Windows の再起動が必要です',
    reboot:
      'Dokan のアンインストールまたは更新が Windows の再起動待ちです。PC を再起動してからランチャーを再実行してください。ドライバーファイルを繰り返し削除しないでください。',
    useV1: '一時的に V1 を使用',
    later: '後で',
    installed:
      'Dokan のインストールが完了しました。もう一度起動を押してください。再起動を求められる場合は、先に Windows を再起動してください。',
    installerOpened:
      '公式 Dokan インストーラーを開きました。完了後にもう一度起動を押し、求められた場合は Windows を再起動してください。',
    repairFailed:
      'Dokan を自動でインストールできませんでした。同梱の DokanSetup.exe を実行するか、一時的に V1 を使用してください。',
    appsOpened:
      '「インストールされているアプリ」を開きました。Dokan を使用中のアプリを閉じ、古い Dokan Library を手動でアンインストールしてから PC を再起動してください。',
    appsFailed: '「インストールされているアプリ」を開けませんでした。Windows 設定から手動で開いてください。',
    v1Preparing: 'V1 ランチャーを準備しています...',
    v1Ready: 'V1 ランチャーを起動しました',
    setVts: '先に VTS フォルダーを設定してください',
    v1ConfirmTitle: 'V1 予備ランチャーへ切り替え',
    v1Confirm:
      'V1 と現在の V2 仮想ドライブ方式は同時に使用できません。続行すると、現在のモデルを安全に保存し、V2 の全モデルキャッシュをリセットして仮想ドライブを解除した後、最新版の V1 を VTube Studio フォルダーへダウンロードします。\n\n使用前に VTube Studio のダイアログを閉じ、V1 の API リクエストを許可してください。続行しますか？',
    v1ConfirmAction: 'リセットして V1 をダウンロード',
    v1Resetting: 'V2 モデルを安全にリセットし、仮想ドライブを解除しています...',
    v1ResetFailed: 'V2 モデルまたは仮想ドライブを安全にリセットできなかったため、V1 への切り替えを中止しました：',
    v1ModelsReset: '切り替えのためにモデルをリセットしました。ショートカットや配色などの変更は元に戻せます。',
    v1RestoreModels: 'モデルを元に戻す',
    v1OpenFolder: 'プログラムの場所を開く',
    v1Close: '閉じる',
    coexistTitle: 'V1 ランチャーを検出しました',
    coexistMessage:
      'このパソコンに V1 ランチャーが検出されました（{path}）。\n\nV1 と V2 は互換性がありません。使用するランチャーを選択してください：\n\n• V2 を使用：現在のランチャーを使い続ける（後で再度確認します）\n• V1 を使用：V2 を終了します。\n• 今後表示しない：次回から確認しません',
    coexistUseV1: 'V1 を使用',
    coexistUseV2: 'V2 を使用',
    coexistNeverAsk: '今後表示しない',
    coexistV1ConfirmTitle: 'V1 ランチャーへ切り替え',
    coexistV1Confirm:
      'V1 と V2 は互換性がありません。V1 へ切り替えると：\n1. V2 モデルを安全に保存・リセット\n2. V2 を終了して V1 ランチャーを起動\n\n続行しますか？',
    coexistV1ConfirmAction: '切り替え',
  },
} as const satisfies Record<Language, Record<string, string>>

/**
 * Takes its keys from the English row but widens the values to `string`. `as const` gives each
 * text its own literal type, so the plain type of the English row would accept only the English
 * words: `install` would have to be "Install Dokan", and the Chinese row would not fit. A key
 * added to the English row alone becomes a type error where `guidanceFor` passes its row to
 * `repairDokan`, because the other rows then lack it.
 */
export type DokanText = Record<keyof (typeof DOKAN_TEXT)['en-US'], string>
