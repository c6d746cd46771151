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
  const build = path.join(sourceRoot, 'build')
  const folder = path.join(build, `windows-${version.slice(0, 12)}`)
  const packages = path.join(folder, 'node_modules')
  if (existsSync(folder)) return packages

  const earlier = (await readdir(build).catch(() => [])).filter(name => /^windows-\w{12}$/.test(name))
  for (const name of earlier) await rm(path.join(build, name), { recursive: true, force: true })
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
 * Copies the packages with native code and those that load them. They cannot become part of a script and lie beside the
 * program; everything else is in the programs already.
 */
export async function copyNativePackages(packages: string, target: string): Promise<void> {
  const found = await readPackages(packages)
  const native = found.filter(({ files }) => files.some(file => file.endsWith('.node'))).map(({ name }) => name)
  const wanted = found.filter(({ name, needs }) => [name, ...needs].some(each => native.includes(each)))
  for (const { name, files } of wanted) {
    for (const file of files.filter(isForUse)) await cp(path.join(packages, name, file), path.join(target, name, file))
  }
}

interface InstalledPackage {
  readonly name: string
  readonly files: readonly string[]
  readonly needs: readonly string[]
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
      return { name, files, needs }
    }),
  )
}

/** What Node can load, and licences. */
function isForUse(file: string): boolean {
  return /\.([cm]?js|json|node)$|(^|\/)licen[cs]e[^/]*$/i.test(file)
}
