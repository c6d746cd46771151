import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { isPlainFileName } from '../../platform/files.ts'
import { recordOf } from '../../shared/records.ts'
import type { NewArchive } from '../archives/write-archive.ts'
import { belongsToFigure } from '../assets/file-kinds.ts'
import { readJsonFile } from '../json-file.ts'
import type { SealedEntry } from '../models/sealed-file.ts'
import { withLauncherHotkeys } from '../vts/hotkey-plan.ts'
import type { AssetSource } from './asset-source.ts'

/** A file of an asset as it lies in an archive. */
export interface PackedFile {
  readonly path: string
  readonly sha256: string
}

/** Packs a file under the path, or a folder with everything below it. `onPiece` hears of the bytes. */
export async function packAsset(
  archive: NewArchive,
  source: AssetSource,
  place: string,
  onPiece: (bytes: number) => void,
): Promise<readonly PackedFile[]> {
  return packFiles(archive, { source: source.path, files: await filesOf(source) }, place, onPiece)
}

/** Relative to the asset; a single file is the asset itself. What else lies in its folder stays at home. */
export async function filesOf({ path: source, isFolder }: AssetSource): Promise<readonly string[]> {
  return isFolder ? (await filesBelow(source)).filter(belongsToFigure) : ['']
}

export async function packFiles(
  archive: NewArchive,
  { source, files }: { readonly source: string; readonly files: readonly string[] },
  place: string,
  onPiece: (bytes: number) => void,
): Promise<readonly PackedFile[]> {
  const packed: PackedFile[] = []
  for (const relative of files) {
    const target = relative ? `${place}/${relative}` : place
    const file = path.join(source, relative)
    const model = await modelForOthers(file)
    const packing = model === null ? archive.addFile(target, file, onPiece) : archive.addText(target, model)
    const { sha256 } = await packing
    packed.push({ path: target, sha256 })
  }
  return packed
}

/** The same files of a model, for one that is to be encrypted. */
export async function readForOthers(folder: string): Promise<readonly SealedEntry[]> {
  const files = await filesOf({ path: folder, isFolder: true, isSealed: false })
  return Promise.all(
    files.map(async relative => {
      const file = path.join(folder, relative)
      const model = await modelForOthers(file)
      return { path: relative, content: model === null ? await readFile(file) : Buffer.from(model) }
    }),
  )
}

/**
 * Without the launcher's hotkeys: they tell the names of all backgrounds and lights that the user has, and another launcher
 * makes its own. Null for what stays as it is.
 */
async function modelForOthers(file: string): Promise<string | null> {
  if (!file.endsWith('.vtube.json')) return null
  const { model, changes } = withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: false })(
    recordOf(await readJsonFile(file)),
  )
  return changes.length > 0 ? JSON.stringify(model, null, 4) : null
}

/** What no Windows could unpack stays out, and so do links, which may lead anywhere. */
export async function filesBelow(folder: string): Promise<readonly string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter(entry => entry.isFile()).map(entry => path.join(entry.parentPath, entry.name))
  const relative = files.map(file => path.relative(folder, file).split(path.sep))
  return relative.filter(parts => parts.every(isPlainFileName)).map(parts => parts.join('/'))
}
