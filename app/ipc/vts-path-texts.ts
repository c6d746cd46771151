import type { MessageBox } from '../../platform/shell/types.ts'
import { pageLanguage } from '../lib/page-language.ts'

type Box = Pick<MessageBox, 'kind' | 'title' | 'buttons'>

interface VtsFolderTexts {
  readonly found: Box
  readonly notFound: Box
  readonly invalid: Box
  readonly running: Box
  readonly manualTitle: string
  readonly selectTitle: string
  foundLines(current: string, found: string): string[]
  notFoundLines(current: string): string[]
  invalidLines(chosen: string): string[]
  runningLines(running: string): string[]
}

export function vtsFolderTexts(globalEdition: boolean): VtsFolderTexts {
  return { zh: chinese, en: english, ja: japanese }[pageLanguage(globalEdition)]
}

const english: VtsFolderTexts = {
  found: { kind: 'question', title: 'VTS Path Invalid', buttons: ['Use This Path', 'Select Manually'] },
  foundLines: (current, found) => [
    'The current VTS path is invalid:',
    current || '(not set)',
    '',
    'VTube Studio was found at:',
    found,
    '',
    'Would you like to use this path?',
  ],
  notFound: { kind: 'warning', title: 'VTS Not Found', buttons: ['Select VTS Directory', 'Cancel'] },
  notFoundLines: current => [
    'The current VTS path is invalid:',
    current || '(not set)',
    '',
    'VTube Studio could not be found automatically.',
    '',
    'Please select the VTube Studio installation directory manually.',
    "If you haven't installed VTube Studio yet, please re-download and install the model package to set it up automatically.",
  ],
  manualTitle: 'Select VTube Studio Installation Directory',
  invalid: { kind: 'warning', title: 'Invalid Directory', buttons: ['Select Again', 'Cancel'] },
  invalidLines: chosen => [
    'VTube Studio was not found in the selected directory:',
    chosen,
    '',
    'Please make sure you selected the folder that contains "VTube Studio.exe".',
    '',
    'Would you like to select again?',
  ],
  running: { kind: 'question', title: 'VTube Studio Detected', buttons: ['Yes', 'No, select another'] },
  runningLines: running => ['Detected a running VTube Studio:', '', running, '', 'Would you like to use this path?'],
  selectTitle: 'Select VTube Studio Installation Directory',
}

const chinese: VtsFolderTexts = {
  found: { kind: 'question', title: 'VTS路径无效', buttons: ['使用此路径', '手动选择其他路径'] },
  foundLines: (current, found) => [
    '当前设置的VTS路径无效：',
    current || '(未设置)',
    '',
    '已在以下位置找到VTube Studio：',
    found,
    '',
    '是否使用这个路径？',
  ],
  notFound: { kind: 'warning', title: '未找到VTube Studio', buttons: ['选择VTS目录', '取消'] },
  notFoundLines: current => [
    '当前设置的VTS路径无效：',
    current || '(未设置)',
    '',
    '无法自动找到VTube Studio的安装位置。',
    '',
    '请手动选择VTube Studio的安装目录。',
    '如果您还没有安装VTube Studio，请重新下载并安装模型包，安装过程会自动设置VTS路径。',
  ],
  manualTitle: '选择VTube Studio安装目录（包含 VTube Studio.exe 的文件夹）',
  invalid: { kind: 'warning', title: '目录无效', buttons: ['重新选择', '取消'] },
  invalidLines: chosen => [
    '在所选目录中未找到VTube Studio：',
    chosen,
    '',
    '请确认选择的是包含"VTube Studio.exe"的文件夹。',
    '',
    '是否重新选择？',
  ],
  running: { kind: 'question', title: '检测到VTube Studio', buttons: ['是', '否，选择其他路径'] },
  runningLines: running => ['检测到正在运行的VTube Studio：', '', running, '', '是否使用这个路径？'],
  selectTitle: '选择VTube Studio安装目录',
}

const japanese: VtsFolderTexts = {
  found: {
    kind: 'question',
    title: 'VTube Studio のフォルダーが無効です',
    buttons: ['このフォルダーを使う', '自分で選ぶ'],
  },
  foundLines: (current, found) => [
    '現在設定されている VTube Studio のフォルダーは無効です：',
    current || '(未設定)',
    '',
    'VTube Studio は次の場所に見つかりました：',
    found,
    '',
    'このフォルダーを使いますか？',
  ],
  notFound: {
    kind: 'warning',
    title: 'VTube Studio が見つかりません',
    buttons: ['VTube Studio のフォルダーを選ぶ', 'キャンセル'],
  },
  notFoundLines: current => [
    '現在設定されている VTube Studio のフォルダーは無効です：',
    current || '(未設定)',
    '',
    'VTube Studio を自動で見つけられませんでした。',
    '',
    'VTube Studio のインストール先フォルダーを選択してください。',
    'VTube Studio をまだインストールしていない場合は、モデルパッケージをもう一度ダウンロードしてインストールすると、自動で設定されます。',
  ],
  manualTitle: 'VTube Studio のインストール先フォルダーを選択',
  invalid: { kind: 'warning', title: 'フォルダーが無効です', buttons: ['選び直す', 'キャンセル'] },
  invalidLines: chosen => [
    '選択したフォルダーに VTube Studio が見つかりませんでした：',
    chosen,
    '',
    '「VTube Studio.exe」のあるフォルダーを選択したか確認してください。',
    '',
    '選び直しますか？',
  ],
  running: {
    kind: 'question',
    title: 'VTube Studio を検出しました',
    buttons: ['はい', 'いいえ、別のフォルダーを選ぶ'],
  },
  runningLines: running => ['起動中の VTube Studio：', '', running, '', 'このフォルダーを使いますか？'],
  selectTitle: 'VTube Studio のインストール先フォルダーを選択',
}
