import { randomBytes } from 'node:crypto'
import { copyFile, readdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { statIfThere } from '../../platform/file-lookup.ts'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { isTooLarge } from '../../shared/outside-records.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { readJsonIfThere } from '../json-file.ts'
import type { Installation } from '../vts/installation.ts'
import { listModelFiles, locationOf } from '../vts/model-file.ts'
import { type Imported, imported } from './install.ts'
import { type PlacingRules, placeAsset, replaceEntry } from './placing.ts'
import type { StagedAsset } from './staging.ts'

/** Records which asset a model's folder was made from. A folder without this record belongs to the user. */
export interface ModelOrigin {
  /** Identifies the asset; the same for all of its versions. */
  readonly file: string
  readonly sha256: string
}
const originFile = '.imported-from.json'

/** Installs a model that the user imports: beside all others, with an id of its own. */
export async function addModel(
  staged: StagedAsset,
  origin: ModelOrigin,
  rules: PlacingRules,
  { models: folder }: Installation,
): Promise<Imported> {
  const modelID = await giveOwnID(staged.path, folder, null)
  await writeOrigin(staged.path, origin, modelID)
  return imported(
    await placeAsset(staged.path, { folder, stem: staged.name, extension: '' }, rules),
    modelID,
    staged.name,
  )
}

/** Installs a model of a package. It replaces only a folder that an earlier version of the same asset has made. */
export async function renewModel(
  staged: StagedAsset,
  origin: ModelOrigin,
  rules: PlacingRules,
  installation: Installation,
): Promise<Imported> {
  const target = path.join(installation.models, staged.name)
  if (!(await statIfThere(target))) return addModel(staged, origin, rules, installation)
  const placed = { name: staged.name, path: target, isRenamed: false, wasThere: true }
  const earlier = await readRecord(path.join(target, originFile))
  if (earlier?.file !== origin.file) return { ...imported(placed, '', staged.name), isKept: true }
  if (earlier.sha256 === origin.sha256) return imported(placed, textOf(earlier.modelID), staged.name)

  const modelID = await giveOwnID(staged.path, installation.models, target)
  await writeOrigin(staged.path, origin, modelID)
  await keepSettings(target, staged.path)
  await replaceEntry(staged.path, target)
  return imported({ ...placed, wasThere: false }, modelID, staged.name)
}

/**
 * Installs a model from another user's bundle, whose workflows refer to it by its id. Uses an installed model with that
 * id if there is one.
 */
export async function shareModel(
  staged: StagedAsset,
  rules: PlacingRules,
  { models: folder }: Installation,
): Promise<Imported> {
  const own = await configurationOf(staged.path)
  const modelID = textOf(own?.content.ModelID)
  // A model that can't be read counts as another one: a second copy loses nothing
  const present = modelID === '' ? undefined : locationOf({ modelID }, await listModelFiles(folder, () => {}))
  if (present) {
    const folderPath = path.dirname(present.path)
    return imported(
      { name: path.basename(folderPath), path: folderPath, isRenamed: false, wasThere: true },
      modelID,
      staged.name,
    )
  }
  return imported(
    await placeAsset(staged.path, { folder, stem: staged.name, extension: '' }, rules),
    modelID,
    staged.name,
  )
}

async function writeOrigin(model: string, origin: ModelOrigin, modelID: string): Promise<void> {
  await untilOnDisk(model)
  await writeFile(path.join(model, originFile), JSON.stringify({ ...origin, modelID }))
}

/**
 * Gives the model a new id if another model has the same one: VTube Studio couldn't tell them apart. Returns the id;
 * empty when VTube Studio has yet to make one.
 */
async function giveOwnID(model: string, modelsFolder: string, replaced: string | null): Promise<string> {
  const configuration = await configurationOf(model)
  if (!configuration) return ''
  const { file, content } = configuration
  const errors: unknown[] = []
  const files = await listModelFiles(modelsFolder, error => errors.push(error))
  const others = files.filter(other => path.dirname(other.path) !== replaced)
  // A model that can't be read may have the same id. A new version keeps its id, to which the user's settings belong
  const mayBeTaken = errors.length > 0 && replaced === null
  const isTaken = mayBeTaken || others.some(other => other.modelID === content.ModelID)
  if (!isTaken) return textOf(content.ModelID)
  const ModelID = randomBytes(16).toString('hex')
  await writeFile(file, JSON.stringify({ ...content, ModelID }, null, 4))
  return ModelID
}

async function configurationOf(model: string) {
  const name = (await readdir(model)).find(file => file.endsWith('.vtube.json'))
  const file = path.join(model, name ?? '')
  const content = name ? await readRecord(file) : null
  return content && !isTooLarge(content) ? { file, content } : null
}

/** Copies the user's settings for the earlier version into the new folder. */
async function keepSettings(earlier: string, model: string): Promise<void> {
  const files = (await readdir(earlier)).filter(file => file.endsWith('.vtube.json'))
  for (const file of files) await copyFile(path.join(earlier, file), path.join(model, `${file}.before-update`))
}

async function readRecord(file: string): Promise<UnknownRecord | null> {
  const content = await readJsonIfThere(file)
  return isRecord(content) ? content : null
}
