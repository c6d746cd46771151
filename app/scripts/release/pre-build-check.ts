/*
 * Looks for what a build would miss, before it starts. The file and token checks each print their
 * findings and return a boolean, and `preBuildCheck` joins the two only at the end, so one run
 * tells about both. Tokens are judged by behaviour, not by source text: child processes import the
 * library under different settings, and the values they report are compared.
 */
import { execFile } from 'node:child_process'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { statIfThere } from '../../../platform/file-lookup.ts'
import { assertTrustedVendorDokanSource } from './driver-setup.ts'
import { pathsIn, sourceRoot, type Workshop } from './workshop.ts'

/** Prints everything that a build would miss. Throws only for a driver setup that was not reviewed. */
export async function preBuildCheck(workshop: Workshop): Promise<boolean> {
  const { root, print } = workshop
  print('🔍 开始打包前检查...\n')
  const filesArePresent = await checkFiles(requiredFiles(), print)
  // The driver setup is optional, so its absence passes. A throw here ends the check before the
  // tokens are read.
  if (await statIfThere(pathsIn(root).driverSetup)) await assertTrustedVendorDokanSource(workshop)
  print('🔑 检查更新 API 令牌...')
  const tokensAreSettings = await checkTokens(
    path.join(sourceRoot, 'app', 'lib', 'v1-launcher', 'release-tokens.ts'),
    print,
  )
  print('='.repeat(50))
  const passed = filesArePresent && tokensAreSettings
  print(passed ? '✅ 所有检查通过，可以开始打包！' : '❌ 检查失败，请修复上述错误后再打包')
  return passed
}

interface RequiredFile {
  readonly label: string
  readonly file: string
  readonly tip: string
}

function requiredFiles(): RequiredFile[] {
  const source = (...names: string[]) => path.join(sourceRoot, ...names)
  return [
    {
      label: 'Logo ICO文件',
      file: source('app', 'src', 'assets', 'logo.ico'),
      tip: '请使用在线工具将 logo.jpg 转换为 logo.ico',
    },
    { label: '后端程序', file: source('backend', 'main.ts'), tip: '后端文件缺失' },
    { label: '安装脚本', file: source('app', 'installer.nsh'), tip: 'installer.nsh文件缺失' },
    { label: '前端入口', file: source('app', 'main.ts'), tip: 'main.ts文件缺失' },
    { label: 'Page脚本', file: source('app', 'bridge', 'page.ts'), tip: 'page.ts文件缺失' },
  ]
}

export async function checkFiles(files: readonly RequiredFile[], print: Workshop['print']): Promise<boolean> {
  let areAllPresent = true
  for (const { label, file, tip } of files) {
    // A folder with the expected name counts as missing.
    const isPresent = (await statIfThere(file))?.isFile() ?? false
    print(`${isPresent ? '✅' : '❌'} ${label}\n   路径: ${file}`)
    print(isPresent ? '   ✅ 存在' : `   ❌ 错误: ${tip}\n`)
    // Comes after the printing, so a missing file does not stop the loop, and later files cannot
    // turn the result back to true.
    areAllPresent &&= isPresent
  }
  return areAllPresent
}

/** Makes sure that the update library contains no access tokens, which every user could read. */
export async function checkTokens(library: string, print: Workshop['print']): Promise<boolean> {
  if (!(await statIfThere(library))) {
    print(`❌ 更新下载模块缺失: ${library}`)
    return false
  }
  const names = ['GITHUB_TOKEN', 'GITEE_TOKEN']
  // An empty setting exposes a built-in fallback, and a padded one exposes a token that ignores
  // its setting or is not trimmed: ' a setting ' must arrive as 'a setting'.
  const [unset, set] = await Promise.all(['', ' a setting '].map(value => readTokens(library, names, value)))
  const wrong = names.filter((_, index) => unset?.[index] !== '' || set?.[index] !== 'a setting')
  print(
    wrong.length === 0
      ? '✅ GitHub/Gitee 更新令牌均已配置（内容不显示）'
      : `❌ 更新令牌未按设置读取: ${wrong.join(', ')}`,
  )
  return wrong.length === 0
}

async function readTokens(library: string, names: readonly string[], value: string): Promise<unknown[]> {
  // With `--eval`, `process.argv[1]` is the first item after `--`, here the library's URL, and the
  // names follow. A missing export becomes null, which matches neither expected value.
  const script = `import(process.argv[1]).then(library =>
    console.log(JSON.stringify(process.argv.slice(2).map(name => library[name] ?? null))))`
  const env = { ...process.env, QUOREL_GITHUB_TOKEN: value, QUOREL_GITEE_TOKEN: value }
  const items = ['--eval', script, '--', pathToFileURL(library).href, ...names]
  const { stdout } = await promisify(execFile)(process.execPath, items, { env })
  // Only the last line is parsed, so the library may print something while it loads.
  return JSON.parse(stdout.trim().split('\n').at(-1) ?? '')
}
