import { lstat, readdir, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { errorText } from '../../shared/results.ts'
import type { Command } from '../command.ts'
import { removeAbandoned } from '../unfinished.ts'

const downloadedInstaller = path.join('vessarine-update', 'update-setup.exe')

/** Left by a launcher or a command that was ended in the middle. Those younger than a day may still be in use. */
const leftovers =
  /^(launcher-(output|reg)-\w{6}|model-repair-\w{6}|cp-share-payload-\d+-\w+\.json|live2d-official-preset-.+)$/
const day = 24 * 60 * 60_000

/** Removes what the launcher itself has left behind, above all in the temporary folder. What cannot be removed now waits for the next time. */
export const cleanupTemp: Command = async ({ log }) => {
  const folder = os.tmpdir()
  const names = (await readdir(folder).catch(() => [])).filter(name => leftovers.test(name))
  const removed: string[] = []
  for (const name of [downloadedInstaller, ...names]) {
    const place = path.join(folder, name)
    const found = await lstat(place).catch(() => null)
    if (!found || (name !== downloadedInstaller && Date.now() - found.mtimeMs < day)) continue
    try {
      await rm(place, { recursive: true, force: true })
      removed.push(name)
    } catch (error) {
      log(errorText(error))
    }
  }
  await removeAbandoned().catch(error => log(errorText(error)))
  return { success: true, removed }
}
