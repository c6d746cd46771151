import { lstatSync, readlinkSync, symlinkSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { driveRoot } from '../../platform/drives.ts'
import { namesIn, namesInSync, readIfThere } from '../../platform/file-lookup.ts'
import { ownFileName } from '../../platform/files.ts'
import { textOf } from '../../shared/records.ts'
import type { Text } from '../failures.ts'
import { configurationExtension, parseConfiguration } from '../models/plain-models.ts'
import { warnUser } from '../notices.ts'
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
  const file = await configurationOf(runtime, model)
  const text = file && (await readIfThere(file))
  return textOf(parseConfiguration(text || '')?.ModelID)
}

/** Returns the path of the model's configuration, or null when it has none. */
export async function configurationOf(runtime: RuntimeRecord, model: UnpackedModel): Promise<string | null> {
  const { folder } = pathsOf(runtime, model)
  const name = (await namesIn(folder)).find(file => file.endsWith(configurationExtension))
  return name === undefined ? null : path.join(folder, name)
}

/**
 * Links all unpacked models into VTube Studio's model folder, and removes other links to the drive. Throws an
 * `ActionFailure`.
 */
export function makeLinks(runtime: RuntimeRecord): void {
  if (runtime.mode === 'slow') return
  const { models } = installationAt(runtime.vtsFolder)
  const wanted = runtime.models.map(({ folder }) => path.join(models, folder))
  const { links: present, unreadable } = findLinks(runtime.vtsFolder, runtime.letter)
  if (unreadable.length > 0) warnUser(entriesUnreadable(unreadable))
  removeEach(present.filter(link => !wanted.includes(link)))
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
  removeEach(linksIntoDrive(vtsFolder, letter))
}

/** A link that can't be removed now leads nowhere without its model, and goes the next time. */
function removeEach(links: readonly string[]): void {
  for (const link of links) {
    try {
      unlinkSync(link)
    } catch {}
  }
}

export function linksIntoDrive(vtsFolder: string, letter: string): readonly string[] {
  return findLinks(vtsFolder, letter).links
}

/** Finds the links to the virtual drive in VTube Studio's model folder. An entry that can't be read is none of them. */
function findLinks(vtsFolder: string, letter: string) {
  const { models } = installationAt(vtsFolder)
  const links: string[] = []
  const unreadable: string[] = []
  for (const name of namesInSync(models)) {
    const link = path.join(models, name)
    try {
      if (isLinkIntoDrive(link, letter)) links.push(link)
    } catch {
      unreadable.push(name)
    }
  }
  return { links, unreadable }
}

function entriesUnreadable(names: readonly string[]): Text {
  const all = names.join(', ')
  return {
    zh: `无法读取 VTube Studio 模型文件夹中的 ${all}，请检查其访问权限`,
    en: `${all} in VTube Studio's model folder cannot be read. Check its permissions`,
    ja: `VTube Studio のモデルフォルダー内の ${all} を読み取れません。アクセス権を確認してください`,
  }
}

/** Returns a folder name that neither the user's models nor other unpacked models use. */
export function freeFolderName(runtime: RuntimeRecord, wanted: string, others: readonly UnpackedModel[]): string {
  const { models } = installationAt(runtime.vtsFolder)
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? wanted : `${wanted} (${number})`
    const linkPath = path.join(models, name)
    if (isFree(linkPath, runtime.letter) && !others.some(({ folder }) => folder === name)) return name
  }
}

function isFree(linkPath: string, letter: string): boolean {
  try {
    return isLinkIntoDrive(linkPath, letter) || !lstatSync(linkPath, { throwIfNoEntry: false })
  } catch {
    return false
  }
}

function isLinkIntoDrive(link: string, letter: string): boolean {
  if (!lstatSync(link, { throwIfNoEntry: false })?.isSymbolicLink()) return false
  return path.dirname(path.resolve(readlinkSync(link))) === path.resolve(driveRoot(letter), modelsOnDrive)
}
