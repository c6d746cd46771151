import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { recordOf } from '../../shared/records.ts'
import { portableJson } from '../archives/portable-json.ts'
import type { NewArchive } from '../archives/write-archive.ts'
import { parseForeignJson } from '../json-file.ts'
import type { SealedEntry } from '../models/sealed-file.ts'
import { withLauncherHotkeys } from '../vts/hotkey-plan.ts'
import { filesOf } from './asset-files.ts'
import type { AssetToShare } from './asset-source.ts'
import { unlessDamaged } from './installable.ts'

/** A packed file of an asset, with its path in the archive. */
export interface PackedFile {
  readonly path: string
  readonly sha256: string
}

/** Packs a file, or a folder with all its files. `onChunk` gets the size of each chunk. */
export async function packAsset(
  archive: NewArchive,
  source: AssetToShare,
  pathInArchive: string,
  onChunk: (bytes: number) => void,
): Promise<readonly PackedFile[]> {
  return packFiles(archive, { source: source.path, files: await filesOf(source) }, pathInArchive, onChunk)
}

export async function packFiles(
  archive: NewArchive,
  { source, files }: { readonly source: string; readonly files: readonly string[] },
  pathInArchive: string,
  onChunk: (bytes: number) => void,
): Promise<readonly PackedFile[]> {
  const packed: PackedFile[] = []
  for (const relative of files) {
    const target = relative ? `${pathInArchive}/${relative}` : pathInArchive
    const file = path.join(source, relative)
    const model = await modelWithoutLauncherHotkeys(file)
    const packing =
      model === null ? archive.addFile(target, file, onChunk) : archive.addContent(target, Buffer.from(model))
    const { sha256 } = await packing
    packed.push({ path: target, sha256 })
  }
  return packed
}

/** Returns a model's files with the same changes as `packFiles` makes, for a model that is going to be encrypted. */
export async function readShareableModel(folder: string): Promise<readonly SealedEntry[]> {
  const files = await filesOf({ path: folder, isFolder: true, isSealed: false })
  return Promise.all(
    files.map(async relative => {
      const file = path.join(folder, relative)
      const model = await modelWithoutLauncherHotkeys(file)
      return { path: relative, content: model === null ? await readFile(file) : Buffer.from(model) }
    }),
  )
}

/**
 * Returns a model's configuration without the launcher's hotkeys and without paths on this computer. Null if the file
 * needs no change. The hotkeys would reveal the names of all backgrounds and lights that the user has, and another
 * launcher creates its own.
 */
async function modelWithoutLauncherHotkeys(file: string): Promise<string | null> {
  if (!mayNameOwnFiles(file)) return null
  const content = await unlessDamaged(async () => parseForeignJson(await readFile(file, 'utf8')))
  const { model, changes } = withoutLauncherHotkeys(recordOf(content))
  const portable = portableJson(changes.length > 0 ? model : content)
  return portable === JSON.stringify(content, null, 2) ? null : portable
}

const withoutLauncherHotkeys = withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: false })

/** False for Live2D's own records of movements and expressions, which can be large. */
function mayNameOwnFiles(file: string): boolean {
  return /(?<!(exp|motion|physics|pose|cdi|userdata)3)\.json$/i.test(file)
}
