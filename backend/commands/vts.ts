/*
 * Finds VTube Studio, tells whether it runs, restarts it and makes it ready, each as a command
 * that answers with a plain result. Apart from the search, the commands turn a folder into an
 * installation and hand that to the process functions. Where a folder fails `isVtsFolder`, the
 * slower `mayBeVtsFolder` decides between a disconnected disk and a wrong folder.
 */
import { isVtsFolder, mayBeVtsFolder, searchVts } from '../../platform/vts-search.ts'
import { type Text, textMembers } from '../../shared/text.ts'
import type { Command } from '../command.ts'
import { anyRunningProgram, closeProgram, installationAt, runningProgram, startProgram } from '../vts/installation.ts'

export const detect: Command = async ({ log }) => {
  const found = await searchVts((...parts) => log(parts.join(' ')))
  if (found) return { success: true, vts_root: found.folder, method: found.method }
  return { success: false, ...textMembers('error', notFound) }
}

const notFound: Text = {
  zh: '未找到 VTube Studio',
  en: 'VTube Studio was not found',
  ja: 'VTube Studio が見つかりませんでした',
}

/** Tells whether VTube Studio runs. The launcher polls this command, so it must stay cheap. */
export const checkVts: Command = async ({ args }) => {
  // Without a folder there is no installation to ask about, so any running copy counts.
  if (args.vtsFolder !== '') {
    const running = await runningProgram(installationAt(args.vtsFolder))
    return {
      success: true,
      vts_running: running !== null,
      ...(running ? { vts_started_at: running.startedAt } : {}),
      ...(isVtsFolder(args.vtsFolder) ? {} : await whyNotFound(args.vtsFolder)),
    }
  }
  return { success: true, vts_running: (await anyRunningProgram()) !== null }
}

/**
 * Called only after `isVtsFolder` has failed. The command still succeeds; for a given folder, the
 * absence of both fields means that it passed.
 */
async function whyNotFound(folder: string) {
  return (await mayBeVtsFolder(folder)) ? { vts_disk_away: true } : { vts_found: false }
}

/**
 * Closes VTube Studio and starts it again. Runs in a process of its own, which `prepare-encrypted-runtime` and
 * `launch-all` start.
 */
export const restartVts: Command = async ({ args }) => {
  const installation = installationAt(args.vtsFolder)
  // Closing must finish first: the start needs what it returns.
  const others = await closeProgram(installation, args.number('port', 0))
  await startProgram(installation, args.flag('use_steam'), others)
  return null
}

export const ensureVtsReady: Command = async ({ args, progress, log }) => {
  // An empty argument starts a search. If that finds nothing, the folder stays empty and meets the
  // same checks.
  const folder = args.vtsFolder || ((await searchVts())?.folder ?? '')
  if (!isVtsFolder(folder)) {
    if (await mayBeVtsFolder(folder)) return diskAway
    return { success: false, ...textMembers('error', wrongFolder) }
  }
  // Imported only once the folder has passed, so loading this module for the polled `checkVts`
  // doesn't itself load them.
  const { makeReady } = await import('../vts/readiness.ts')
  const { resultOf } = await import('../runtime/failures.ts')
  const options = { throughSteam: args.flag('use_steam'), keepsOpen: args.flag('keep_vts_open'), progress, log }
  return resultOf(() => makeReady(installationAt(folder), options))
}

const wrongFolder: Text = {
  zh: '所选文件夹不是 VTube Studio',
  en: 'This folder does not hold VTube Studio',
  ja: 'このフォルダーに VTube Studio はありません',
}

/**
 * Unlike the wrong-folder result, this one has a `code`, which tells the two apart in any
 * language.
 */
const diskAway = {
  success: false,
  code: 'VTS_FOLDER_MISSING',
  ...textMembers('error', {
    zh: 'VTube Studio 所在的磁盘未连接，请连接后重试',
    en: 'The disk with VTube Studio is not connected. Connect it and try again',
    ja: 'VTube Studio があるディスクが接続されていません。接続してからもう一度お試しください',
  }),
}
