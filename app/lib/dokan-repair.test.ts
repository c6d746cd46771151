/*
 * Runs the driver repair against a temporary folder that stands in for both the Windows folder and
 * the launcher's work folder. A shell script plays the installer: it records its arguments in a
 * file, and its further lines decide how the repair goes on. Each test gets freshly loaded
 * modules, because the repair remembers its one attempt in module variables.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

let folder: string
let opened: string[]
let repair: typeof import('./dokan-repair.ts')
/**
 * A function, since `folder` changes before each test.
 */
const installer = () => path.join(folder, 'DokanSetup.exe')

/** Loads the modules again, with temporary folders for Windows and the installer. */
beforeEach(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-dokan-'))
  opened = []
  vi.stubEnv('WINDIR', path.join(folder, 'Windows'))
  vi.resetModules()
  const { CONFIG, state } = await import('./shared.ts')
  CONFIG.pythonWorkDir = folder
  // Records the path instead of opening anything, so `opened` shows whether the visible installer
  // was asked for.
  state.shell = { openPath: async (file: string) => opened.push(file) } as never
  repair = await import('./dokan-repair.ts')
})

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/** Skipped on Windows, where the installer can't be replaced by a script. */
const testWithInstaller = test.skipIf(process.platform === 'win32')

function writeInstaller(...lines: string[]): void {
  // `execFile` starts the script directly, which takes the `#!` line and the executable mode.
  writeFileSync(installer(), ['#!/bin/sh', `echo "$@" >> '${folder}/runs'`, ...lines, ''].join('\n'), { mode: 0o755 })
}

/**
 * Creates only the folder and returns the driver's path. The driver counts as present once the
 * caller or the script creates that file.
 */
function installDriver(): string {
  const drivers = path.join(folder, 'Windows', 'Sysnative', 'drivers')
  mkdirSync(drivers, { recursive: true })
  return path.join(drivers, 'dokan2.sys')
}

testWithInstaller('a missing driver is installed silently, once per run', async () => {
  writeInstaller('sleep 0.1')
  const both = await Promise.all([repair.repairMissingDokan(), repair.repairMissingDokan()])
  // Either call may be the one that runs the installer, so the results are compared without regard
  // to order.
  expect(both).toContainEqual({ success: true, status: 'completed', exitCode: 0, setupPath: installer(), error: '' })
  expect(both).toContainEqual(expect.objectContaining({ success: false, status: 'already_attempted' }))
  expect(readFileSync(path.join(folder, 'runs'), 'utf8')).toBe('/quiet /norestart\n')
})

testWithInstaller('an installer that fails is opened for the user', async () => {
  writeInstaller('exit 5')
  expect(await repair.repairMissingDokan()).toMatchObject({
    success: false,
    status: 'visible_installer_opened',
    exitCode: 5,
    visibleOpened: true,
    openError: '',
  })
  expect(opened).toEqual([installer()])
})

testWithInstaller('a driver that is there after a failure calls for another try, not for the installer', async () => {
  // The file appears only while the script runs: the check before the installer finds no driver,
  // the one after exit code 5 does.
  writeInstaller(`touch '${installDriver()}'`, 'exit 5')
  expect(await repair.repairMissingDokan()).toMatchObject({ success: false, status: 'runtime_changed_retry' })
  expect(opened).toEqual([])
})

test('an old driver is never touched, and a missing installer uses up the one try', async () => {
  expect(await repair.repairMissingDokan()).toMatchObject({ success: false, status: 'setup_missing' })
  expect(await repair.repairMissingDokan()).toMatchObject({ success: false, status: 'already_attempted' })
  writeFileSync(installDriver(), '')
  // The driver check comes before the check for an earlier attempt, so the status changes although
  // the try is used up.
  expect(await repair.repairMissingDokan()).toMatchObject({ success: false, status: 'not_missing_manual_repair' })
})
