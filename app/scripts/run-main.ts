import { type ChildProcess, type StdioOptions, spawn } from 'node:child_process'
import { rmSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { buildPage, type Edition } from './build-page.ts'

export interface MainProcessStart {
  readonly edition: Edition
  readonly items: readonly string[]
  readonly environment: NodeJS.ProcessEnv
  readonly stdio: StdioOptions
}

const root = path.join(import.meta.dirname, '..', '..')

/** Builds the page of an edition and starts the main process from the source tree. */
export async function runMainProcess(start: MainProcessStart): Promise<ChildProcess> {
  // `LAUNCHER_ADDRESSES` is built into the page, and a launcher that runs beside this one may have others
  const ownFolder = process.env.LAUNCHER_ADDRESSES ? await mkdtemp(path.join(os.tmpdir(), 'launcher-page-')) : null
  const pageFolder = ownFolder ?? path.join(root, 'build', `page-${start.edition}`)
  await built(start.edition, pageFolder)
  const launcher = spawn(process.execPath, [path.join(root, 'app', 'main.ts'), ...start.items], {
    cwd: root,
    stdio: start.stdio,
    env: {
      // Keeps compiled code for the next start
      NODE_COMPILE_CACHE: path.join(os.tmpdir(), 'launcher-compile-cache'),
      // A release passes this option by itself
      NODE_USE_SYSTEM_CA: '1',
      ...start.environment,
      LAUNCHER_EDITION: start.edition,
      LAUNCHER_PAGE: pageFolder,
    },
  })
  if (ownFolder) launcher.once('exit', () => rmSync(ownFolder, { recursive: true, force: true }))
  return launcher
}

/** Builds by folder. Tests start the launcher dozens of times in one process, but need one build. */
const builds = new Map<string, Promise<void>>()

function built(edition: Edition, folder: string): Promise<void> {
  const build = builds.get(folder) ?? buildPage(edition, folder)
  builds.set(folder, build)
  return build
}
