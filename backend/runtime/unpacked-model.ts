import {
  chmodSync,
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { isMissing, isThereSync, namesInSync, untilAllowedSync } from '../../platform/file-lookup.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, valuesIn } from '../../shared/records.ts'
import { parseForeignJson, readJsonFile } from '../json-file.ts'
import { readModel } from '../models/encrypted-models.ts'
import type { SealedEntry } from '../models/sealed-file.ts'
import { areSameStamps, readStamps, type Stamps } from './file-stamps.ts'
import type { ModelChanges } from './model-cache.ts'
import { expressionsAmong, withNewExpressions } from './new-expressions.ts'
import { removeFolder } from './record.ts'
import { isConfiguration, withoutResaved } from './resaved-settings.ts'

/** Paths of one unpacked model. */
export interface ModelPaths {
  readonly folder: string
  /** File that records the state of all model files, by which later changes are found. */
  readonly snapshot: string
  /** The model file that was unpacked. */
  readonly modelFile: string
}

interface Snapshot {
  /** Stamps of the files from the model file; null for a file that the user has changed or removed. */
  readonly original: Readonly<Record<string, string | null>>
  /** Stamps of all files when the user's changes were last saved. */
  readonly kept: Stamps
}

/** Loads and saves the user's changes to one model. */
export interface ChangeStore {
  load(): ModelChanges
  save(changes: ModelChanges): Promise<void>
}

/** The unpacked files are so damaged that VTube Studio can't load the model. They must not replace saved changes. */
export class UnusableModel extends Error {}

/** Unpacks a model file, and puts the user's saved changes over its files. */
export async function unpackModel(
  file: string,
  paths: ModelPaths,
  { files: changes, expressions }: ModelChanges,
  plainTextures: boolean,
): Promise<void> {
  removeModel(paths)
  const changed = new Map(changes.map(entry => [entry.path, entry]))
  const original: string[] = []
  for (const entry of readModel(file)) {
    original.push(entry.path)
    const change = changed.get(entry.path)
    if (!change) writeEntry(paths.folder, entry)
    else if (change.content && expressions && isConfiguration(entry.path)) {
      changed.set(entry.path, { ...change, content: withNewExpressions(change.content, entry.content, expressions) })
    }
  }
  for (const entry of changed.values()) writeEntry(paths.folder, entry)
  const kept = readStamps(paths.folder).stamps
  if (!plainTextures) await setTexturesEditable(paths, false)
  const stamps = original.map(name => [name, changed.has(name) ? null : kept[name]])
  saveSnapshot(paths, { original: Object.fromEntries(stamps), kept })
}

/** What `saveChangedFiles` did. */
export interface SavedFiles {
  readonly isSaved: boolean
  /** Files and folders that can't be read now. Changes to them aren't saved. */
  readonly unreadable: readonly string[]
}

/**
 * Saves all files that differ from the model file, unless nothing has changed since the last call. If saving fails, the
 * next call saves the same files. Throws `UnusableModel`.
 */
export async function saveChangedFiles(paths: ModelPaths, store: ChangeStore): Promise<SavedFiles> {
  const hasSnapshot = isThereSync(paths.snapshot)
  if (!isThereSync(paths.folder)) {
    if (hasSnapshot) throw new UnusableModel('The live files are gone')
    return nothingSaved
  }
  const { original, kept } = loadSnapshot(paths)
  if (areSameStamps(readStamps(paths.folder).stamps, kept)) return nothingSaved
  const { stamps, changes, unreadable } = await readChanges(paths.folder, original)
  // Without a snapshot, files may be missing because the model was not removed completely
  const isUnreadable = (name: string) => unreadable.some(place => name === place || name.startsWith(`${place}/`))
  const isUnknown = (name: string) => isUnreadable(name) || (!hasSnapshot && !(name in stamps))
  const removed = Object.keys(original).filter(name => !(name in stamps) && !isUnknown(name))
  checkChanges(changes, removed, stamps)
  const isAllKnown = hasSnapshot && unreadable.length === 0
  const savedBefore = isAllKnown ? [] : store.load().files.filter(entry => isUnknown(entry.path))
  const changedByUser = withoutResaved(changes, paths.modelFile)
  const files = [...changedByUser, ...removed.map(name => ({ path: name, content: null })), ...savedBefore]
  await store.save({ files, expressions: expressionsAmong(Object.keys(original)) })
  const saved = Object.entries(stamps).filter(([name]) => !unreadable.includes(name))
  saveSnapshot(paths, { original, kept: Object.fromEntries(saved) })
  return { isSaved: true, unreadable }
}
const nothingSaved: SavedFiles = { isSaved: false, unreadable: [] }

/** Allows or forbids changes to a model's texture files, which users may paint over. */
export async function setTexturesEditable({ folder }: ModelPaths, areEditable: boolean): Promise<void> {
  const files = Object.keys(readStamps(folder).stamps)
  for (const name of files.filter(file => file.endsWith('.model3.json'))) {
    const content = await readJsonFile(path.join(folder, name))
    const references = isRecord(content) && isRecord(content.FileReferences) ? content.FileReferences : {}
    const textures = valuesIn(references.Textures)
    for (const texture of files.filter(file => textures.includes(file))) {
      chmodSync(path.join(folder, texture), areEditable ? 0o644 : 0o444)
    }
  }
}

export function isUnpacked({ folder, snapshot }: ModelPaths): boolean {
  return isThereSync(folder) && isThereSync(snapshot)
}

/**
 * False when the model's configuration is damaged, because VTube Studio was killed while it saved. Retries for a
 * second, since VTube Studio may be saving right now.
 */
export async function isUsable({ folder }: ModelPaths): Promise<boolean> {
  for (let attempt = 1; ; attempt += 1) {
    const names = readdirSync(folder).filter(isConfiguration)
    const configurations = names.flatMap(name => readIfThere(folder, name))
    if (configurations.every(({ content }) => isValid(String(content)))) return true
    if (attempt === 5) return false
    await delay(200)
  }
}

/** Time of the latest change in the model's folder, in milliseconds since 1970. */
export function lastChangeIn({ folder }: ModelPaths): number {
  return Math.max(0, ...Object.values(readStamps(folder).stamps).map(stamp => Number(stamp.split(':')[1])))
}

/** Returns a file of the model that another program has locked against writing, or null. */
export function findLockedFile({ folder }: ModelPaths): string | null {
  const names = isThereSync(folder) ? Object.keys(readStamps(folder).stamps) : []
  return names.find(name => isLocked(path.join(folder, name))) ?? null
}

/**
 * Deletes an unpacked model. Moves its folder aside first: while a program uses one of its files, Windows refuses that,
 * and the model stays as it is.
 */
export function removeModel({ folder, snapshot }: ModelPaths): void {
  const parent = path.dirname(folder)
  const prefix = `${path.basename(folder)}.removed-`
  if (isThereSync(folder)) {
    // VTube Studio finds no model in a folder below
    const aside = mkdtempSync(path.join(parent, prefix))
    try {
      untilAllowedSync(() => renameSync(folder, path.join(aside, 'model')))
    } catch (error) {
      removeFolder(aside)
      throw error
    }
  }
  rmSync(snapshot, { force: true })
  // Includes what could not be deleted before
  for (const name of namesInSync(parent).filter(other => other.startsWith(prefix)))
    removeFolder(path.join(parent, name))
}

function isLocked(file: string): boolean {
  try {
    closeSync(openSync(file, 'r+'))
    return false
  } catch (error) {
    return ['EBUSY', 'ETXTBSY'].includes((error as NodeJS.ErrnoException).code ?? '')
  }
}

/** Reads the changed files. Starts again when a file changes meanwhile, for at most 2 s. */
async function readChanges(folder: string, original: Snapshot['original']) {
  for (let attempt = 1; ; attempt += 1) {
    const { stamps, refused } = readStamps(folder)
    const unreadable = [...refused]
    const changes = Object.keys(stamps)
      .filter(name => original[name] !== stamps[name])
      .flatMap(name => {
        try {
          return readIfThere(folder, name)
        } catch (error) {
          // One picture that can't be read costs only itself, but all other changes depend on the configuration
          if (isConfiguration(name)) throw error
          unreadable.push(name)
          return []
        }
      })
    if (attempt === 20 || areSameStamps(stamps, readStamps(folder).stamps)) return { stamps, changes, unreadable }
    await delay(100)
  }
}

/** Returns no entry for a missing file: image editors create and delete temporary files at any moment. */
function readIfThere(folder: string, name: string): SealedEntry[] {
  try {
    return [{ path: name, content: untilAllowedSync(() => readFileSync(path.join(folder, name))) }]
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}

function checkChanges(changes: readonly SealedEntry[], removed: readonly string[], present: Stamps): void {
  const blank = changes.find(({ content }) => content !== null && isBlank(content))
  if (blank) throw new UnusableModel(`${blank.path} is blank`)
  if (removed.some(isConfiguration) && !Object.keys(present).some(isConfiguration)) {
    throw new UnusableModel('The configuration of the model is missing')
  }
  for (const { path: name, content } of changes.filter(change => isConfiguration(change.path))) {
    if (!isValid(String(content))) throw new UnusableModel(`${name} is damaged`)
  }
}

/** True for a file of zeros, which a power cut leaves when a file was being written. */
function isBlank(content: Buffer): boolean {
  return content[0] === 0 && content.equals(Buffer.alloc(content.length))
}

function isValid(configuration: string): boolean {
  try {
    parseForeignJson(configuration)
    return true
  } catch {
    return false
  }
}

function writeEntry(folder: string, { path: name, content }: SealedEntry): void {
  if (!content) return
  const file = path.join(folder, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
}

function loadSnapshot(paths: ModelPaths): Snapshot {
  try {
    const snapshot: unknown = JSON.parse(readFileSync(paths.snapshot, 'utf8'))
    if (isRecord(snapshot) && isRecord(snapshot.original) && isRecord(snapshot.kept))
      return snapshot as unknown as Snapshot
  } catch (error) {
    if (!(error instanceof SyntaxError || isMissing(error))) throw error
  }
  return { original: compareWithModelFile(paths), kept: {} }
}

/**
 * Compares the folder with the model file when the snapshot is damaged or missing. If the model file can't be read
 * either, all files count as the user's changes.
 */
function compareWithModelFile({ folder, modelFile }: ModelPaths): Snapshot['original'] {
  const { stamps } = readStamps(folder)
  const original: Record<string, string | null> = {}
  try {
    for (const { path: name, content } of readModel(modelFile)) {
      original[name] = isSameContent(path.join(folder, name), content) ? (stamps[name] ?? null) : null
    }
  } catch {
    // The remaining files count as the user's changes
  }
  return original
}

/** False also when the file is missing or can't be read. */
function isSameContent(file: string, content: Buffer): boolean {
  try {
    return content.equals(readFileSync(file))
  } catch {
    return false
  }
}

/**
 * Overwrites the snapshot, since a virus scanner would hold up a new file. A half-written one counts as damaged, and is
 * made again from the model file.
 */
function saveSnapshot({ snapshot }: ModelPaths, content: Snapshot): void {
  mkdirSync(path.dirname(snapshot), { recursive: true })
  untilAllowedSync(() => writeFileSync(snapshot, JSON.stringify(content)))
}
