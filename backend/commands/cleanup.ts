import { lstat, readdir, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { isTemporaryName } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { errorText } from '../../shared/results.ts'
import type { Command } from '../command.ts'
import { removeAbandoned } from '../unfinished.ts'

/** Left by a launcher or a command that was ended in the middle. Those younger than a day may still be in use. */
const leftovers =
  /^(launcher-(output|reg)-\w{6}|model-repair-\w{6}|cp-share-payload-\d+-\w+\.json|live2d-official-preset-.+)$/
const day = 24 * 60 * 60_000

/** Removes what the launcher itself has left behind, above all in the temporary folder. What cannot be removed now waits for the next time. */
export const cleanupTemp: Command = async ({ log }) => {
  const installer = path.join(os.tmpdir(), 'vessarine-update', 'update-setup.exe')
  const state = backendStateFolder()
  const catalogues = await placesIn(path.join(state, 'catalogue'), () => true)
  const unfinished = [state, ...catalogues].map(folder => placesIn(folder, isTemporaryName))
  const places = [await placesIn(os.tmpdir(), name => leftovers.test(name)), ...(await Promise.all(unfinished))].flat()
  const removed: string[] = []
  for (const place of [installer, ...places]) {
    const found = await lstat(place).catch(() => null)
    if (!found || (place !== installer && Date.now() - found.mtimeMs < day)) continue
    try {
      await rm(place, { recursive: true, force: true })
      removed.push(path.basename(place))
    } catch (error) {
      log(errorText(error))
    }
  }
  await removeAbandoned().catch(error => log(errorText(error)))
  return { success: true, removed }
}

async function placesIn(folder: string, isLeftover: (name: string) => boolean): Promise<readonly string[]> {
  const names = await readdir(folder).catch(() => [])
  return names.filter(isLeftover).map(name => path.join(folder, name))
}
