/*
 * Repairs a missing driver by running its installer without a window, and falls back to opening
 * the installer for the user. The driver files are looked up before the run, and again after a
 * failure, since the installer may have put them there all the same. Outcomes are returned as a
 * status instead of being thrown, and module variables limit the attempts for as long as the
 * process lives.
 */
import { execFile } from 'node:child_process'
import path from 'node:path'
import { windowsFolder } from '../../platform/environment.ts'
import { lstatIfReadable, lstatIfThere } from '../../platform/file-lookup.ts'
import { type Answer, errorText } from '../../shared/results.ts'
import type { DokanInstallation } from '../bridge/models.ts'
import { CONFIG, state } from './shared.ts'

let silentRepairAttempted = false
let visibleInstallerOpened = false

/**
 * Installs the virtual drive's driver silently, at most once per run. Only when it is missing: the user has to remove
 * an old one and restart Windows.
 */
export async function repairMissingDokan(): Promise<DokanInstallation> {
  if (await hasDriverFile()) return notRun('not_missing_manual_repair')
  if (silentRepairAttempted) return notRun('already_attempted')
  // Set with no `await` after the check, so that of two simultaneous calls only one starts the
  // installer. It also stays set when the installer turns out to be missing.
  silentRepairAttempted = true

  const run = await runInstaller()
  // Only `failed` leads on to the visible installer. `completed`, `reboot_required` and
  // `setup_missing` are final.
  if (run.status !== 'failed') return run
  if (await hasDriverFile()) return { ...run, status: 'runtime_changed_retry' }
  if (visibleInstallerOpened || !(await isRegularFile(installer()))) return run
  visibleInstallerOpened = true
  // The status is replaced, while `exitCode` and `error` still describe the silent run: after exit
  // code 5 the answer has `visible_installer_opened` and 5.
  return { ...run, ...(await openInstaller()) }
}

/** Opens the Windows settings in which the user can remove an old driver. */
export async function openDokanAppsSettings(): Promise<Answer> {
  try {
    await state.shell?.openExternal('ms-settings:appsfeatures')
    return { success: true }
  } catch (error) {
    return { success: false, error: errorText(error) }
  }
}

function installer(): string {
  return path.join(CONFIG.pythonWorkDir, 'DokanSetup.exe')
}

function notRun(status: string): DokanInstallation {
  return { success: false, status, exitCode: null, setupPath: installer(), error: '' }
}

async function runInstaller(): Promise<DokanInstallation> {
  const setupPath = installer()
  if (!(await isRegularFile(setupPath))) return notRun('setup_missing')
  return new Promise(resolve => {
    const options = { cwd: path.dirname(setupPath), windowsHide: true }
    execFile(setupPath, ['/quiet', '/norestart'], options, error => {
      if (!error) return resolve({ success: true, status: 'completed', exitCode: 0, setupPath, error: '' })
      // `code` is a number when the installer ran and exited, but a string such as `EACCES` when
      // it couldn't be started. The latter gives null.
      const exitCode = typeof error.code === 'number' ? error.code : null
      const status = exitCode === 3010 ? 'reboot_required' : 'failed'
      resolve({ success: false, status, exitCode, setupPath, error: error.message })
    })
  })
}

async function openInstaller(): Promise<{ status: string; visibleOpened: boolean; openError: string }> {
  try {
    await state.shell?.openPath(installer())
    return { status: 'visible_installer_opened', visibleOpened: true, openError: '' }
  } catch (error) {
    return { status: 'visible_open_failed', visibleOpened: false, openError: errorText(error) }
  }
}

async function hasDriverFile(): Promise<boolean> {
  // A 32-bit process on 64-bit Windows is redirected away from the real `System32` and reaches it
  // only as `Sysnative`. For other processes that name doesn't exist, so both are tried, and one
  // file found is enough.
  for (const system of ['System32', 'Sysnative']) {
    for (const file of ['dokan2.dll', path.join('drivers', 'dokan2.sys')]) {
      if (await mayExist(path.join(windowsFolder(), system, file))) return true
    }
  }
  return false
}

/** True when the file exists, or when the system doesn't say. */
async function mayExist(file: string): Promise<boolean> {
  try {
    return (await lstatIfThere(file)) !== null
  } catch {
    // In doubt the driver counts as present, so that the installer never runs over one that merely
    // couldn't be examined.
    return true
  }
}

async function isRegularFile(file: string): Promise<boolean> {
  // Here doubt counts the other way: without file information there is no installer to start.
  return (await lstatIfReadable(file))?.isFile() ?? false
}
