/*
 * Brings backgrounds, effect presets, items and models into the folders of an installation,
 * through importers that are looked up by domain. An importer prepares the content in the caller's
 * staging folder, as a copy, a rewritten preset or an unpacked archive, and then has it moved to
 * its target, so the source file stays as it is. Model folders also get a note of their origin, by
 * which a later import decides whether to keep, reuse or replace them. Staged files have fixed
 * names, so each source needs a staging folder of its own.
 */
import { randomBytes } from 'node:crypto'
import { copyFile, open, readdir, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { digestFiles } from '../content-digest.ts'
import { readJsonFile } from '../json-file.ts'
import { backgroundEndings } from '../vts/background-files.ts'
import { presetEnding, renamedPreset } from '../vts/effect-presets.ts'
import { ActionFailure } from '../vts/errors.ts'
import type { Installation } from '../vts/installation.ts'
import { listModelFiles } from '../vts/model-file.ts'
import { unpackArchive } from './control-panel-archive.ts'
import { type Placed, type PlacingRules, place, replaceEntry } from './control-panel-placing.ts'

/**
 * It extends the placing rules, so the importers hand the whole source to `place`.
 */
export interface ImportSource extends PlacingRules {
  readonly path: string
  /** The name that the asset is to get; empty: its own. */
  readonly targetName: string
  /** For models: may replace what an earlier import of the same file made. */
  readonly overwrite: boolean
}

export interface Imported {
  readonly fileName: string
  readonly runtimeName: string
  readonly targetPath: string
  /**
   * What this holds depends on the domain: the name without its ending for backgrounds, effects
   * and ".dat" files, the full name for items, and the model's id for model folders. It is empty
   * when a model has no id yet or when the user's own folder is kept.
   */
  readonly installedResourceId: string
  /**
   * Set together with `requestedName`, and only if the asset was placed under another name than
   * the wanted one.
   */
  readonly collisionRenamed?: true
  readonly requestedName?: string
  /** A folder of the user's own has that name and stays as it is. */
  readonly isKept?: true
}

type Importer = (source: ImportSource, staging: string, installation: Installation) => Promise<readonly Imported[]>

export const importers: ReadonlyMap<string, Importer> = new Map([
  ['models', importModels],
  ['items', importItems],
  ['backgrounds', importBackground],
  ['effects', importEffect],
])

async function importBackground(source: ImportSource, staging: string, { backgrounds }: Installation) {
  const { stem, ending } = wantedName(source, path.basename(source.path))
  // The ending comes from the source file, never from the target name, so renaming can't make an
  // unsupported file pass.
  if (!backgroundEndings.includes(ending)) throw wrongKind()
  const file = await staged(source.path, staging)
  // The id reported below lacks the ending, so "room.png" and "room.jpg" would both be "room".
  // This is why the destination is marked with `ignoresEndings`.
  const placed = await place(file, { folder: backgrounds, stem, ending, ignoresEndings: true }, source)
  return [imported(placed, path.parse(placed.name).name, stem + ending)]
}

async function importEffect(source: ImportSource, staging: string, { effects }: Installation) {
  const preset = await readRecord(source.path)
  if (!preset) throw wrongKind()
  // Removes the preset endings in any case: "Glow.effects.json" and "Glow.json" both give "Glow".
  const nameOf = (file: string) => file.replace(/(\.effects)?(\.json)?$/i, '')
  const ownName = nameOf(path.basename(source.path))
  // A target name that is empty, or consists of endings only, falls back to the file's own name.
  const stem = nameOf(source.targetName) || ownName
  const file = path.join(staging, 'preset')
  // The preset is written anew instead of copied, because its content is adapted to the new name
  // as well.
  await writeFile(file, JSON.stringify(renamedPreset(preset, ownName, stem), null, 4))
  const placed = await place(file, { folder: effects, stem, ending: presetEnding }, source)
  return [imported(placed, nameOf(placed.name), stem + presetEnding)]
}

async function importItems(source: ImportSource, staging: string, { items: folder }: Installation) {
  const ownName = path.basename(source.path)
  // The content decides, not the ending. The archive's own name is passed on for the case that its
  // top folder is itself the item.
  const items = (await isArchive(source.path))
    ? await unpackArchive(source.path, staging).then(() => itemsIn(staging, path.parse(ownName).name))
    : [{ path: await staged(source.path, staging), name: ownName }]
  if (items.length === 0) throw nothingInside({ zh: '道具', en: 'item' })
  const results: Imported[] = []
  for (const item of items) {
    // A target name can serve only one item; with several, each keeps its own name. The placing
    // rules still come from `source`.
    const wanted = items.length === 1 ? source : { targetName: '' }
    const isFolder = (await stat(item.path)).isDirectory()
    const { stem, ending } = isFolder
      ? { stem: wanted.targetName || item.name, ending: '' }
      : wantedName(wanted, item.name)
    // This concerns a file imported directly; `itemsIn` has already left out unsupported files of
    // an archive.
    if (!isFolder && !itemEndings.includes(ending)) throw wrongKind()
    const placed = await place(item.path, { folder, stem, ending }, source)
    results.push(imported(placed, placed.name, stem + ending))
  }
  return results
}

async function importModels(source: ImportSource, staging: string, installation: Installation) {
  const { name: ownName, ext } = path.parse(source.path)
  if (ext.toLowerCase() === '.dat') {
    // A ".dat" file goes into the installation's main folder, not into the models folder, and
    // keeps its own name whatever target name was given.
    const destination = { folder: installation.folder, stem: ownName, ending: '.dat' }
    const placed = await place(await staged(source.path, staging), destination, source)
    return [imported(placed, ownName, ownName + ext)]
  }
  await unpackArchive(source.path, staging)
  const models = await modelsIn(staging, ownName)
  if (models.length === 0) throw nothingInside({ zh: ' Live2D 模型', en: 'Live2D model' })
  const results: Imported[] = []
  // The models must be placed one after another. `giveOwnID` compares with the models already in
  // the folder, so two models of one archive with the same id would both keep it if they ran at
  // once.
  for (const model of models) results.push(await importModel(model, source, installation.models))
  return results
}

async function importModel(model: Found, source: ImportSource, folder: string): Promise<Imported> {
  const target = path.join(folder, model.name)
  const here = { name: model.name, path: target, isRenamed: false }
  const origin = { file: path.basename(source.path), sha256: await digestOfFile(source.path) }
  const earlier = await readRecord(path.join(target, originFile))
  // Replacing needs both the caller's consent and an existing target. If the target can't be read,
  // it counts as absent and the model is placed as a new one.
  const replaces = source.overwrite && (await stat(target).catch(() => null)) !== null
  // Only a folder whose note names the same source file may be replaced. A missing note or another
  // file name means that the folder stays untouched.
  if (replaces && earlier?.file !== origin.file) return { ...imported(here, '', model.name), isKept: true }
  // The same digest means the same content, so nothing is written, and the id comes from the note.
  if (replaces && earlier?.sha256 === origin.sha256) return imported(here, textOf(earlier.modelID), model.name)

  // The folder about to be replaced is left out of the comparison; otherwise an update would clash
  // with its own earlier version and get a new id each time.
  const modelID = await giveOwnID(model.path, folder, replaces ? target : null)
  // The note is written while the model is still in staging, so the folder arrives with it.
  // Without the note, a later import would take the folder for the user's own.
  await writeFile(path.join(model.path, originFile), JSON.stringify({ ...origin, modelID }))
  if (!replaces) {
    return imported(await place(model.path, { folder, stem: model.name, ending: '' }, source), modelID, model.name)
  }
  // Must come before the replacement, while the earlier settings are still in the target folder.
  await keepSettings(target, model.path)
  await replaceEntry(model.path, target)
  return imported(here, modelID, model.name)
}
/** Says what a folder was imported from. A folder without it is the user's own. */
const originFile = '.imported-from.json'

async function digestOfFile(file: string): Promise<string> {
  const [digested] = await digestFiles(file, [''])
  return digested?.sha256 ?? ''
}

/** Two models with one id would be one and the same to VTube Studio. Gives the id, empty when it is still to be made. */
async function giveOwnID(model: string, modelsFolder: string, replaced: string | null): Promise<string> {
  const name = (await readdir(model)).find(file => file.endsWith('.vtube.json'))
  const content = name ? await readRecord(path.join(model, name)) : null
  if (!name || !content) return ''
  const others = (await listModelFiles(modelsFolder)).filter(other => path.dirname(other.path) !== replaced)
  // The id from the file is kept as long as no other model uses it.
  if (!others.some(other => other.modelID === content.ModelID)) return textOf(content.ModelID)
  // 16 random bytes give an id of 32 hexadecimal digits. Only this member changes in the file; the
  // others are written back as they were read.
  const ModelID = randomBytes(16).toString('hex')
  await writeFile(path.join(model, name), JSON.stringify({ ...content, ModelID }, null, 4))
  return ModelID
}

/** What the user has set for the earlier version stays beside the new one. */
async function keepSettings(earlier: string, model: string): Promise<void> {
  // Copies such as "cat.vtube.json.before-update" no longer end in ".vtube.json", so they aren't
  // taken for model files here or in `giveOwnID`. The next update doesn't carry them over, so only
  // the settings from just before the latest update remain.
  const files = (await readdir(earlier)).filter(file => file.endsWith('.vtube.json'))
  for (const file of files) await copyFile(path.join(earlier, file), path.join(model, `${file}.before-update`))
}

interface Found {
  readonly path: string
  readonly name: string
}

async function modelsIn(folder: string, name: string): Promise<Found[]> {
  const { files, folders } = await contentOf(folder)
  // The search stops at the first folder with a model, and everything below belongs to it. An
  // archive with "a/a.model3.json" and "b/c/c.model3.json" gives the models "a" and "c". The given
  // name is used only if the model lies at the top.
  if (files.some(isModel)) return [{ path: folder, name }]
  const below = await Promise.all(folders.map(inner => modelsIn(path.join(folder, inner), inner)))
  return below.flat()
}

/** A folder with a model or with numbered pictures is one item; all other pictures are items of their own. */
async function itemsIn(folder: string, name: string): Promise<Found[]> {
  const { files, folders } = await contentOf(folder)
  if (files.some(isModel) || areFrames(files)) return [{ path: folder, name }]
  // Files with other endings, such as a text file, are passed over without an error. The
  // comparison uses the normalised ending, so "A.JPEG" counts as ".jpg".
  const loose = files.filter(file => itemEndings.includes(wantedName({ targetName: '' }, file).ending))
  const below = await Promise.all(folders.map(inner => itemsIn(path.join(folder, inner), inner)))
  return [...loose.map(file => ({ path: path.join(folder, file), name: file })), ...below.flat()]
}

/** Pictures that differ only in their last number. */
export function areFrames(files: readonly string[]): boolean {
  const pictures = files.filter(file => /\.(png|jpe?g|gif)$/i.test(file))
  // Replaces the last number of a PNG's name: "cat2_01.png" and "cat2_02.png" both become
  // "cat2_#.png", which leaves one name and means frames. An extra "cover.jpg" adds a second name,
  // so the pictures then count as separate items.
  const names = new Set(pictures.map(file => file.replace(/\d+(?=\D*\.png$)/i, '#')))
  // A single picture is never a sequence, even with a number in its name.
  return pictures.length > 1 && names.size === 1
}

function isModel(file: string): boolean {
  return file.endsWith('.model3.json')
}

async function contentOf(folder: string) {
  // Symbolic links are neither files nor directories here, so they are ignored and the searches
  // can't run in circles through them.
  const entries = await readdir(folder, { withFileTypes: true })
  return {
    files: entries.filter(entry => entry.isFile()).map(entry => entry.name),
    folders: entries.filter(entry => entry.isDirectory()).map(entry => entry.name),
  }
}

const itemEndings: readonly string[] = ['.png', '.jpg', '.gif', '.mp4', '.webm']

/** VTube Studio does not look for the ending ".jpeg". A name that the caller wants keeps the ending of the file. */
function wantedName({ targetName }: Pick<ImportSource, 'targetName'>, ownName: string) {
  const own = path.parse(ownName)
  const ending = own.ext.toLowerCase().replace('.jpeg', '.jpg')
  const given = path.extname(targetName)
  // Only an ending that matches the file's is cut off the wanted name. For "x.JPEG", the name
  // "Cat.jpg" gives the stem "Cat" and the ending ".jpg"; for "x.png", "Cat.v2" stays whole and
  // becomes "Cat.v2.png".
  const hasEnding = given.toLowerCase().replace('.jpeg', '.jpg') === ending
  const stem = hasEnding ? targetName.slice(0, targetName.length - given.length) : targetName
  return { stem: targetName === '' ? own.name : stem, ending }
}

/** Files are copied first, and then moved to their place in one step. */
async function staged(file: string, staging: string): Promise<string> {
  const copy = path.join(staging, 'file')
  await copyFile(file, copy)
  return copy
}

async function isArchive(file: string): Promise<boolean> {
  const opened = await open(file)
  try {
    // Reads only the first four bytes and compares them with the signature of a ZIP entry. A
    // shorter file leaves zeros in the buffer and doesn't match.
    const { buffer } = await opened.read(Buffer.alloc(4), 0, 4, 0)
    return buffer.toString('latin1') === 'PK\u0003\u0004'
  } finally {
    // The handle is closed even if reading fails; on Windows, an open handle can keep others from
    // moving or deleting the file.
    await opened.close()
  }
}

async function readRecord(file: string): Promise<UnknownRecord | null> {
  const content = await readJsonFile(file)
  // Valid JSON that isn't a record gives null, so callers need only one check.
  return isRecord(content) ? content : null
}

function imported(placed: Placed, installedResourceId: string, requestedName: string): Imported {
  const renamed = placed.isRenamed ? ({ collisionRenamed: true, requestedName } as const) : {}
  const { name, path: targetPath } = placed
  return { fileName: name, runtimeName: name, targetPath, installedResourceId, ...renamed }
}

function wrongKind(): ActionFailure {
  return new ActionFailure({ zh: '不支持此文件类型', en: 'Files of this kind cannot be used here' })
}

function nothingInside(wanted: { readonly zh: string; readonly en: string }): ActionFailure {
  return new ActionFailure({ zh: `压缩包中没有${wanted.zh}`, en: `The archive holds no ${wanted.en}` })
}
