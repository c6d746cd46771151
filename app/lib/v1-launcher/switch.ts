import { existsSync } from 'node:fs'
import { lstat, rm } from 'node:fs/promises'
import path from 'node:path'
import { signerOf } from '../../../platform/authenticode.ts'
import { driveExists } from '../../../platform/drives.ts'
import { removePatiently } from '../../../platform/files.ts'
import { delay } from '../../../shared/async/time-limit.ts'
import { errorText, failure } from '../../../shared/results.ts'
import { isSecure } from '../../../shared/secure-address.ts'
import { normalizeVirtualDrive } from '../../../shared/virtual-drive.ts'
import type { V1SwitchResult } from '../../bridge/update.ts'
import { ConnectionLost, downloadFile } from '../download.ts'
import { toTheEnd, windowClosed } from '../last-works.ts'
import { pageLanguage } from '../page-language.ts'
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

/** Where the launcher of the previous generation goes, and what the user reads on the way. */
interface Target {
  readonly isCN: boolean
  readonly folder: string
  readonly program: string
  readonly texts: SwitchTexts
}

/** Brings it onto this computer, beside its place, and changes nothing else: the models are still on stage. */
export function fetchV1Launcher(vtsRoot: string, isCN: boolean): Promise<V1SwitchResult> {
  return attempt(vtsRoot, isCN, async target => {
    const temporary = await fetchProgram(target)
    return temporary ? { success: true } : failure(target.texts.noAddress)
  })
}

/** Puts it into the VTube Studio folder, starts it and ends this launcher. */
export function switchToV1Launcher(vtsRoot: string, isCN: boolean): Promise<V1SwitchResult> {
  return attempt(vtsRoot, isCN, async target => {
    const { folder, program, texts } = target
    const letter = normalizeVirtualDrive(state.launcherSettings.virtualDrive)
    if (await driveExists(letter)) return { ...failure(texts.driveInUse(letter)), code: 'V1_RUNTIME_STILL_ACTIVE' }
    const temporary = await fetchProgram(target)
    if (!temporary) return failure(texts.noAddress)
    tell(95, texts.starting)
    const replacing = replaceV1LauncherAtomically(temporary, path.join(folder, program))
    await replacing.finally(() => rm(temporary, { force: true }))
    const launcherPath = path.join(vtsRoot, program)
    return { ...(await launchV1AndCloseV2(launcherPath, texts)), launcherPath, folderPath: folder }
  })
}

async function attempt(
  vtsRoot: string,
  isCN: boolean,
  run: (target: Target) => Promise<V1SwitchResult>,
): Promise<V1SwitchResult> {
  const texts = switchTexts[pageLanguage(!isCN)]
  if (!vtsRoot) return failure(texts.noFolder)
  const folder = path.resolve(vtsRoot)
  const found = await lstat(folder).catch(() => null)
  if (!found?.isDirectory()) return failure(texts.wrongFolder)
  const program = isCN ? 'Kestrow.exe' : 'launcher.exe'
  try {
    return await run({ isCN, folder, program, texts })
  } catch (error) {
    log().error('[V1 Fallback] 错误:', errorText(error))
    const advice = error instanceof ConnectionLost ? texts.unreachable : texts.failed(errorText(error))
    return { ...failure(advice), launcherPath: path.join(vtsRoot, program), folderPath: vtsRoot }
  }
}

/** Waits beside its place until the models have been given back, or until the launcher ends. */
let fetched: string | undefined
windowClosed.addEventListener('abort', () => fetched && toTheEnd(removePatiently(fetched)))

/** Null when the newest release has no program. */
async function fetchProgram({ isCN, folder, program, texts }: Target): Promise<string | null> {
  if (fetched && path.dirname(fetched) === folder && existsSync(fetched)) return fetched
  log().info('[V1 Fallback] 获取并安装最新 V1 启动器...')
  tell(0, texts.looking)
  const address = isCN
    ? await getGiteeLatestReleaseUrl(v1Releases().cnRepository, program)
    : await getGithubLatestReleaseUrl(v1Releases().globalRepository, program)
  if (!address) return null
  tell(10, texts.downloading)
  const temporary = path.join(folder, `.${program}.v1-download-${process.pid}-${Date.now()}.tmp`)
  try {
    await download(temporary, address, isCN, texts)
    await validatePortableExecutable(temporary).catch(error => {
      log().error('[V1 Fallback]', errorText(error))
      throw new Error(texts.damaged)
    })
    if (!(await isOfItsMaker(temporary))) throw new Error(texts.notSigned)
    // Whoever closes the launcher meanwhile wants no other
    windowClosed.throwIfAborted()
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
  fetched = temporary
  return temporary
}

const mostBytes = 256 * 1024 ** 2

function download(file: string, address: string, isCN: boolean, texts: SwitchTexts): Promise<void> {
  return downloadFile(file, address, {
    addressOf: isCN ? assertDomesticV1DownloadUrl : secureAddress,
    redirectStatuses: [301, 302, 307, 308],
    mostRedirects: 10,
    texts: {
      tooManyRedirects: 'Too many redirects',
      withoutLocation: () => 'V1 download redirect is missing a location',
    },
    isNewFile: true,
    signal: windowClosed,
    mayBegin(length) {
      if (length > mostBytes) throw new Error('V1 launcher download is too large')
    },
    onPiece(received, length) {
      if (received > mostBytes) throw new Error('V1 launcher download exceeded the size limit')
      if (length === 0) return
      const percent = Math.round((received * 100) / length)
      tell(10 + percent * 0.8, texts.percent(percent))
    },
  })
}

function secureAddress(address: string): URL {
  const url = URL.parse(address)
  if (!url || !isSecure(url)) throw new Error('Unsafe V1 download URL')
  return url
}

/** The previous launcher was not always signed: a build may let one pass that has no signature, never a foreign one. */
async function isOfItsMaker(file: string): Promise<boolean> {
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
    return failure(texts.notStarted(errorText(error)))
  }
  // Else Windows would bring our models up beside it. The next start of this launcher renews the entry.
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

function tell(percent: number, message: string): void {
  sendToPage('v1-download-progress', { percent, message })
}
