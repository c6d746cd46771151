import { rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { lstatIfReadable, namesIfReadable } from '../../platform/file-lookup.ts'
import { isTemporaryName } from '../../platform/files.ts'
import { backendStateFolder } from '../../platform/folders.ts'
import { errorText } from '../../shared/results.ts'
import type { Command } from '../command.ts'
import { removeAbandoned } from '../unfinished.ts'

/**
 * Temporary files that the launcher or a command leaves when it is killed. Files younger than a day may still be in
 * use.
 */
const leftovers =
  /^(launcher-(output|reg)-\w{6}|model-repair-\w{6}|cp-share-payload-\d+-\w+\.json|live2d-official-preset-.+)$/
const dayMs = 24 * 60 * 60_000

/**
 * Deletes temporary files that the launcher has left behind. A file that can't be deleted now is tried again at the
 * next cleanup.
 */
export const cleanupTemp: Command = async ({ log }) => {
  const installer = path.join(os.tmpdir(), 'vessarine-update', 'update-setup.exe')
  const state = backendStateFolder()
  const scanCaches = await pathsIn(path.join(state, 'catalogue'), () => true)
  const unfinished = [state, ...scanCaches].map(folder => pathsIn(folder, isTemporaryName))
  const paths = [await pathsIn(os.tmpdir(), name => leftovers.test(name)), ...(await Promise.all(unfinished))].flat()
  const removed: string[] = []
  for (const file of [installer, ...paths]) {
    const found = await lstatIfReadable(file)
    if (!found || (file !== installer && Date.now() - found.mtimeMs < dayMs)) continue
    try {
      await rm(file, { recursive: true, force: true })
      removed.push(path.basename(file))
    } catch (error) {
      log(errorText(error))
    }
  }
  await removeAbandoned().catch(error => log(errorText(error)))
  return { success: true, removed }
}

async function pathsIn(folder: string, isLeftover: (name: string) => boolean): Promise<readonly string[]> {
  const names = await namesIfReadable(folder)
  return names.filter(isLeftover).map(name => path.join(folder, name))
}
