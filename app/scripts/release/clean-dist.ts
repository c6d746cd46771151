/*
 * Deletes the `dist` folder of a project after a chain of checks, each of which throws a
 * `ReleaseFailure` and so leaves the folder as it is. `cleanDist` runs them in order: the identity
 * of the project, the place of the target, and then presets stored inside. The first check returns
 * the absolute root, from which the target is made.
 */
import { readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { entriesIn, lstatIfThere, statIfThere } from '../../../platform/file-lookup.ts'
import { isSamePath } from '../../../platform/files.ts'
import { isRecord, textOf, type UnknownRecord } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import { ReleaseFailure, sourceRoot } from './workshop.ts'

/** Project whose `dist` folder is deleted by default. */
export const FRONTEND_ROOT = sourceRoot
const EXPECTED_PACKAGE_NAME = 'vessarine'
/**
 * In lower case, since the names of folders are lowered before they are compared.
 */
const LIVE_PRESET_STORAGE_NAMES = ['tavrinlivepresets', 'live_preset_data']

export interface Cleaned {
  readonly target: string
  readonly removed: boolean
}

/** Deletes the `dist` folder, after making sure that it holds only builds. Follows no links. */
export async function cleanDist(frontendRoot: string = FRONTEND_ROOT, { log = console.log } = {}): Promise<Cleaned> {
  const root = await assertFrontendProjectRoot(frontendRoot)
  const target = assertSafeDistTarget(root, path.join(root, 'dist'))
  // Asks for the entry itself, so that a link called `dist` is found and removed too, whatever it
  // leads to.
  if (!(await lstatIfThere(target))) {
    log(`[clean-dist] 无旧构建目录: ${target}`)
    return { target, removed: false }
  }
  await assertNoLivePresetStorageInsideDist(target)
  // Deletes links, not their targets
  await rm(target, { recursive: true, maxRetries: 3, retryDelay: 100 })
  log(`[clean-dist] 已清理旧构建目录: ${target}`)
  return { target, removed: true }
}

/**
 * Returns the absolute root. A manifest without a `build` section is refused like one with another
 * output folder.
 */
export async function assertFrontendProjectRoot(frontendRoot: string): Promise<string> {
  const root = path.resolve(frontendRoot)
  // Only the root of a disk is equal to its own root.
  if (root === path.parse(root).root) throw refusal(`拒绝把磁盘根目录当作前端项目目录: ${root}`)
  const manifest = await readManifest(path.join(root, 'package.json'))
  if (manifest.name !== EXPECTED_PACKAGE_NAME) {
    throw refusal(`项目名称不匹配，拒绝清理: ${textOf(manifest.name) || '(空)'}`)
  }
  const { directories } = isRecord(manifest.build) ? manifest.build : {}
  if (!isRecord(directories) || directories.output !== 'dist') {
    throw refusal('打包输出目录不是 dist，拒绝清理以避免遗漏或误删')
  }
  const entry = path.join(root, 'app', 'main.ts')
  if (!(await statIfThere(entry))) throw refusal(`缺少前端入口 main，拒绝清理: ${root}`)
  return root
}

export function assertSafeDistTarget(frontendRoot: string, targetPath: string): string {
  const target = path.resolve(targetPath)
  // With the root `/p`, `/p/dist` passes, `/p/dist/win-unpacked` fails by its name and
  // `/other/dist` by its parent.
  const isSafe = path.basename(target) === 'dist' && isSamePath(path.dirname(target), path.resolve(frontendRoot))
  if (!isSafe) throw refusal(`目标越界，拒绝清理: ${target}`)
  return target
}

/** Throws when the folder contains downloaded live presets, which have no other copy. */
export async function assertNoLivePresetStorageInsideDist(target: string): Promise<void> {
  // A link isn't a folder here, so nothing behind it is searched. That is enough, as deleting it
  // leaves its target alone.
  const isFolder = (await lstatIfThere(target))?.isDirectory()
  const entries = isFolder ? await entriesIn(target) : []
  // Only folders directly in `dist` count, in any case: `LIVE_preset_data` is lowered to
  // `live_preset_data` and found.
  const storage = entries.find(
    entry => entry.isDirectory() && LIVE_PRESET_STORAGE_NAMES.includes(entry.name.toLowerCase()),
  )
  if (!storage) return
  throw refusal(
    `检测到直播预设数据位于构建目录，已拒绝清理以防丢失：${path.join(target, storage.name)}\n` +
      '请先在启动器“直播预设 → 更改下载/解压位置”中把它移动到 dist 之外，再重新打包。',
  )
}

async function readManifest(file: string): Promise<UnknownRecord> {
  try {
    const manifest: unknown = JSON.parse(await readFile(file, 'utf8'))
    // Valid JSON of another kind becomes an empty manifest, which then fails the check of its
    // name.
    return isRecord(manifest) ? manifest : {}
  } catch (error) {
    // Both a file that can't be read and malformed JSON end here.
    throw refusal(`无法确认前端项目身份 (${file}): ${errorText(error)}`)
  }
}

function refusal(reason: string): ReleaseFailure {
  return new ReleaseFailure(`[clean-dist] ${reason}`)
}
