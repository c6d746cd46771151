/*
 * Tests the cleaning of `dist` on a small project in a temporary folder, which `beforeEach`
 * creates with just enough to pass each check: a manifest with the right name and output folder,
 * and the program's entry. A case then breaks one of these, or adds something that must survive,
 * and looks at what is left on the disk.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { assertSafeDistTarget, cleanDist } from './clean-dist.ts'
import { runRelease } from './release.ts'
import { workshopFrom } from './workshop.ts'

let root = ''
const log = () => {}
/**
 * Creates or overwrites a file of the project, with the folders above it, and returns its full
 * path.
 */
const place = (name: string, content = '') => {
  const file = path.join(root, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}

beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), 'clean-dist-'))
  place('package.json', JSON.stringify({ name: 'vessarine', build: { directories: { output: 'dist' } } }))
  place('app/main.ts')
})
afterEach(() => rmSync(root, { recursive: true }))

test('cleaning removes the results of earlier builds and nothing else', async () => {
  const [old, kept] = [place('dist/win-unpacked/old.exe'), place('dist-2.4.0/kept.exe')]
  const outside = path.dirname(place('elsewhere/film.mp4'))
  // This link has the name of a preset folder, but isn't a folder itself. So cleaning isn't
  // refused, and removes the link without touching the film behind it.
  symlinkSync(outside, path.join(root, 'dist', 'TavrinLivePresets'), 'junction')
  expect(await cleanDist(root, { log })).toEqual({ target: path.join(root, 'dist'), removed: true })
  expect([old, kept, path.join(outside, 'film.mp4')].map(existsSync)).toEqual([false, true, true])
  expect((await cleanDist(root, { log })).removed).toBe(false)

  // Now `dist` itself is the link.
  symlinkSync(outside, path.join(root, 'dist'), 'junction')
  expect((await cleanDist(root, { log })).removed).toBe(true)
  expect(existsSync(path.join(outside, 'film.mp4'))).toBe(true)
})

// Each case replaces one file of the valid project, or deletes it where the content is null. The
// old build must outlive the refusal.
test.each<[string, string, string | null, string]>([
  ['live presets', 'dist/LIVE_preset_data/show.zip', '', '检测到直播预设数据位于构建目录'],
  ['another project', 'package.json', '{"name": "other"}', '项目名称不匹配，拒绝清理: other'],
  ['other results', 'package.json', '{"name": "vessarine"}', '打包输出目录不是 dist'],
  ['no project at all', 'package.json', 'not json', '无法确认前端项目身份'],
  ['a project without its program', 'app/main.ts', null, '缺少前端入口 main'],
])('cleaning refuses to delete %s', async (_, name, content, message) => {
  const old = place('dist/old.exe')
  if (content === null) rmSync(path.join(root, name))
  else place(name, content)
  await expect(cleanDist(root, { log })).rejects.toThrow(message)
  expect(existsSync(old)).toBe(true)
})

test('cleaning can be started from the command line', async () => {
  const printError = vi.spyOn(console, 'error')
  const clean = () => runRelease(['clean-dist'], { ...workshopFrom({}), root, print: log })
  const old = place('dist/old.exe')
  expect([await clean(), existsSync(old)]).toEqual([0, false])
  place('package.json', '{"name": "other"}')
  expect(await clean()).toBe(1)
  expect(printError).toHaveBeenCalledWith('[clean-dist] 项目名称不匹配，拒绝清理: other')
})

// An empty name gives the project's root itself. `Dist` fails because the name is compared with
// its case.
test.each(['', 'dist-old', 'dist/win-unpacked', 'Dist'])('only `dist` is a target, not "%s"', name => {
  expect(() => assertSafeDistTarget(root, path.join(root, name))).toThrow('目标越界')
})
