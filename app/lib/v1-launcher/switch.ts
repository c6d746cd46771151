import { rm } from 'node:fs/promises'
import path from 'node:path'
import { signerOf } from '../../../platform/authenticode.ts'
import { downloadFile } from '../../../platform/download.ts'
import { driveExists } from '../../../platform/drives.ts'
import { existsIfReadable, lstatIfThere } from '../../../platform/file-lookup.ts'
import { removeWithRetry } from '../../../platform/files.ts'
import { DownloadInterrupted } from '../../../platform/web-request.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { errorText, failure } from '../../../shared/results.ts'
import { isSecure } from '../../../shared/secure-address.ts'
import { normalizeVirtualDrive } from '../../../shared/virtual-drive.ts'
import type { V1SwitchResult } from '../../bridge/update.ts'
import { pageLanguage } from '../page-language.ts'
import { finishBeforeQuit, windowClosed } from '../quit-tasks.ts'
import { Registry } from '../registry.ts'
import { log, sendToPage, state } from '../shared.ts'
import { expectedSigner } from '../update/installer-file.ts'
import { replaceV1LauncherAtomically, validatePortableExecutable } from './program-file.ts'
import {
  assertDomesticV1DownloadUrl,
  getGiteeLatestReleaseUrl,
  getGithubLatestReleaseUrl,
  v1Releases,
} from './release-asset.ts'
import { type SwitchTexts, switchTexts } from './texts.ts'

/** Folder and file name of the V1 launcher, and the texts for the user. */
interface Target {
  readonly isCN: boolean
  readonly folder: string
  readonly program: string
  readonly texts: SwitchTexts
}

/** Downloads the V1 launcher without installing it, so that the models stay in VTube Studio meanwhile. */
export function fetchV1Launcher(vtsRoot: string, isCN: boolean): Promise<V1SwitchResult> {
  return withTarget(vtsRoot, isCN, async target => {
    const temporary = await fetchProgram(target)
    return temporary ? { success: true } : failure(target.texts.noAddress)
  })
}

/** Installs the V1 launcher in the VTube Studio folder, starts it and closes this launcher. */
export function switchToV1Launcher(vtsRoot: string, isCN: boolean): Promise<V1SwitchResult> {
  return withTarget(vtsRoot, isCN, async target => {
    const { folder, program, texts } = target
    const letter = normalizeVirtualDrive(state.launcherSettings.virtualDrive)
    if (await driveExists(letter)) return { ...failure(texts.driveInUse(letter)), code: 'V1_RUNTIME_STILL_ACTIVE' }
    const temporary = await fetchProgram(target)
    if (!temporary) return failure(texts.noAddress)
    sendProgress(95, texts.starting)
    const replacing = replaceV1LauncherAtomically(temporary, path.join(folder, program)).catch(error => {
      log().error('[V1 Fallback]', errorText(error))
      throw new ReasonForUser(texts.notReplaced(program))
    })
    await replacing.finally(() => rm(temporary, { force: true }))
    const launcherPath = path.join(vtsRoot, program)
    return { ...(await launchV1AndCloseV2(launcherPath, texts)), launcherPath, folderPath: folder }
  })
}

async function withTarget(
  vtsRoot: string,
  isCN: boolean,
  run: (target: Target) => Promise<V1SwitchResult>,
): Promise<V1SwitchResult> {
  const texts = switchTexts(pageLanguage(!isCN))
  if (!vtsRoot) return failure(texts.noFolder)
  const folder = path.resolve(vtsRoot)
  const program = isCN ? 'Kestrow.exe' : 'launcher.exe'
  try {
    const found = await lstatIfThere(folder)
    if (!found?.isDirectory()) return failure(texts.wrongFolder)
    return await run({ isCN, folder, program, texts })
  } catch (error) {
    log().error('[V1 Fallback] 错误:', errorText(error))
    return { ...failure(messageFor(error, texts)), launcherPath: path.join(vtsRoot, program), folderPath: vtsRoot }
  }
}

/** An error whose message is in the user's language. */
class ReasonForUser extends Error {}

/** Chooses the message for the user. Details such as an HTTP status only go to the log. */
function messageFor(error: unknown, texts: SwitchTexts): string {
  if (error instanceof DownloadInterrupted) return texts.unreachable
  if (error instanceof ReasonForUser) return texts.failed(error.message)
  const { code, syscall } = error as NodeJS.ErrnoException
  if (code === 'ENOSPC') return texts.failed(texts.diskFull)
  return texts.failed(syscall ? texts.folderRefused : texts.noRelease)
}

/** Path of a downloaded V1 launcher that is not installed yet. It is deleted when this launcher quits. */
let downloadedProgram: string | undefined
windowClosed.addEventListener('abort', () => downloadedProgram && finishBeforeQuit(removeWithRetry(downloadedProgram)))

/** Returns the path of the downloaded program. Null when the newest release has none. */
async function fetchProgram({ isCN, folder, program, texts }: Target): Promise<string | null> {
  if (downloadedProgram && path.dirname(downloadedProgram) === folder && existsIfReadable(downloadedProgram))
    return downloadedProgram
  log().info('[V1 Fallback] 获取并安装最新 V1 启动器...')
  sendProgress(0, texts.looking)
  const address = isCN
    ? await getGiteeLatestReleaseUrl(v1Releases().cnRepository, program)
    : await getGithubLatestReleaseUrl(v1Releases().globalRepository, program)
  if (!address) return null
  sendProgress(10, texts.downloading)
  const temporary = path.join(folder, `.${program}.v1-download-${process.pid}-${Date.now()}.tmp`)
  try {
    await download(temporary, address, isCN, texts)
    await validatePortableExecutable(temporary).catch(error => {
      log().error('[V1 Fallback]', errorText(error))
      throw new ReasonForUser(texts.damaged)
    })
    if (!(await isSignedByMaker(temporary))) throw new ReasonForUser(texts.notSigned)
    // The user has closed the launcher during the download, so don't install another one
    windowClosed.throwIfAborted()
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  downloadedProgram = temporary
  return temporary
}

const maxBytes = 256 * 1024 ** 2

function download(file: string, address: string, isCN: boolean, texts: SwitchTexts): Promise<void> {
  return downloadFile(file, address, {
    addressOf: isCN ? assertDomesticV1DownloadUrl : secureAddress,
    redirectStatuses: [301, 302, 307, 308],
    messages: {
      tooManyRedirects: 'Too many redirects',
      withoutLocation: () => 'V1 download redirect is missing a location',
    },
    isNewFile: true,
    signal: windowClosed,
    timeoutMs: 60_000,
    onProgress(received, length) {
      if (length > maxBytes) throw new Error('V1 launcher download is too large')
      if (received > maxBytes) throw new Error('V1 launcher download exceeded the size limit')
      if (length === 0) return
      const percent = Math.round((received * 100) / length)
      sendProgress(10 + percent * 0.8, texts.percent(percent))
    },
  })
}

function secureAddress(address: string): URL {
  const url = URL.parse(address)
  if (!url || !isSecure(url)) throw new Error('Unsafe V1 download URL')
  return url
}

/**
 * Checks who signed the V1 launcher. Its early versions were unsigned: `QUOREL_V1_UNSIGNED` lets these pass, but never
 * a foreign signature.
 */
async function isSignedByMaker(file: string): Promise<boolean> {
  const signer = await signerOf(file)
  if (signer === null) return process.env.QUOREL_V1_UNSIGNED === 'allowed'
  return signer === (process.env.QUOREL_V1_SIGNER || (await expectedSigner()))
}

async function launchV1AndCloseV2(program: string, texts: SwitchTexts): Promise<V1SwitchResult> {
  log().info('[V1 Fallback] 启动V1启动器:', program)
  try {
    await state.shell?.openPath(program)
  } catch (error) {
    log().error('[V1 Fallback] 启动V1失败:', errorText(error))
    return failure(texts.notStarted)
  }
  // Otherwise Windows would start our model runtime beside the V1 launcher. The next start of this launcher creates the
  // entry again.
  await Registry.setRuntimeAutostart(false)
  await delay(2000)
  await state.shell?.dialogs.showMessage({
    kind: 'information',
    title: texts.done,
    message: texts.started(program).join('\n\n'),
    buttons: ['OK'],
    cancel: 0,
  })
  setTimeout(() => void state.mainWindow?.close().catch(() => {}), 100)
  return { success: true }
}

function sendProgress(percent: number, message: string): void {
  sendToPage('v1-download-progress', { percent, message })
}
