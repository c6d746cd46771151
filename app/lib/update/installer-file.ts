import os from 'node:os'
import path from 'node:path'
import { signerOf } from '../../../platform/authenticode.ts'
import { firstBytesOf, statIfReadable } from '../../../platform/file-lookup.ts'
import { isInside } from '../../../platform/files.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { compareVersions } from '../../../shared/versions.ts'
import { readProgramInfo } from './program-name.ts'

/** File name of every downloaded installer, whatever its release calls it. */
export const UPDATE_INSTALLER_FILENAME = 'update-setup.exe'

/** Only the launcher uses this folder, and empties it before each download. */
export function updateFolder(): string {
  return path.join(os.tmpdir(), 'vessarine-update')
}

export function validateDownloadedInstallerPath(file: unknown): string {
  const absolute = path.resolve(String(file ?? ''))
  if (!isInside(updateFolder(), absolute)) throw new Error('Invalid update installer path')
  return absolute
}

/** Thrown when the downloaded file is not an installer that may be started. */
export class InvalidInstaller extends Error {}

const minInstallerBytes = 256 * 1024

/**
 * Returns the size of a valid installer: complete, signed by the signer of our releases, and for this product. With
 * `version`, it must be that version too, since addresses are typed by hand.
 */
export async function validateInstallerFile(file: string, version = ''): Promise<number> {
  const size = await waitForFileReady(file)
  if (size < minInstallerBytes) throw new InvalidInstaller(`安装包文件异常偏小 (${size} bytes)`)
  if (!(await isProgram(file)) || !(await hasOurSignature(file))) {
    throw new InvalidInstaller('下载内容不是有效的 Windows 安装程序')
  }
  const [found, own] = await Promise.all([file, process.execPath].map(readProgramInfo))
  // a launcher that runs from the source tree has no product name
  const isOtherProduct = own?.product && own.product !== found?.product
  if (isOtherProduct || (version && compareVersions(version, found?.version ?? '') !== 0)) {
    throw new InvalidInstaller(`下载到的是 ${found?.product} ${found?.version}，不是所需的版本`)
  }
  return size
}

/** Waits until the file is there: a virus scanner may lock a new file for a moment. */
export async function waitForFileReady(file: string, timeoutMs = 5000): Promise<number> {
  const end = Date.now() + timeoutMs
  for (;;) {
    const found = await statIfReadable(file)
    if (found?.isFile() && found.size > 0) return found.size
    if (Date.now() >= end) throw new InvalidInstaller('安装包文件未就绪')
    await delay(200)
  }
}

export async function isProgram(file: string): Promise<boolean> {
  return (await firstBytesOf(file, 2)).toString('latin1') === 'MZ'
}

/** True when the file has the same signer as this launcher. Somebody else's valid signature is not enough. */
async function hasOurSignature(file: string): Promise<boolean> {
  const [signer, expected] = await Promise.all([signerOf(file), expectedSigner()])
  return signer !== null && signer === expected
}

/** Signer of this launcher. `QUOREL_UPDATE_SIGNER` names another one, in case our certificate changes. */
export async function expectedSigner(): Promise<string | null> {
  return process.env.QUOREL_UPDATE_SIGNER || signerOf(process.execPath)
}
