import { constants } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import path from 'node:path'
import { namesIn, readIfThere, statIfReadable, versionOf } from '../../platform/file-lookup.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { readEach } from '../../platform/read-each.ts'
import { changeSharedFile } from '../../platform/shared-file.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { ActionFailure, type Text } from '../failures.ts'
import { parseForeignJson } from '../json-file.ts'
import type { HotkeyChange, ModelChange } from './hotkey-plan.ts'
import { rememberWrites } from './model-file-record.ts'

/** A model's configuration file, `*.vtube.json`, as it is on disk. A running VTube Studio may have newer settings. */
export interface ModelConfigFile {
  readonly path: string
  readonly modelID: string
  readonly content: UnknownRecord
}

export interface KnownModel {
  readonly modelID: string
  /** The name of the model's file. It distinguishes copies of a model, which have the same id. */
  readonly vtsModelName?: string
  /** Called only if the files of some models can't be read. */
  readonly copiesInVts?: () => Promise<CopiesInVts>
}

interface CopiesInVts {
  /** How many models with this id VTube Studio lists. */
  readonly count: number
  /** Milliseconds from 1970. VTube Studio doesn't know models that came later. */
  readonly startedAt: number
}

/** Finds and reads a model's file. Null when there is none; throws when the disk can't tell. */
export async function readModelFile(modelsFolder: string, model: KnownModel): Promise<ModelConfigFile | null> {
  if (model.modelID === '') return null
  const key = JSON.stringify([modelsFolder, model.modelID, model.vtsModelName ?? ''])
  const knownPath = pathCache.get(key)
  const file = (knownPath ? await readAt(knownPath, model.modelID) : null) ?? (await search(modelsFolder, model))
  if (file) pathCache.set(key, file.path)
  return file
}
const pathCache = new Map<string, string>()

/**
 * Like `readModelFile`, for a model on stage. VTube Studio may be writing the file right now, so a file that seems to be
 * missing or damaged is read again for half a second.
 */
export async function readFileOnStage(modelsFolder: string, model: KnownModel): Promise<ModelConfigFile | null> {
  for (let attempt = 1; ; attempt += 1) {
    const file = await readModelFile(modelsFolder, model)
    if (file || attempt === 6) return file
    await delay(100)
  }
}

/** Like `readFileOnStage`, but throws when the model has no file. */
export async function requireModelFile(modelsFolder: string, model: KnownModel): Promise<ModelConfigFile> {
  const file = await readFileOnStage(modelsFolder, model)
  if (file) return file
  throw new ActionFailure({
    zh: '找不到当前模型的配置文件',
    en: 'The configuration file of the current model was not found',
    ja: '現在のモデルの設定ファイルが見つかりませんでした',
  })
}

/**
 * Applies a change to a model's file and returns what was changed. Before the first change ever, the file is copied.
 */
export function changeModelFile(file: ModelLocation, change: ModelChange): Promise<readonly HotkeyChange[]> {
  return changeSharedFile(file.path, async text => {
    const before = contentOf(text, file.modelID)
    if (!before) throw new ActionFailure(damaged(path.basename(file.path)))
    const plan = change(before)
    if (plan.changes.length === 0) return { content: null, result: [] }
    const copy = `${file.path}.before-launcher`
    const isCopied = copyFile(file.path, copy, constants.COPYFILE_EXCL).then(() => untilOnDisk(copy))
    await isCopied.catch(ignoreExisting)
    return {
      content: JSON.stringify(plan.model, null, 4),
      result: plan.changes,
      afterwards: () => rememberWrites(file.modelID, before, plan),
    }
  })
}

function damaged(name: string): Text {
  return {
    zh: `模型的配置文件“${name}”已损坏或属于其他模型，因此未作改动`,
    en: `The configuration file “${name}” of the model is damaged or belongs to another model, so it was not changed`,
    ja: `モデルの設定ファイル「${name}」が破損しているか別のモデルのものであるため、変更していません`,
  }
}

/** Reads the file again. Null when it was deleted or now belongs to another model. */
export function readAgain(file: ModelLocation): Promise<ModelConfigFile | null> {
  return readAt(file.path, file.modelID)
}

/**
 * Waits until VTube Studio has saved a model that has left the stage. `versionBefore` is the file's version from before
 * that, and `leftAt` the time. Some versions of VTube Studio save at once, some up to a second later, and some never.
 */
export async function waitUntilSaved(file: ModelLocation, versionBefore: string, leftAt: number): Promise<void> {
  let last = versionBefore
  let quietAt = leftAt + maxSaveDelayMs
  for (;;) {
    const version = await versionOf(file.path)
    if (version !== last) quietAt = Date.now() + quietMs
    last = version
    if (Date.now() >= quietAt) return
    await delay(50)
  }
}
const maxSaveDelayMs = 1500
/** Milliseconds without a change after which a file counts as completely written. */
const quietMs = 300

/**
 * Lists all models with their files. Reads a file again only when it has changed. Throws when a folder or file can't be
 * read, unless `skip` handles the error.
 */
export async function listModelFiles(modelsFolder: string, skip = rethrow): Promise<readonly ModelLocation[]> {
  const folders = await readEach(await namesIn(modelsFolder), async name => {
    const folder = path.join(modelsFolder, name)
    const files = (await namesIn(folder)).filter(file => file.endsWith('.vtube.json'))
    return readEach(files, async file => locationAt(path.join(folder, file)))
  })
  const refused = [...folders.refused, ...folders.found.flatMap(files => files.refused)]
  for (const { error } of refused) skip(error)
  return folders.found.flatMap(files => files.found).filter(location => location !== null)
}

function rethrow(error: unknown): void {
  throw error
}

export interface ModelLocation {
  readonly path: string
  readonly modelID: string
}

/** Returns the model's file. Copies of a model have the same id, so the file name decides between them. */
export function locationOf(model: KnownModel, files: readonly ModelLocation[]): ModelLocation | undefined {
  const fitting = files.filter(({ modelID }) => modelID === model.modelID)
  return fitting.find(location => path.basename(location.path) === model.vtsModelName) ?? fitting[0]
}

async function search(modelsFolder: string, model: KnownModel): Promise<ModelConfigFile | null> {
  const location = await findModelLocation(modelsFolder, model)
  return location && readAgain(location)
}

/**
 * Finds a model's file by its id. Null when no model has the id. Throws when a file that can't be read may be the
 * model's: no other was found, or only a copy, and VTube Studio shows the first of several copies.
 */
export async function findModelLocation(modelsFolder: string, model: KnownModel): Promise<ModelLocation | null> {
  const errors: unknown[] = []
  const files = await listModelFiles(modelsFolder, error => errors.push(error))
  const location = locationOf(model, files)
  const folderOf = (file = '') => path.relative(modelsFolder, file).split(path.sep)[0] ?? ''
  const isFirst = (error: unknown) =>
    !location || folderOf((error as NodeJS.ErrnoException).path) < folderOf(location.path)
  const refused = errors.filter(isFirst)
  if (refused.length === 0) return location ?? null
  const copies = files.filter(({ modelID }) => modelID === model.modelID)
  if (!location || (await isOneHidden(copies, model))) throw refused[0]
  return location
}

/** True when VTube Studio has more copies of a model than those that could be read. */
async function isOneHidden(readable: readonly ModelLocation[], { copiesInVts }: KnownModel): Promise<boolean> {
  if (!copiesInVts) return false
  const { count, startedAt } = await copiesInVts()
  const folders = await Promise.all(readable.map(location => statIfReadable(path.dirname(location.path))))
  return folders.filter(folder => folder && folder.birthtimeMs <= startedAt).length < count
}

async function readAt(file: string, modelID: string): Promise<ModelConfigFile | null> {
  const content = contentOf(await readIfThere(file), modelID)
  return content && { path: file, modelID, content }
}

/** Null when the text is damaged or belongs to another model. */
function contentOf(text: string | null, modelID: string): UnknownRecord | null {
  try {
    const content = parseForeignJson(text ?? '')
    return isRecord(content) && textOf(content.ModelID) === modelID ? content : null
  } catch {
    return null
  }
}

/**
 * Reads a model's id by a text search: parsing the files of a thousand models would take seconds. Null when the file has
 * no id.
 */
async function locationAt(file: string): Promise<ModelLocation | null> {
  const changed = await versionOf(file)
  const known = locationCache.get(file)
  if (known && known.changed === changed) return known.location
  const text = (await readIfThere(file)) ?? ''
  const modelID = /"ModelID"\s*:\s*"([^"]+)"/.exec(text)?.[1]
  const location = modelID === undefined ? null : { path: file, modelID }
  locationCache.set(file, { changed, location })
  return location
}
const locationCache = new Map<string, { readonly changed: string; readonly location: ModelLocation | null }>()

function ignoreExisting(error: NodeJS.ErrnoException): void {
  if (error.code !== 'EEXIST') throw error
}
