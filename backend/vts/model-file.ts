import { constants } from 'node:fs'
import { copyFile, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { versionOf } from '../../platform/files.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { changeSharedFile } from '../../platform/shared-file.ts'
import { delay } from '../../shared/async/time-limit.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { parseForeignJson } from '../json-file.ts'
import { ActionFailure } from './errors.ts'
import type { HotkeyChange, ModelChange } from './hotkey-plan.ts'
import { rememberWrites } from './model-file-record.ts'

/** A model's configuration, `*.vtube.json`, as it is on disk. A running VTube Studio may hold newer settings. */
export interface ModelFile {
  readonly path: string
  readonly modelID: string
  readonly content: UnknownRecord
}

export interface KnownModel {
  readonly modelID: string
  /** The file's name, as VTube Studio gives it; tells copies of one model apart. */
  readonly vtsModelName?: string
}

/** Finds the file of a model in the folder of all models; null when there is none, or none that can be read. */
export async function readModelFile(modelsFolder: string, model: KnownModel): Promise<ModelFile | null> {
  if (model.modelID === '') return null
  const key = JSON.stringify([modelsFolder, model.modelID, model.vtsModelName ?? ''])
  const remembered = foundBefore.get(key)
  const file = (remembered ? await readAt(remembered, model.modelID) : null) ?? (await search(modelsFolder, model))
  if (file) foundBefore.set(key, file.path)
  return file
}
const foundBefore = new Map<string, string>()

/** As `readModelFile`, for those who cannot go on without the file. */
export async function requireModelFile(modelsFolder: string, model: KnownModel): Promise<ModelFile> {
  const file = await readModelFile(modelsFolder, model)
  if (file) return file
  throw new ActionFailure({
    zh: '找不到当前模型的配置文件',
    en: 'The configuration file of the current model was not found',
    ja: '現在のモデルの設定ファイルが見つかりませんでした',
  })
}

/** Gives what was changed. The first change ever made keeps a copy of the file as it was. */
export function changeModelFile(file: ModelLocation, change: ModelChange): Promise<readonly HotkeyChange[]> {
  return changeSharedFile(file.path, async text => {
    const before = contentOf(text, file.modelID)
    if (!before) throw new Error(`The model file cannot be read: ${path.basename(file.path)}`)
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

/** The file as it is now; null when it has gone or belongs to another model. */
export function readAgain(file: ModelLocation): Promise<ModelFile | null> {
  return readAt(file.path, file.modelID)
}

/** Waits until nobody has written the file for a while; VTube Studio saves it some time after it unloads a model. */
export async function waitUntilQuiet(file: ModelFile, quietFor = 300, limit = 3000): Promise<void> {
  const deadline = Date.now() + limit
  let last = await versionOf(file.path)
  let since = Date.now()
  while (Date.now() - since < quietFor && Date.now() < deadline) {
    await delay(50)
    const now = await versionOf(file.path)
    if (now === last) continue
    last = now
    since = Date.now()
  }
}

/** Every model with its file. Files are read again only when they have changed. */
export async function listModelFiles(modelsFolder: string): Promise<readonly ModelLocation[]> {
  const folders = await readdir(modelsFolder).catch(() => [])
  const found: ModelLocation[] = []
  for (const folder of folders) {
    const files = await readdir(path.join(modelsFolder, folder)).catch(() => [])
    for (const name of files.filter(file => file.endsWith('.vtube.json'))) {
      const file = path.join(modelsFolder, folder, name)
      const modelID = await modelIDOf(file)
      if (modelID) found.push({ path: file, modelID })
    }
  }
  return found
}

export interface ModelLocation {
  readonly path: string
  readonly modelID: string
}

/** Copies of a model share its id; the file's name then decides. */
export function locationOf(model: KnownModel, files: readonly ModelLocation[]): ModelLocation | undefined {
  const fitting = files.filter(({ modelID }) => modelID === model.modelID)
  return fitting.find(location => path.basename(location.path) === model.vtsModelName) ?? fitting[0]
}

async function search(modelsFolder: string, model: KnownModel): Promise<ModelFile | null> {
  const location = locationOf(model, await listModelFiles(modelsFolder))
  return location ? readAt(location.path, model.modelID) : null
}

async function readAt(file: string, modelID: string): Promise<ModelFile | null> {
  const content = contentOf(await readFile(file, 'utf8').catch(() => null), modelID)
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

/** Only the id is looked for: parsing the files of a thousand models would take seconds. */
async function modelIDOf(file: string): Promise<string | null> {
  const changed = await versionOf(file)
  const known = knownIDs.get(file)
  if (known && known.changed === changed) return known.modelID
  const text = await readFile(file, 'utf8').catch(() => '')
  const modelID = /"ModelID"\s*:\s*"([^"]+)"/.exec(text)?.[1] ?? null
  knownIDs.set(file, { changed, modelID })
  return modelID
}
const knownIDs = new Map<string, { readonly changed: string; readonly modelID: string | null }>()

function ignoreExisting(error: NodeJS.ErrnoException): void {
  if (error.code !== 'EEXIST') throw error
}
