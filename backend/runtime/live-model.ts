import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { replaceFile } from '../../platform/files.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord } from '../../shared/records.ts'
import { parseForeignJson, readJsonFile } from '../json-file.ts'
import { readModel, stampOf } from '../models/encrypted-models.ts'
import { configurationEnding } from '../models/plain-models.ts'
import type { SealedEntry } from '../models/sealed-file.ts'

/** Where one decrypted model lives while the runtime is up. */
export interface LivePlace {
  readonly folder: string
  /** Tells later which files VTube Studio or the user has changed. */
  readonly snapshot: string
  /** What it was laid out from. */
  readonly modelFile: string
}

/** By path inside the model's folder, parts joined by `/`. */
type Stamps = Readonly<Record<string, string>>

interface Snapshot {
  /** Files of the model file; null for one that the user's changes replaced or removed. */
  readonly original: Readonly<Record<string, string | null>>
  /** All files as they were when the changes were last kept. */
  readonly kept: Stamps
}

/** VTube Studio could not load the model from its live files, so they must not replace what was kept before. */
export class UnusableModel extends Error {}

/** Lays out a model: the files of its model file, over them the user's changes. */
export async function unpackModel(
  file: string,
  place: LivePlace,
  changes: readonly SealedEntry[],
  plainTextures: boolean,
): Promise<void> {
  removeModel(place)
  const changed = new Set(changes.map(entry => entry.path))
  const original: string[] = []
  for (const entry of readModel(file)) {
    original.push(entry.path)
    if (!changed.has(entry.path)) writeEntry(place.folder, entry)
  }
  for (const entry of changes) writeEntry(place.folder, entry)
  const kept = stampsIn(place.folder)
  if (!plainTextures) await setTexturesEditable(place, false)
  const stamps = original.map(name => [name, changed.has(name) ? null : kept[name]])
  await saveSnapshot(place, { original: Object.fromEntries(stamps), kept })
}

/**
 * Hands over everything that differs from the model file, unless nothing has changed since the last time. The changes
 * count as kept only when `keep` has succeeded. Throws `UnusableModel`.
 */
export async function keepChanges(
  place: LivePlace,
  keep: (changes: readonly SealedEntry[]) => Promise<void>,
): Promise<boolean> {
  if (!existsSync(place.snapshot)) return false
  if (!existsSync(place.folder)) throw new UnusableModel('The live files are gone')
  const { original, kept } = loadSnapshot(place)
  if (sameStamps(stampsIn(place.folder), kept)) return false
  const { stamps, changes } = await readChanges(place.folder, original)
  const removed = Object.keys(original).filter(name => !(name in stamps))
  checkChanges(changes, removed, stamps)
  await keep([...changes, ...removed.map(name => ({ path: name, content: null }))])
  await saveSnapshot(place, { original, kept: stamps })
  return true
}

/** Users may paint over the textures of their models, unless that is switched off. */
export async function setTexturesEditable({ folder }: LivePlace, areEditable: boolean): Promise<void> {
  const files = Object.keys(stampsIn(folder))
  for (const name of files.filter(file => file.endsWith('.model3.json'))) {
    const content = await readJsonFile(path.join(folder, name))
    const references = isRecord(content) && isRecord(content.FileReferences) ? content.FileReferences : {}
    const textures = Array.isArray(references.Textures) ? references.Textures : []
    for (const texture of files.filter(file => textures.includes(file))) {
      chmodSync(path.join(folder, texture), areEditable ? 0o644 : 0o444)
    }
  }
}

export function isLaidOut({ folder, snapshot }: LivePlace): boolean {
  return existsSync(folder) && existsSync(snapshot)
}

/** False when VTube Studio was ended while it saved: it no longer lists the model. One that it is saving now is whole soon. */
export async function isUsable({ folder }: LivePlace): Promise<boolean> {
  for (let attempt = 1; ; attempt += 1) {
    const names = readdirSync(folder).filter(isConfiguration)
    const configurations = names.flatMap(name => readIfThere(folder, name))
    if (configurations.every(({ content }) => isWhole(String(content)))) return true
    if (attempt === 5) return false
    await delay(200)
  }
}

/** When the newest file was written; one from this very moment may not be complete. */
export function lastChangeIn({ folder }: LivePlace): number {
  return Math.max(0, ...Object.values(stampsIn(folder)).map(stamp => Number(stamp.split(':')[1])))
}

/** A file that another program holds open so that nobody else may write it, or null. */
export function findHeldFile({ folder }: LivePlace): string | null {
  const names = existsSync(folder) ? Object.keys(stampsIn(folder)) : []
  return names.find(name => isHeld(path.join(folder, name))) ?? null
}

/** Without its snapshot, what may be left of the folder can never be taken for changes of the user. */
export function removeModel({ folder, snapshot }: LivePlace): void {
  rmSync(snapshot, { force: true })
  rmSync(folder, { recursive: true, force: true, maxRetries: 3 })
}

function isHeld(file: string): boolean {
  try {
    closeSync(openSync(file, 'r+'))
    return false
  } catch (error) {
    return ['EBUSY', 'ETXTBSY'].includes((error as NodeJS.ErrnoException).code ?? '')
  }
}

/** Reads until nothing was written meanwhile; a file that is written all the time is taken as it is after 2 s. */
async function readChanges(folder: string, original: Snapshot['original']) {
  for (let attempt = 1; ; attempt += 1) {
    const stamps = stampsIn(folder)
    const changes = Object.keys(stamps)
      .filter(name => original[name] !== stamps[name])
      .flatMap(name => readIfThere(folder, name))
    if (attempt === 20 || sameStamps(stamps, stampsIn(folder))) return { stamps, changes }
    await delay(100)
  }
}

/** Image editors remove their own files at any moment. */
function readIfThere(folder: string, name: string): SealedEntry[] {
  try {
    return [{ path: name, content: readFileSync(path.join(folder, name)) }]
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
    if (!isWhole(String(content))) throw new UnusableModel(`${name} is damaged`)
  }
}

/** As a power cut leaves what was being written. */
function isBlank(content: Buffer): boolean {
  return content[0] === 0 && content.equals(Buffer.alloc(content.length))
}

function isConfiguration(name: string): boolean {
  return name.endsWith(configurationEnding)
}

function isWhole(configuration: string): boolean {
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

function stampsIn(folder: string): Stamps {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())
  return Object.fromEntries(
    files.flatMap(entry => {
      const file = path.join(entry.parentPath, entry.name)
      const found = statSync(file, { throwIfNoEntry: false })
      return found ? [[path.relative(folder, file).split(path.sep).join('/'), stampOf(found)]] : []
    }),
  )
}

function sameStamps(one: Stamps, other: Stamps): boolean {
  const names = Object.keys(one)
  return names.length === Object.keys(other).length && names.every(name => one[name] === other[name])
}

function loadSnapshot(place: LivePlace): Snapshot {
  try {
    const snapshot: unknown = JSON.parse(readFileSync(place.snapshot, 'utf8'))
    if (isRecord(snapshot) && isRecord(snapshot.original) && isRecord(snapshot.kept))
      return snapshot as unknown as Snapshot
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error
  }
  return { original: compareWithModelFile(place), kept: {} }
}

/** What a damaged snapshot no longer tells. As far as the model file cannot be read, everything counts as the user's. */
function compareWithModelFile({ folder, modelFile }: LivePlace): Snapshot['original'] {
  const stamps = stampsIn(folder)
  const original: Record<string, string | null> = {}
  try {
    for (const { path: name, content } of readModel(modelFile)) {
      const stamp = stamps[name]
      const isAsBefore = stamp !== undefined && content.equals(readFileSync(path.join(folder, name)))
      original[name] = isAsBefore ? stamp : null
    }
  } catch {
    // told above
  }
  return original
}

async function saveSnapshot({ snapshot }: LivePlace, content: Snapshot): Promise<void> {
  await replaceFile(snapshot, JSON.stringify(content))
}
