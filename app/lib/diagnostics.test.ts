/*
 * Checks what a user gets after a crash or a failed start: the crash log on the desktop, and the
 * title and text of the error box. Temporary home folders and stubbed environment variables steer
 * the modules, which each test imports only after the stubs are in place. The log tests write to
 * the same desktop file, and a later crash replaces the earlier log.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'

/**
 * `vi.mock` is moved above the imports, so its factory can only use a mock that is hoisted too.
 * The mock returns undefined, neither 1 nor null, so `showStartupError` ends after the box and
 * opens neither the release page nor Notepad.
 */
const showErrorBox = vi.hoisted(() => vi.fn())
vi.mock('../../platform/shell/index.ts', () => ({ showErrorBox }))

const home = mkdtempSync(path.join(os.tmpdir(), 'launcher-home-'))
afterAll(() => rmSync(home, { recursive: true }))

beforeEach(() => {
  // Module state such as `isQuitting` would otherwise carry over from one test to the next.
  vi.resetModules()
  showErrorBox.mockClear()
  vi.stubEnv('HOME', home)
  vi.stubEnv('USERPROFILE', home)
  vi.stubEnv('LAUNCHER_BACKEND', '/missing/backend.ts')
})

test('an uncaught exception leaves a crash log and tells the user what is missing', async () => {
  const { reportCrash } = await import('./diagnostics.ts')
  // Needs no `await`: `reportCrash` writes the log and calls `showErrorBox` before it first gives
  // up control.
  reportCrash(new Error('broken 模型'))
  const log = readFileSync(path.join(home, 'Desktop', 'launcher_crash_log.txt'), 'utf8')
  expect(log).toMatch(/^Crash at \d{4}-.*Z\nError: broken 模型\n/)
  const details = JSON.parse(log.slice(log.indexOf('\nDiagnostics:\n') + '\nDiagnostics:\n'.length))
  expect(details.issues).toEqual(['后端程序文件不存在: /missing/backend.ts'])
  expect(showErrorBox).toHaveBeenCalledOnce()
})

// The chosen language wins over that of the system: zh-CN on an en-US system gives Chinese text.
// With null or undefined the system decides, and C.UTF-8 gets the title in two languages.
test.each([
  [
    'zh-CN',
    'en-US',
    '启动失败 / Startup Failed',
    '- 后端程序: 不存在\n\n发现的问题:\n- 后端程序文件不存在: /b.ts\n- EACCES\n\n解决方案:',
  ],
  [null, 'C.UTF-8', '启动失败 / Startup Failed', '启动器无法正常启动'],
  [null, 'ja', '起動に失敗しました', '- バックエンドプログラムが見つかりません: /b.ts'],
  [undefined, 'de-DE', 'Startup Failed', '- The backend program is missing: /b.ts'],
])('a user of %s on a system in %s reads a startup error in one language', async (chosen, system, title, part) => {
  const { languageOf } = await import('./page-language.ts')
  const { startupErrorBox } = await import('./startup-error.ts')
  const diagnostics = { windowsVersion: '11', backendExists: false, issues: ['后端程序文件不存在: /b.ts', 'EACCES'] }
  const box = startupErrorBox(diagnostics, languageOf(chosen, system))
  expect(box.title).toBe(title)
  expect(box.message).toContain(part)
})

test('a startup error names problems with the lock and the browser in the user’s language', async () => {
  const { lockProblems } = await import('../../platform/shell/instance-lock.ts')
  const { browserProblems } = await import('../../platform/shell/find-browser.ts')
  const { startupErrorBox } = await import('./startup-error.ts')
  const issues = [lockProblems.silent, browserProblems.disobedient]
  const { message } = startupErrorBox({ windowsVersion: '11', backendExists: true, issues }, 'ja')
  expect(message).toContain('- ランチャーはすでに起動していますが応答しません')
  expect(message).toContain('- ブラウザーがランチャーの操作を受け付けません')
})

test('a crash message names a data folder that cannot be written, and not what follows from it', async () => {
  const file = path.join(home, 'no folder')
  // A file in place of the parent folder makes creating the data folder fail, whatever rights the
  // user running the test has.
  writeFileSync(file, '')
  vi.stubEnv('LAUNCHER_USER_DATA', path.join(file, 'data'))
  const { reportCrash } = await import('./diagnostics.ts')
  await reportCrash(new Error('x'), ['The browser ended'])
  const message = showErrorBox.mock.calls[0]?.[1]
  expect(message).toContain(path.join(file, 'data'))
  expect(message).not.toContain('The browser ended')
  // `beforeEach` doesn't set `LAUNCHER_USER_DATA` again, so the unusable folder would stay in
  // force for the next test.
  vi.unstubAllEnvs()
})

test('a crash while the launcher quits is logged but shows no message', async () => {
  const { reportCrash } = await import('./diagnostics.ts')
  const { state } = await import('./shared.ts')
  // Both imports come after the same module reset, so this is the `state` object that
  // `reportCrash` reads.
  state.isQuitting = true
  reportCrash('late')
  expect(readFileSync(path.join(home, 'Desktop', 'launcher_crash_log.txt'), 'utf8')).toContain('\nlate\n')
  expect(showErrorBox).not.toHaveBeenCalled()
})
