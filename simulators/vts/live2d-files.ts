/*
 * Reads art meshes, physics groups, textures and expressions of a model from its Live2D files, and
 * offers helpers for folders and JSON. The model file names the user data and physics files, while
 * expressions are searched for in the folder. Missing or malformed JSON counts as an empty record,
 * so it leads to empty lists, not to errors.
 */
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { parseUnityJson } from './unity-json.ts'

export interface ArtMesh {
  readonly id: string
  readonly tags: readonly string[]
}

export interface PhysicsGroup {
  readonly id: string
  readonly name: string
}

/** Data from a model's Live2D files. */
export interface Live2dModel {
  readonly artMeshes: readonly ArtMesh[]
  readonly physicsGroups: readonly PhysicsGroup[]
  readonly textures: readonly string[]
  /** Paths of the expression files by name. */
  readonly expressions: ReadonlyMap<string, string>
}

export function readLive2dModel(folder: string, modelFile: string): Live2dModel {
  const files = recordAt(readRecord(path.join(folder, modelFile)), 'FileReferences')
  // Without a file name, `-` leads to a file that normally doesn't exist, which `readRecord` turns
  // into an empty record.
  const userData = readRecord(path.join(folder, textOf(files.UserData) || '-'))
  const physics = readRecord(path.join(folder, textOf(files.Physics) || '-'))
  return {
    artMeshes: recordsAt(userData, 'UserData')
      .filter(entry => entry.Target === 'ArtMesh')
      .map(entry => ({ id: textOf(entry.Id), tags: textOf(entry.Value).split(/\s+/).filter(Boolean) })),
    physicsGroups: recordsAt(recordAt(physics, 'Meta'), 'PhysicsDictionary').map(entry => ({
      id: textOf(entry.Id),
      name: textOf(entry.Name),
    })),
    textures: Array.isArray(files.Textures) ? files.Textures.map(textOf) : [],
    expressions: new Map(
      readdirSync(folder, { recursive: true, encoding: 'utf8' })
        .filter(file => file.endsWith('.exp3.json'))
        .map(file => [path.basename(file), path.join(folder, file)]),
    ),
  }
}

export function subfolders(folder: string): string[] {
  return entriesOf(folder).filter(entry => isFolder(path.join(folder, entry)))
}

/** Lists a folder; empty when it doesn't exist. */
export function entriesOf(folder: string): string[] {
  // Sorted because the order of `readdirSync` can differ between systems. Capitals come before
  // small letters.
  return existsSync(folder) ? readdirSync(folder).sort() : []
}

export function isFolder(file: string): boolean {
  // A missing path gives undefined here instead of an exception, and so false.
  return statSync(file, { throwIfNoEntry: false })?.isDirectory() ?? false
}

export function readRecord(file: string): UnknownRecord {
  try {
    const content = parseUnityJson(readFileSync(file, 'utf8'))
    return isRecord(content) ? content : {}
  } catch {
    return {}
  }
}

function recordAt(record: UnknownRecord, member: string): UnknownRecord {
  const value = record[member]
  return isRecord(value) ? value : {}
}

function recordsAt(record: UnknownRecord, member: string): UnknownRecord[] {
  const value = record[member]
  return Array.isArray(value) ? value.filter(isRecord) : []
}
