import { stat } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { signerOf } from '../../../platform/authenticode.ts'
import { beginningOf, isInside } from '../../../platform/files.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { compareVersions } from '../../../shared/versions.ts'
import { nameOfProgram } from './program-name.ts'

/** The one name and place of a downloaded installer, whatever its release calls it. */
export const UPDATE_INSTALLER_FILENAME = 'update-setup.exe'

/** Belongs to the launcher alone, which empties it before each download. */
export function updateFolder(): string {
  return path.join(os.tmpdir(), 'vessarine-update')
}

export function validateDownloadedInstallerPath(file: unknown): string {
  const absolute = path.resolve(String(file ?? ''))
  if (!isInside(updateFolder(), absolute)) throw new Error('Invalid update installer path')
  return absolute
}

/** What lies there is no installer that may be started. */
export class UnfitInstaller extends Error {}

const smallest = 256 * 1024

/**
 * Gives the size of an installer that may be started: whole, signed by whoever signs our releases, and of this product. Of
 * the announced version, too, when one is named: addresses are typed by hand.
 */
export async function validateInstallerFile(file: string, version = ''): Promise<number> {
  const size = await waitForFileReady(file)
  if (size < smallest) throw new UnfitInstaller(`安装包文件异常偏小 (${size} bytes)`)
  if (!(await isProgram(file)) || !(await isOurs(file))) {
    throw new UnfitInstaller('下载内容不是有效的 Windows 安装程序')
  }
  const [found, own] = await Promise.all([file, process.execPath].map(nameOfProgram))
  // run from the source tree, the launcher has no name of its own
  const isOther = own?.product && own.product !== found?.product
  if (isOther || (version && compareVersions(version, found?.version ?? '') !== 0)) {
    throw new UnfitInstaller(`下载到的是 ${found?.product} ${found?.version}，不是所需的版本`)
  }
  return size
}

/** A virus scanner may hold a new file for a moment. */
export async function waitForFileReady(file: string, patience = 5000): Promise<number> {
  const end = Date.now() + patience
  for (;;) {
    const size = await stat(file).then(
      found => (found.isFile() ? found.size : 0),
      () => 0,
    )
    if (size > 0) return size
    if (Date.now() >= end) throw new UnfitInstaller('安装包文件未就绪')
    await delay(200)
  }
}

export async function isProgram(file: string): Promise<boolean> {
  return (await beginningOf(file, 2)).toString('latin1') === 'MZ'
}

/** Any program with a valid signature would do harm as well as another, so it must be the signer of this launcher. */
async function isOurs(file: string): Promise<boolean> {
  const [signer, expected] = await Promise.all([signerOf(file), expectedSigner()])
  return signer !== null && signer === expected
}

/** A setting, for a launcher whose next version is signed by somebody else. */
export async function expectedSigner(): Promise<string | null> {
  return process.env.QUOREL_UPDATE_SIGNER || signerOf(process.execPath)
}
