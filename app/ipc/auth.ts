/*
 * Answers the page's requests about orders, authorization letters and streamer IDs. Most handlers
 * go through `ask`, which adds the current VTube Studio folder and leaves failures to `orRefusal`.
 * The streamer check calls the backend directly, because its failure needs an answer of its own
 * form. Saving images and opening a folder use `saveLetter` and `openFolder` under the same
 * `orRefusal`.
 */
import type { CommandName } from '../../backend/commands/index.ts'
import { statIfThere } from '../../platform/file-lookup.ts'
import type { LettersRead, StreamerCheck, StreamerContext } from '../../shared/letters.ts'
import { type Answer, errorText, type Result } from '../../shared/results.ts'
import { type Text, textMembers } from '../../shared/text.ts'
import { registerHandlers } from '../bridge/host.ts'
import { letterRequests } from '../bridge/letters.ts'
import { saveLetter } from '../lib/letter-folder.ts'
import type { BackendArguments } from '../lib/python-bridge.ts'
import { askBackend, orRefusal } from '../lib/service-answer.ts'
import { log, state } from '../lib/shared.ts'

export function register(): void {
  registerHandlers(letterRequests, {
    applyDouyinAuth: (orderId, character, platform, wherebuy, streamerName, streamerId, mail, partyName) =>
      ask('apply-douyin-auth', {
        order_id: orderId,
        character,
        platform,
        wherebuy,
        streamer_name: streamerName,
        streamer_id: streamerId,
        mail,
        party_name: partyName,
      }),
    updateAuthInfo: (orderId, character, platform, streamerName, streamerId, mail, partyName) =>
      ask('update-auth-info', {
        order_id: orderId,
        character,
        platform,
        streamer_name: streamerName,
        streamer_id: streamerId,
        mail,
        party_name: partyName,
      }),
    verifyDouyinStreamerId: verifyStreamer,
    checkAuthDownloadStatus: (orderId, character) => ask('check-auth-status', { order_id: orderId, character }),
    downloadAuthImages: (orderId, character) => ask('download-auth-images', { order_id: orderId, character }),
    getAuthRecords,
    // Gives the bare list. A failed request and an order without records both end as an empty
    // list; `getAuthRecords` keeps them apart.
    async getAuthRecordsByOrder(orderId) {
      const answer = await getAuthRecords(orderId)
      return answer.success ? (answer.records ?? []) : []
    },
    // An empty path sends no `vts` of its own, so `ask` keeps the current folder.
    getUserInfo: vtsPath => ask('get-user-info', vtsPath ? { vts: vtsPath } : {}),
    saveAuthImages: (images, character) => orRefusal('save-auth-images', () => saveLetter(images, character), {}),
    openFolder: folderPath => orRefusal('open-folder', () => openFolder(folderPath), {}),
  })
}

function ask<Reply extends Result>(command: CommandName, args: BackendArguments) {
  // `args` is spread last, so a `vts` in it wins: with `D:\VTS` from `getUserInfo`, the command
  // gets that folder and not `currentVtsRoot`. The root is read when the command is asked, not at
  // registration.
  return orRefusal(command, () => askBackend<Reply>(command, { vts: state.currentVtsRoot, ...args }), {})
}

function getAuthRecords(orderId: string) {
  return ask<LettersRead>('get-auth-records', { order_id: orderId })
}

/** Checks a streamer ID. A failed check never blocks the user. */
async function verifyStreamer(streamerId: string, context?: StreamerContext): Promise<StreamerCheck> {
  try {
    // The context is optional; without it these members are undefined and only the ID and the
    // folder carry information.
    const { license_id, order_id, character_name, character, platform } = context ?? {}
    // An empty `character_name` also gives way to `character`, because of `||`.
    const about = { license_id, order_id, character: character_name || character, platform }
    const args = { vts: state.currentVtsRoot, streamer_id: streamerId, ...about }
    // The `await` is needed: if the promise were returned as it is, a rejection would pass by the
    // `catch` below.
    return await askBackend('verify-douyin-streamer-id', args)
  } catch (error) {
    log().error('校验抖音ID失败:', errorText(error))
    const message = errorText(error)
    // `blocking: false` lets the page go on, while `valid: false` says that the ID wasn't
    // confirmed.
    return { success: false, valid: false, blocking: false, code: 'PROVIDER_ERROR', message }
  }
}

/** Opens a folder, but no file: Windows would run a program that it is asked to open. */
async function openFolder(folder: string): Promise<Answer> {
  try {
    const found = await statIfThere(folder)
    // A file gets the same answer as a missing folder and never reaches the shell.
    if (!found?.isDirectory()) return { success: false, ...textMembers('error', notFound(folder)) }
    await state.shell?.openPath(folder)
    return { success: true }
  } catch {
    return { success: false, ...textMembers('error', notOpened(folder)) }
  }
}

const notFound = (folder: string): Text => ({
  zh: `文件夹不存在: ${folder}`,
  en: `This folder doesn't exist: ${folder}`,
  ja: `フォルダーが存在しません: ${folder}`,
})
const notOpened = (folder: string): Text => ({
  zh: `无法打开此文件夹: ${folder}`,
  en: `This folder can't be opened: ${folder}`,
  ja: `フォルダーを開けません: ${folder}`,
})
