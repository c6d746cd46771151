import { existsSync, lstatSync, readdirSync, readlinkSync, symlinkSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { driveRoot } from '../../platform/drives.ts'
import { ownFileName } from '../../platform/files.ts'
import { readPlainModels } from '../models/plain-models.ts'
import { installationAt } from '../vts/installation.ts'
import { driveFailure } from './drive-failures.ts'
import type { LivePlace } from './live-model.ts'
import { driveFolder, type LiveModel, type RuntimeRecord, runtimeFolder } from './record.ts'

/** Where the models lie on the drive. The name tells our links from those that lead to a drive of the user's own. */
const modelsOnDrive = 'quorel-models'

/** VTube Studio reads a model through a link into the drive, or in slow mode from a folder of its own. */
export function livePlaceOf(runtime: RuntimeRecord, model: LiveModel): LivePlace {
  const parent =
    runtime.mode === 'slow' ? installationAt(runtime.vtsFolder).models : path.join(driveFolder(runtime), modelsOnDrive)
  return {
    folder: path.join(parent, model.folder),
    snapshot: path.join(snapshotFolder(runtime.letter), `${ownFileName(model.name)}.json`),
    modelFile: path.join(runtime.vtsFolder, `${model.name}.dat`),
  }
}

export function snapshotFolder(letter: string): string {
  return path.join(runtimeFolder(letter), 'snapshots')
}

/** By which VTube Studio knows the model; an empty text when its files do not tell. */
export function modelIDOf(runtime: RuntimeRecord, model: LiveModel): string {
  const { folder } = livePlaceOf(runtime, model)
  const [first] = existsSync(folder) ? readPlainModels(folder, readdirSync(folder)) : []
  return first?.entry.corrupted ? '' : (first?.entry.id ?? '')
}

/** Shows VTube Studio exactly the models that are up. Throws a `RuntimeFailure`. */
export function makeLinks(runtime: RuntimeRecord): void {
  if (runtime.mode === 'slow') return
  const { models } = installationAt(runtime.vtsFolder)
  const wanted = runtime.models.map(({ folder }) => path.join(models, folder))
  const present = linksIntoDrive(runtime.vtsFolder, runtime.letter)
  for (const link of present) if (!wanted.includes(link)) unlinkSync(link)
  try {
    for (const link of wanted.filter(place => !present.includes(place))) {
      symlinkSync(path.join(driveRoot(runtime.letter), modelsOnDrive, path.basename(link)), link, 'junction')
    }
  } catch {
    throw driveFailure('links_refused', runtime.letter)
  }
}

/** Removes every link into the drive, also those of an earlier run that nobody remembers. */
export function removeLinks(vtsFolder: string, letter: string): void {
  for (const link of linksIntoDrive(vtsFolder, letter)) unlinkSync(link)
}

export function linksIntoDrive(vtsFolder: string, letter: string): string[] {
  const { models } = installationAt(vtsFolder)
  const names = existsSync(models) ? readdirSync(models) : []
  return names.map(name => path.join(models, name)).filter(link => isLinkIntoDrive(link, letter))
}

/** A folder name that the user's own models and the other ones of the runtime leave free. */
export function freeFolderName(runtime: RuntimeRecord, wanted: string, others: readonly LiveModel[]): string {
  const { models } = installationAt(runtime.vtsFolder)
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? wanted : `${wanted} (${number})`
    const place = path.join(models, name)
    const isFree = isLinkIntoDrive(place, runtime.letter) || !lstatSync(place, { throwIfNoEntry: false })
    if (isFree && !others.some(({ folder }) => folder === name)) return name
  }
}

function isLinkIntoDrive(link: string, letter: string): boolean {
  if (!lstatSync(link, { throwIfNoEntry: false })?.isSymbolicLink()) return false
  return path.dirname(path.resolve(readlinkSync(link))) === path.resolve(driveRoot(letter), modelsOnDrive)
}
