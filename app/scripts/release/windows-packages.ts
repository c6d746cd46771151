import { execFile } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { copyFile, cp, mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { SingleFlight } from '../../../shared/async/single-flight.ts'
import { isRecord } from '../../../shared/records.ts'
import { sourceRoot } from './workshop.ts'

const installation = new SingleFlight<string>()

/** Installs what the program needs on Windows, in the versions of the project's lock file. Gives the folder. */
export function installWindowsPackages(): Promise<string> {
  return installation.run(install)
}

async function install(): Promise<string> {
  const [lock = '', ...others] = ['package-lock.json', 'package.json', '.npmrc'].map(name =>
    path.join(sourceRoot, name),
  )
  const version = createHash('sha256')
    .update(await readFile(lock))
    .digest('hex')
  const folder = path.join(sourceRoot, 'build', `windows-${version.slice(0, 12)}`)
  const packages = path.join(folder, 'node_modules')
  if (existsSync(folder)) return packages

  const unfinished = `${folder}.${process.pid}`
  await mkdir(unfinished, { recursive: true })
  for (const source of [lock, ...others]) await copyFile(source, path.join(unfinished, path.basename(source)))
  const choice = ['--os=win32', '--cpu=x64', '--omit=dev', '--omit=peer', '--ignore-scripts']
  await promisify(execFile)('npm', ['ci', '--loglevel=error', ...choice], { cwd: unfinished })
  // another release may have been quicker
  await rename(unfinished, folder).catch(() => rm(unfinished, { recursive: true }))
  return packages
}

/**
 * Copies the packages with native code, those that load them, and what those need: they cannot become part of a script
 * and lie beside the program. Everything else is in the programs already.
 */
export async function copyNativePackages(packages: string, target: string): Promise<void> {
  const found = await readPackages(packages)
  const kept = new Set(found.filter(({ isNative }) => isNative).map(({ name }) => name))
  const growing = (grow: () => Iterable<string>) => {
    for (let size = -1; size !== kept.size; ) {
      size = kept.size
      for (const name of [...grow()]) kept.add(name)
    }
  }
  growing(() => found.filter(({ needs }) => needs.some(name => kept.has(name))).map(({ name }) => name))
  const present = new Set(found.map(({ name }) => name))
  growing(() =>
    found.filter(({ name }) => kept.has(name)).flatMap(({ needs }) => needs.filter(need => present.has(need))),
  )
  for (const { name, files } of found.filter(({ name }) => kept.has(name))) {
    for (const file of files.filter(isForUse)) await cp(path.join(packages, name, file), path.join(target, name, file))
  }
}

interface InstalledPackage {
  readonly name: string
  readonly files: readonly string[]
  readonly needs: readonly string[]
  readonly isNative: boolean
}

async function readPackages(packages: string): Promise<InstalledPackage[]> {
  const manifests = (await readdir(packages, { recursive: true })).filter(file =>
    /^(@[^/]+\/)?[^/]+\/package\.json$/.test(file),
  )
  return Promise.all(
    manifests.map(async file => {
      const name = path.dirname(file)
      const manifest: unknown = JSON.parse(await readFile(path.join(packages, file), 'utf8'))
      const { dependencies, optionalDependencies } = isRecord(manifest) ? manifest : {}
      const needs = [dependencies, optionalDependencies].flatMap(list => (isRecord(list) ? Object.keys(list) : []))
      const files = await readdir(path.join(packages, name), { recursive: true })
      return { name, files, needs, isNative: files.some(item => item.endsWith('.node')) }
    }),
  )
}

/** What Node can load, and licences. */
function isForUse(file: string): boolean {
  return /\.([cm]?js|json|node)$|(^|\/)licen[cs]e[^/]*$/i.test(file)
}
