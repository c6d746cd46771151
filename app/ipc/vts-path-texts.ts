import { inLanguage } from '../../shared/text.ts'
import { pageLanguage } from '../lib/page-language.ts'

/** Texts of the dialogs in which the user chooses the folder of VTube Studio. */
export function vtsFolderTexts(globalEdition: boolean) {
  return inLanguage(texts, pageLanguage(globalEdition))
}

const texts = {
  found: {
    zh: { title: 'VTS路径无效', buttons: ['使用此路径', '手动选择其他路径'] },
    en: { title: 'VTS Path Invalid', buttons: ['Use This Path', 'Select Manually'] },
    ja: { title: 'VTube Studio のフォルダーが無効です', buttons: ['このフォルダーを使う', '自分で選ぶ'] },
  },
  foundLines: {
    zh: (current: string, found: string) => [
      '当前设置的VTS路径无效：',
      current || '(未设置)',
      '',
      '已在以下位置找到VTube Studio：',
      found,
      '',
      '是否使用这个路径？',
    ],
    en: (current: string, found: string) => [
      'The current VTS path is invalid:',
      current || '(not set)',
      '',
      'VTube Studio was found at:',
      found,
      '',
      'Would you like to use this path?',
    ],
    ja: (current: string, found: string) => [
      '現在設定されている VTube Studio のフォルダーは無効です：',
      current || '(未設定)',
      '',
      'VTube Studio は次の場所に見つかりました：',
      found,
      '',
      'このフォルダーを使いますか？',
    ],
  },
  notFound: {
    zh: { title: '未找到VTube Studio', buttons: ['选择VTS目录', '取消'] },
    en: { title: 'VTS Not Found', buttons: ['Select VTS Directory', 'Cancel'] },
    ja: { title: 'VTube Studio が見つかりません', buttons: ['VTube Studio のフォルダーを選ぶ', 'キャンセル'] },
  },
  notFoundLines: {
    zh: (current: string) => [
      '当前设置的VTS路径无效：',
      current || '(未设置)',
      '',
      '无法自动找到VTube Studio的安装位置。',
      '',
      '请手动选择VTube Studio的安装目录。',
      '如果您还没有安装VTube Studio，请重新下载并安装模型包，安装过程会自动设置VTS路径。',
    ],
    en: (current: string) => [
      'The current VTS path is invalid:',
      current || '(not set)',
      '',
      'VTube Studio could not be found automatically.',
      '',
      'Please select the VTube Studio installation directory manually.',
      "If you haven't installed VTube Studio yet, please re-download and install the model package to set it up automatically.",
    ],
    ja: (current: string) => [
      '現在設定されている VTube Studio のフォルダーは無効です：',
      current || '(未設定)',
      '',
      'VTube Studio を自動で見つけられませんでした。',
      '',
      'VTube Studio のインストール先フォルダーを選択してください。',
      'VTube Studio をまだインストールしていない場合は、モデルパッケージをもう一度ダウンロードしてインストールすると、自動で設定されます。',
    ],
  },
  manualTitle: {
    zh: '选择VTube Studio安装目录（包含 VTube Studio.exe 的文件夹）',
    en: 'Select VTube Studio Installation Directory',
    ja: 'VTube Studio のインストール先フォルダーを選択',
  },
  invalid: {
    zh: { title: '目录无效', buttons: ['重新选择', '取消'] },
    en: { title: 'Invalid Directory', buttons: ['Select Again', 'Cancel'] },
    ja: { title: 'フォルダーが無効です', buttons: ['選び直す', 'キャンセル'] },
  },
  invalidLines: {
    zh: (chosen: string) => [
      '在所选目录中未找到VTube Studio：',
      chosen,
      '',
      '请确认选择的是包含"VTube Studio.exe"的文件夹。',
      '',
      '是否重新选择？',
    ],
    en: (chosen: string) => [
      'VTube Studio was not found in the selected directory:',
      chosen,
      '',
      'Please make sure you selected the folder that contains "VTube Studio.exe".',
      '',
      'Would you like to select again?',
    ],
    ja: (chosen: string) => [
      '選択したフォルダーに VTube Studio が見つかりませんでした：',
      chosen,
      '',
      '「VTube Studio.exe」のあるフォルダーを選択したか確認してください。',
      '',
      '選び直しますか？',
    ],
  },
  running: {
    zh: { title: '检测到VTube Studio', buttons: ['是', '否，选择其他路径'] },
    en: { title: 'VTube Studio Detected', buttons: ['Yes', 'No, select another'] },
    ja: { title: 'VTube Studio を検出しました', buttons: ['はい', 'いいえ、別のフォルダーを選ぶ'] },
  },
  runningLines: {
    zh: (running: string) => ['检测到正在运行的VTube Studio：', '', running, '', '是否使用这个路径？'],
    en: (running: string) => ['Detected a running VTube Studio:', '', running, '', 'Would you like to use this path?'],
    ja: (running: string) => ['起動中の VTube Studio：', '', running, '', 'このフォルダーを使いますか？'],
  },
  selectTitle: {
    zh: '选择VTube Studio安装目录',
    en: 'Select VTube Studio Installation Directory',
    ja: 'VTube Studio のインストール先フォルダーを選択',
  },
}
