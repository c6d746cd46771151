import { koffiProblem } from '../../platform/koffi.ts'
import { browserProblems } from '../../platform/shell/find-browser.ts'
import { lockProblems } from '../../platform/shell/instance-lock.ts'
import { inLanguage, type Text } from '../../shared/text.ts'
import type { Diagnostics } from './diagnostics.ts'

/** Text and buttons of the message box about a failed start. */
export function startupErrorBox(diagnostics: Diagnostics, language: keyof Text) {
  const { title, opening, system, windows, backend, present, missing, problems, noBackend, readOnly, advice } =
    inLanguage(texts, language)
  const issues = diagnostics.issues.map(
    issue =>
      `- ${knownProblems[issue]?.[language] ?? issue.replace(texts.noBackend.zh, noBackend).replace(folderProblem, readOnly)}`,
  )
  const message = [
    opening,
    '',
    system,
    `- ${windows}: ${diagnostics.windowsVersion}`,
    `- ${backend}: ${diagnostics.backendExists ? present : missing}`,
    '',
    ...(issues.length > 0 ? [problems, ...issues, ''] : []),
    ...advice,
  ]
  return { title, message: message.join('\n'), buttons: ['OK', texts.versions[language]] }
}

/** Description of a data folder without write access. Its path is appended after a colon. */
export const folderProblem = '启动器无法写入自己的数据文件夹，请检查其权限'

/** Description of a window whose page doesn't start, for example because of a broken release. */
export const pageProblem = 'The launcher window stays empty'

/** Problems that the user can solve, with an explanation in each language. */
const knownProblems: Readonly<Record<string, Text>> = {
  [pageProblem]: {
    zh: '启动器窗口没有显示内容。此版本可能有问题，请从下载页面安装其他版本，数据都会保留',
    en: 'The launcher window stays empty. This version may be broken: install another from the download page, your data stays',
    ja: 'ランチャーの画面が表示されません。このバージョンに問題がある可能性があります。ダウンロードページから別のバージョンをインストールしてください。データは残ります',
  },
  [koffiProblem]: {
    zh: 'Windows 阻止了启动器的一个组件 (koffi.node)。请从下载页面安装最新版本；如果仍然如此，请在“Windows 安全中心”的“保护历史记录”中查看是智能应用控制还是其他安全软件阻止了它',
    en: 'Windows has blocked a part of the launcher (koffi.node). Install the newest version from the download page. If that does not help, look into "Protection history" in Windows Security: Smart App Control or another guard may be the reason',
    ja: 'ランチャーの一部 (koffi.node) が Windows にブロックされました。ダウンロードページから最新バージョンをインストールしてください。解決しない場合は、「Windows セキュリティ」の「保護の履歴」で、スマート アプリ コントロールなどにブロックされていないか確認してください',
  },
  [browserProblems.missing]: {
    zh: '未找到可以显示启动器的浏览器，请安装 Microsoft Edge 或 Google Chrome',
    en: browserProblems.missing,
    ja: 'ランチャーを表示できるブラウザーが見つかりません。Microsoft Edge または Google Chrome をインストールしてください',
  },
  [browserProblems.endsAtOnce]: {
    zh: '浏览器刚启动就退出了。请重启电脑；如果仍然如此，请重新安装 Microsoft Edge 或 Google Chrome',
    en: browserProblems.endsAtOnce,
    ja: 'ブラウザーが起動直後に終了します。パソコンを再起動し、解決しない場合は Microsoft Edge または Google Chrome を再インストールしてください',
  },
  [browserProblems.disobedient]: {
    zh: '浏览器不接受启动器的控制。在受管理的电脑上，策略 RemoteDebuggingAllowed 和 DeveloperToolsAvailability 会禁止这种控制，请让管理员为 Microsoft Edge 或 Google Chrome 放行',
    en: browserProblems.disobedient,
    ja: 'ブラウザーがランチャーの操作を受け付けません。管理されたパソコンではポリシー RemoteDebuggingAllowed と DeveloperToolsAvailability がこれを禁止します。管理者に Microsoft Edge または Google Chrome での許可を依頼してください',
  },
  [browserProblems.sharedFolder]: {
    zh: '策略 UserDataDir 让浏览器把所有数据保存在同一个文件夹中，启动器会干扰您自己的浏览器窗口。请让这台电脑的管理员为 Microsoft Edge 或 Google Chrome 取消该策略',
    en: browserProblems.sharedFolder,
    ja: 'ポリシー UserDataDir によりブラウザーがすべてのデータを 1 つのフォルダーに保存するため、ランチャーがお使いのブラウザーのウィンドウに影響します。このパソコンの管理者に、Microsoft Edge または Google Chrome でこのポリシーを外すよう依頼してください',
  },
  [lockProblems.silent]: {
    zh: '启动器已在运行但没有响应，请先在任务管理器中结束它，再重新启动',
    en: lockProblems.silent,
    ja: 'ランチャーはすでに起動していますが応答しません。終了してからもう一度起動してください',
  },
  [lockProblems.foreign]: {
    zh: '启动器已由其他用户或以管理员身份运行',
    en: lockProblems.foreign,
    ja: 'ランチャーは別のユーザー、または管理者としてすでに起動しています',
  },
}

const texts = {
  title: { zh: '启动失败 / Startup Failed', en: 'Startup Failed', ja: '起動に失敗しました' },
  versions: { zh: '打开下载页面', en: 'Open the download page', ja: 'ダウンロードページを開く' },
  opening: {
    zh: '启动器无法正常启动',
    en: 'The launcher could not start properly',
    ja: 'ランチャーを正常に起動できませんでした',
  },
  system: { zh: '系统诊断信息:', en: 'About this computer:', ja: 'パソコンの情報:' },
  windows: { zh: 'Windows版本', en: 'Windows version', ja: 'Windows のバージョン' },
  backend: { zh: '后端程序', en: 'Backend program', ja: 'バックエンドプログラム' },
  present: { zh: '存在', en: 'found', ja: 'あり' },
  missing: { zh: '不存在', en: 'missing', ja: 'なし' },
  problems: { zh: '发现的问题:', en: 'What was found:', ja: '見つかった問題:' },
  noBackend: {
    zh: '后端程序文件不存在',
    en: 'The backend program is missing',
    ja: 'バックエンドプログラムが見つかりません',
  },
  readOnly: {
    zh: folderProblem,
    en: 'The launcher cannot write to its own data folder. Check its permissions',
    ja: 'ランチャーのデータフォルダーに書き込めません。アクセス権を確認してください',
  },
  advice: {
    zh: [
      '解决方案:',
      '1. 请重新启动电脑后再试一次',
      '2. 如果问题持续，请将桌面上的 launcher_crash_log.txt 发送给客服',
      '3. 可以尝试使用V1版本的启动器作为临时替代方案',
    ],
    en: [
      'What you can do:',
      '1. Restart the computer and try again',
      '2. If that does not help, send launcher_crash_log.txt on your desktop to our support',
      '3. Use the V1 launcher for the time being',
    ],
    ja: [
      '対処方法:',
      '1. パソコンを再起動して、もう一度お試しください',
      '2. 解決しない場合は、デスクトップの launcher_crash_log.txt をサポートにお送りください',
      '3. 当面は V1 ランチャーをご利用ください',
    ],
  },
}
