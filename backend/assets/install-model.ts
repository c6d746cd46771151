import { randomBytes } from 'node:crypto'
import { copyFile, readdir, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { untilOnDisk } from '../../platform/on-disk.ts'
import { isBoundless } from '../../shared/outside-records.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { readJsonFile } from '../json-file.ts'
import type { Installation } from '../vts/installation.ts'
import { listModelFiles } from '../vts/model-file.ts'
import { type Imported, imported } from './install.ts'
import { type PlacingRules, place, replaceEntry } from './placing.ts'
import type { StagedAsset } from './staging.ts'

/** Says what a model's folder was made from. A folder without it is the user's own. */
export interface ModelOrigin {
  /** Names the asset; the same for each of its versions. */
  readonly file: string
  readonly sha256: string
}
const originFile = '.imported-from.json'

/** A model that the user brings: it lands beside the others, with an id of its own. */
export async function addModel(
  staged: StagedAsset,
  origin: ModelOrigin,
  rules: PlacingRules,
  { models: folder }: Installation,
): Promise<Imported> {
  const modelID = await giveOwnID(staged.path, folder, null)
  await writeOrigin(staged.path, origin, modelID)
  return imported(await place(staged.path, { folder, stem: staged.name, ending: '' }, rules), modelID, staged.name)
}

/** A model of a package. It may replace what an earlier version of the same asset made, and nothing else. */
export async function renewModel(
  staged: StagedAsset,
  origin: ModelOrigin,
  rules: PlacingRules,
  installation: Installation,
): Promise<Imported> {
  const target = path.join(installation.models, staged.name)
  if ((await stat(target).catch(() => null)) === null) return addModel(staged, origin, rules, installation)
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

/** A model of somebody else's panel, whose workflows name it by its id: one that is here already will do. */
export async function shareModel(
  staged: StagedAsset,
  rules: PlacingRules,
  { models: folder }: Installation,
): Promise<Imported> {
  const own = await configurationOf(staged.path)
  const modelID = textOf(own?.content.ModelID)
  const present = modelID === '' ? null : (await listModelFiles(folder)).find(file => file.modelID === modelID)
  if (present) {
    const place = path.dirname(present.path)
    return imported({ name: path.basename(place), path: place, isRenamed: false, wasThere: true }, modelID, staged.name)
  }
  return imported(await place(staged.path, { folder, stem: staged.name, ending: '' }, rules), modelID, staged.name)
}

async function writeOrigin(model: string, origin: ModelOrigin, modelID: string): Promise<void> {
  await untilOnDisk(model)
  await writeFile(path.join(model, originFile), JSON.stringify({ ...origin, modelID }))
}

/** Two models with one id would be one and the same to VTube Studio. Gives the id, empty when it is still to be made. */
async function giveOwnID(model: string, modelsFolder: string, replaced: string | null): Promise<string> {
  const configuration = await configurationOf(model)
  if (!configuration) return ''
  const { file, content } = configuration
  const others = (await listModelFiles(modelsFolder)).filter(other => path.dirname(other.path) !== replaced)
  if (!others.some(other => other.modelID === content.ModelID)) return textOf(content.ModelID)
  const ModelID = randomBytes(16).toString('hex')
  await writeFile(file, JSON.stringify({ ...content, ModelID }, null, 4))
  return ModelID
}

async function configurationOf(model: string) {
  const name = (await readdir(model)).find(file => file.endsWith('.vtube.json'))
  const file = path.join(model, name ?? '')
  const content = name ? await readRecord(file) : null
  return content && !isBoundless(content) ? { file, content } : null
}

/** What the user has set for the earlier version stays beside the new one. */
async function keepSettings(earlier: string, model: string): Promise<void> {
  const files = (await readdir(earlier)).filter(file => file.endsWith('.vtube.json'))
  for (const file of files) await copyFile(path.join(earlier, file), path.join(model, `${file}.before-update`))
}

async function readRecord(file: string): Promise<UnknownRecord | null> {
  const content = await readJsonFile(file)
  return isRecord(content) ? content : null
}
