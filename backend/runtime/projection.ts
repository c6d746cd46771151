import { lstatSync, readlinkSync, symlinkSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { driveRoot } from '../../platform/drives.ts'
import { namesIn, namesInSync, readIfThere } from '../../platform/file-lookup.ts'
import { ownFileName } from '../../platform/files.ts'
import { textOf } from '../../shared/records.ts'
import { configurationExtension, parseConfiguration } from '../models/plain-models.ts'
import { installationAt } from '../vts/installation.ts'
import { driveFailure } from './drive-failures.ts'
import { driveFolder, type RuntimeRecord, runtimeFolder, type UnpackedModel } from './record.ts'
import type { ModelPaths } from './unpacked-model.ts'

/**
 * Folder of the models on the virtual drive. Its name distinguishes the launcher's links from links to other drives.
 */
const modelsOnDrive = 'quorel-models'

/** Returns the paths of an unpacked model: on the virtual drive, or in slow mode in VTube Studio's model folder. */
export function pathsOf(runtime: RuntimeRecord, model: UnpackedModel): ModelPaths {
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

/** Returns the model's id in VTube Studio; empty when the model has none. Throws when the files can't be read. */
export async function modelIDOf(runtime: RuntimeRecord, model: UnpackedModel): Promise<string> {
  const { folder } = pathsOf(runtime, model)
  const name = (await namesIn(folder)).find(file => file.endsWith(configurationExtension))
  const text = name && (await readIfThere(path.join(folder, name)))
  return textOf(parseConfiguration(text || '')?.ModelID)
}

/**
 * Links all unpacked models into VTube Studio's model folder, and removes other links to the drive. Throws an
 * `ActionFailure`.
 */
export function makeLinks(runtime: RuntimeRecord): void {
  if (runtime.mode === 'slow') return
  const { models } = installationAt(runtime.vtsFolder)
  const wanted = runtime.models.map(({ folder }) => path.join(models, folder))
  const present = linksIntoDrive(runtime.vtsFolder, runtime.letter)
  for (const link of present) if (!wanted.includes(link)) unlinkSync(link)
  try {
    for (const link of wanted.filter(linkPath => !present.includes(linkPath))) {
      symlinkSync(path.join(driveRoot(runtime.letter), modelsOnDrive, path.basename(link)), link, 'junction')
    }
  } catch {
    throw driveFailure('links_refused', runtime.letter)
  }
}

/** Removes all links to the virtual drive from VTube Studio's model folder, including those left by earlier runs. */
export function removeLinks(vtsFolder: string, letter: string): void {
  for (const link of linksIntoDrive(vtsFolder, letter)) unlinkSync(link)
}

export function linksIntoDrive(vtsFolder: string, letter: string): string[] {
  const { models } = installationAt(vtsFolder)
  return namesInSync(models)
    .map(name => path.join(models, name))
    .filter(link => isLinkIntoDrive(link, letter))
}

/** Returns a folder name that neither the user's models nor other unpacked models use. */
export function freeFolderName(runtime: RuntimeRecord, wanted: string, others: readonly UnpackedModel[]): string {
  const { models } = installationAt(runtime.vtsFolder)
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? wanted : `${wanted} (${number})`
    const linkPath = path.join(models, name)
    const isFree = isLinkIntoDrive(linkPath, runtime.letter) || !lstatSync(linkPath, { throwIfNoEntry: false })
    if (isFree && !others.some(({ folder }) => folder === name)) return name
  }
}

function isLinkIntoDrive(link: string, letter: string): boolean {
  if (!lstatSync(link, { throwIfNoEntry: false })?.isSymbolicLink()) return false
  return path.dirname(path.resolve(readlinkSync(link))) === path.resolve(driveRoot(letter), modelsOnDrive)
}
