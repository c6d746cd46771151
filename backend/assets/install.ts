import { readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isBackgroundFile, isItemFile } from '../../shared/media-files.ts'
import { isTooLarge } from '../../shared/outside-records.ts'
import { isRecord } from '../../shared/records.ts'
import { refuseRemoteReferences } from '../archives/remote-references.ts'
import { ActionFailure } from '../failures.ts'
import { parseForeignJson } from '../json-file.ts'
import { isIntact } from '../models/encrypted-models.ts'
import { presetExtension, renamedPreset } from '../vts/effect-presets.ts'
import type { Installation } from '../vts/installation.ts'
import { type PlacedAsset, type PlacingRules, placeAsset } from './placing.ts'
import type { StagedAsset } from './staging.ts'

export interface InstallRules extends PlacingRules {
  /** The asset's new name; empty to keep its own. */
  readonly targetName: string
}

export interface Imported {
  readonly fileName: string
  readonly runtimeName: string
  readonly targetPath: string
  readonly installedResourceId: string
  readonly collisionRenamed?: true
  readonly requestedName?: string
  /** True when the same asset was installed already. */
  readonly wasThere?: true
  /** True when the user's own folder has this name. It was left unchanged, and nothing was installed. */
  readonly isKept?: true
}

type Install = (staged: StagedAsset, rules: InstallRules, installation: Installation) => Promise<Imported>

export const installBackground: Install = async (staged, rules, { backgrounds }) => {
  const { stem, extension } = wantedName(rules.targetName, staged.name)
  if (!isBackgroundFile(extension)) throw wrongKind()
  const placed = await placeAsset(staged.path, { folder: backgrounds, stem, extension, ignoresExtension: true }, rules)
  return imported(placed, path.parse(placed.name).name, stem + extension)
}

export const installEffect: Install = async (staged, rules, { effects }) => {
  const preset = await readPreset(staged.path)
  refuseRemoteReferences(staged.name, JSON.stringify(preset))
  const nameOf = (file: string) => file.replace(/(\.effects)?(\.json)?$/i, '')
  const ownName = nameOf(staged.name)
  const stem = nameOf(rules.targetName) || ownName
  if (stem !== ownName) await writeFile(staged.path, JSON.stringify(renamedPreset(preset, ownName, stem), null, 4))
  const placed = await placeAsset(staged.path, { folder: effects, stem, extension: presetExtension }, rules)
  return imported(placed, nameOf(placed.name), stem + presetExtension)
}

/** Installs a single file, or the folder of a Live2D item or an animation. */
export const installItem: Install = async (staged, rules, { items: folder }) => {
  const isFolder = (await stat(staged.path)).isDirectory()
  const { stem, extension } = isFolder
    ? { stem: rules.targetName || staged.name, extension: '' }
    : wantedName(rules.targetName, staged.name)
  if (!isFolder && !isItemFile(staged.name)) throw wrongKind()
  const placed = await placeAsset(staged.path, { folder, stem, extension }, rules)
  return imported(placed, placed.name, stem + extension)
}

/** Installs an encrypted model. VTube Studio lists it after the runtime has prepared it. */
export const installModelFile: Install = async (staged, rules, { folder }) => {
  requireModelFile(staged.path, staged.name)
  const stem = path.parse(staged.name).name
  const placed = await placeAsset(staged.path, { folder, stem, extension: '.dat' }, rules)
  return imported(placed, path.parse(placed.name).name, staged.name)
}

export function imported(placed: PlacedAsset, installedResourceId: string, requestedName: string): Imported {
  const renamed = placed.isRenamed ? ({ collisionRenamed: true, requestedName } as const) : {}
  const { name, path: targetPath, wasThere } = placed
  return {
    fileName: name,
    runtimeName: name,
    targetPath,
    installedResourceId,
    ...renamed,
    ...(wasThere && { wasThere: true }),
  }
}

/**
 * Returns the name for a file: `targetName` with the file's own extension. `.jpeg` becomes `.jpg`, since VTube Studio
 * ignores `.jpeg` files.
 */
function wantedName(targetName: string, ownName: string) {
  const own = path.parse(ownName)
  const extension = own.ext.toLowerCase().replace('.jpeg', '.jpg')
  const given = path.extname(targetName)
  const hasExtension = given.toLowerCase().replace('.jpeg', '.jpg') === extension
  const stem = hasExtension ? targetName.slice(0, targetName.length - given.length) : targetName
  return { stem: targetName === '' ? own.name : stem, extension }
}

export async function readPreset(file: string): Promise<object> {
  const text = await readFile(file, 'utf8')
  try {
    const preset = parseForeignJson(text)
    if (isRecord(preset) && !isTooLarge(preset)) return preset
  } catch {
    // `wrongKind` is thrown below
  }
  throw wrongKind()
}

/** Throws when the file can't be shown as a model: the user would find a model in the list that never loads. */
function requireModelFile(file: string, name: string): void {
  if (isIntact(file)) return
  throw new ActionFailure({
    zh: `${name} 不是可用的模型文件，或已损坏`,
    en: `${name} is no model file that can be used, or it is damaged`,
    ja: `${name} は使用できるモデルファイルではないか、破損しています`,
  })
}

export function wrongKind(): ActionFailure {
  return new ActionFailure({
    zh: '不支持此文件类型',
    en: 'Files of this kind cannot be used here',
    ja: 'この種類のファイルはここでは使用できません',
  })
}
