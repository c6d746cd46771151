import { readFile, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isBackgroundFile, isItemFile } from '../../shared/media-files.ts'
import { isBoundless } from '../../shared/outside-records.ts'
import { isRecord } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'
import { isWhole } from '../models/encrypted-models.ts'
import { presetEnding, renamedPreset } from '../vts/effect-presets.ts'
import { ActionFailure } from '../vts/errors.ts'
import type { Installation } from '../vts/installation.ts'
import { type Placed, type PlacingRules, place } from './placing.ts'
import type { StagedAsset } from './staging.ts'

export interface InstallRules extends PlacingRules {
  /** The name that the asset is to get; empty: its own. */
  readonly targetName: string
}

/** An asset in its place. */
export interface Imported {
  readonly fileName: string
  readonly runtimeName: string
  readonly targetPath: string
  readonly installedResourceId: string
  readonly collisionRenamed?: true
  readonly requestedName?: string
  /** The same asset was there already. */
  readonly wasThere?: true
  /** A folder of the user's own has that name and stays as it is. */
  readonly isKept?: true
}

type Install = (staged: StagedAsset, rules: InstallRules, installation: Installation) => Promise<Imported>

export const installBackground: Install = async (staged, rules, { backgrounds }) => {
  const { stem, ending } = wantedName(rules.targetName, staged.name)
  if (!isBackgroundFile(ending)) throw wrongKind()
  const placed = await place(staged.path, { folder: backgrounds, stem, ending, ignoresEndings: true }, rules)
  return imported(placed, path.parse(placed.name).name, stem + ending)
}

export const installEffect: Install = async (staged, rules, { effects }) => {
  const preset = await readPreset(staged.path)
  const nameOf = (file: string) => file.replace(/(\.effects)?(\.json)?$/i, '')
  const ownName = nameOf(staged.name)
  const stem = nameOf(rules.targetName) || ownName
  if (stem !== ownName) await writeFile(staged.path, JSON.stringify(renamedPreset(preset, ownName, stem), null, 4))
  const placed = await place(staged.path, { folder: effects, stem, ending: presetEnding }, rules)
  return imported(placed, nameOf(placed.name), stem + presetEnding)
}

/** A single file, or the folder of a Live2D item or an animation. */
export const installItem: Install = async (staged, rules, { items: folder }) => {
  const isFolder = (await stat(staged.path)).isDirectory()
  const { stem, ending } = isFolder
    ? { stem: rules.targetName || staged.name, ending: '' }
    : wantedName(rules.targetName, staged.name)
  if (!isFolder && !isItemFile(staged.name)) throw wrongKind()
  const placed = await place(staged.path, { folder, stem, ending }, rules)
  return imported(placed, placed.name, stem + ending)
}

/** An encrypted model: VTube Studio sees it once the runtime has laid it out. */
export const installModelFile: Install = async (staged, rules, { folder }) => {
  requireModelFile(staged.path, staged.name)
  const stem = path.parse(staged.name).name
  const placed = await place(staged.path, { folder, stem, ending: '.dat' }, rules)
  return imported(placed, path.parse(placed.name).name, staged.name)
}

export function imported(placed: Placed, installedResourceId: string, requestedName: string): Imported {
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

/** VTube Studio does not look for the ending ".jpeg". A name that the caller wants keeps the ending of the file. */
function wantedName(targetName: string, ownName: string) {
  const own = path.parse(ownName)
  const ending = own.ext.toLowerCase().replace('.jpeg', '.jpg')
  const given = path.extname(targetName)
  const hasEnding = given.toLowerCase().replace('.jpeg', '.jpg') === ending
  const stem = hasEnding ? targetName.slice(0, targetName.length - given.length) : targetName
  return { stem: targetName === '' ? own.name : stem, ending }
}

export async function readPreset(file: string): Promise<object> {
  const text = await readFile(file, 'utf8')
  try {
    const preset = parseForeignJson(text)
    if (isRecord(preset) && !isBoundless(preset)) return preset
  } catch {
    // told below
  }
  throw wrongKind()
}

/** One that cannot be shown would be a riddle among the user's models. */
function requireModelFile(file: string, name: string): void {
  if (isWhole(file)) return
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
