import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { namesOnConnectedDisk, versionOf } from '../../platform/file-lookup.ts'
import { isSamePath } from '../../platform/files.ts'
import { type ReadResult, readEach, requireAll } from '../../platform/read-each.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { isVideo } from '../../shared/media-files.ts'
import { isRecord, recordOf, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { sceneSlot } from '../../shared/scene-slot.ts'
import { type DigestedFile, digestFiles, digestOfAll } from '../content-digest.ts'
import { isDiskError } from '../disk-errors.ts'
import { readJsonFile } from '../json-file.ts'
import type { Installation } from './installation.ts'
import { entryInItems } from './item-scene-sources.ts'
import { isPinned, layersOf, type SceneTemplate, sourceOf, templateOf } from './item-scene-template.ts'

export const sceneExtension = '.itemscene.json'

/** An item scene that the user saved in VTube Studio, with everything that is needed to show or share it. */
export interface SavedScene {
  readonly sceneKey: string
  readonly fileName: string
  readonly name: string
  readonly publishable: boolean
  readonly validationError: string
  readonly itemCount: number
  readonly webItemCount: number
  readonly pinnedItemCount: number
  readonly templateSha256: string
  readonly portableTemplate: SceneTemplate | null
  /** Of a scene that isn't `publishable`, only the layers whose files are there. */
  readonly dependencies: readonly SceneDependency[]
}

interface SceneDependency {
  readonly bindingId: string
  readonly kind: 'native_item' | 'html_composition' | 'web_media'
  readonly itemName: string
  readonly isPinned: boolean
  /** The layer's file, relative to the Items folder; empty for a web page. */
  readonly sourceRelativePath: string
  readonly sourceIsDirectory: boolean
  readonly sourcePath: string
  /** The folder that the paths in `contentManifest` are relative to. */
  readonly compositionRootPath?: string
  readonly contentManifest?: {
    readonly entry: string
    readonly totalBytes: number
    readonly files: readonly DigestedFile[]
  }
  readonly contentSha256: string
}

/**
 * Lists all saved scenes except the launcher's own. Files that haven't changed are read again only if `lookAgain` is
 * true.
 */
export async function readSavedScenes(installation: Installation, lookAgain: boolean): Promise<readonly SavedScene[]> {
  const files = await namesOnConnectedDisk(installation.itemScenes)
  const saved = files.filter(file => file.endsWith(sceneExtension) && file !== sceneSlot.name + sceneExtension)
  const read = await Promise.all(
    saved.map(async fileName => {
      const file = path.join(installation.itemScenes, fileName)
      const known = scenes.get(file)
      const version = await versionOf(file).catch(() => null)
      if (known && (version === null || (!lookAgain && known.version === version))) return known.scene
      const scene = await readScene(file, installation.items)
      // Don't cache incomplete scenes: a locked or missing file may be there at the next call
      const isComplete = scene.publishable && scene.dependencies.every(isDigested)
      if (version !== null && isComplete) scenes.set(file, { version, scene })
      return scene
    }),
  )
  return read.map(scene => (hasUniqueName(scene, read) ? scene : { ...scene, name: scene.sceneKey }))
}
const scenes = new Map<string, { readonly version: string; readonly scene: SavedScene }>()

/** False when two scenes have the same name inside, as a copied file has. */
function hasUniqueName({ name }: SavedScene, all: readonly SavedScene[]): boolean {
  return all.filter(other => other.name === name).length === 1
}

function isDigested(dependency: SceneDependency): boolean {
  return dependency.contentSha256 !== '' || dependency.sourceRelativePath === ''
}

export async function readScene(file: string, itemsFolder: string): Promise<SavedScene> {
  const fileName = path.basename(file)
  const sceneKey = fileName.slice(0, -sceneExtension.length)
  const content = await readJsonFile(file)
  const name = (isRecord(content) && textOf(content.SceneName)) || sceneKey
  const items = recordsIn(recordOf(content).Items)
  const shown = {
    sceneKey,
    fileName,
    name,
    itemCount: items.length,
    webItemCount: items.filter(item => item.IsWeb === true).length,
    pinnedItemCount: items.filter(isPinned).length,
  }
  let read: ReadResult<unknown, SceneDependency> = { found: [], refused: [] }
  try {
    if (content === null) throw new Error('failed to read Item Scene JSON')
    const layers = layersOf(content)
    const portableTemplate = templateOf(name, layers)
    read = await readEach(layers.entries(), async ([index, layer]) => ({
      bindingId: portableTemplate.bindings[index]?.bindingId ?? '',
      itemName: textOf(layer.ItemName),
      isPinned: isPinned(layer),
      ...(await dependency(layer, itemsFolder)),
    }))
    const dependencies = requireAll(read)
    const { templateSha256 } = portableTemplate
    return { ...shown, publishable: true, validationError: '', templateSha256, portableTemplate, dependencies }
  } catch (error) {
    const validationError = isDiskError(error) ? 'failed to read a file of the Item Scene' : errorText(error)
    return {
      ...shown,
      publishable: false,
      validationError,
      templateSha256: '',
      portableTemplate: null,
      dependencies: read.found,
    }
  }
}

async function dependency(
  layer: UnknownRecord,
  itemsFolder: string,
): Promise<Omit<SceneDependency, 'bindingId' | 'itemName' | 'isPinned'>> {
  const source = sourceOf(layer, itemsFolder)
  if ('address' in source) {
    const nowhere = { sourceRelativePath: '', sourceIsDirectory: false, sourcePath: '', contentSha256: '' }
    return { kind: 'html_composition', ...nowhere }
  }
  const sourcePath = path.join(itemsFolder, source.file)
  const entry = source.file === '' ? null : await entryInItems(itemsFolder, source.file)
  if (!entry) throw new Error(`Item Scene source does not exist: ${source.file || '(none)'}`)
  const where = { sourceRelativePath: source.file, sourceIsDirectory: entry.isDirectory(), sourcePath }
  if (layer.IsWeb !== true) {
    const files = await emptyIfSlow(digestFiles(sourcePath, ['']))
    return { kind: 'native_item', ...where, contentSha256: contentDigest(files, entry.isDirectory()) }
  }
  const compositionRootPath = path.dirname(sourcePath)
  const parts = await compositionParts(sourcePath, itemsFolder)
  const files = await emptyIfSlow(digestFiles(compositionRootPath, parts))
  return {
    kind: isVideo(source.file) ? 'web_media' : 'html_composition',
    ...where,
    compositionRootPath,
    contentManifest: {
      entry: path.basename(sourcePath),
      totalBytes: files.reduce((total, file) => total + file.size, 0),
      files,
    },
    contentSha256: contentDigest(files, true),
  }
}

function contentDigest(files: readonly DigestedFile[], isFolder: boolean): string {
  return isFolder && files.length > 0 ? digestOfAll(files) : (files[0]?.sha256 ?? '')
}

/**
 * Returns the files that a web page item needs: its whole folder, or for a page directly in the Items folder only the
 * files that it names.
 */
export async function compositionParts(page: string, itemsFolder: string): Promise<readonly string[]> {
  const folder = path.dirname(page)
  if (isVideo(page)) return [path.basename(page)]
  if (!isSamePath(folder, itemsFolder)) return ['']
  const beside = new Set(await readdir(folder))
  const named = [...(await readFile(page, 'utf8')).matchAll(/\b(?:src|href|poster)\s*=\s*["']([^"']+)["']/gi)]
  const files = named.map(([, address = '']) => decoded(address)).filter(name => beside.has(name))
  return [...new Set([path.basename(page), ...files])]
}

function decoded(address: string): string {
  try {
    return decodeURIComponent(address.replaceAll('&amp;', '&').replace(/^\.\//, ''))
  } catch {
    return address
  }
}

/**
 * Returns no digests after 2 s, since the panel doesn't wait longer. Reading goes on, and the next call has the digests
 * of large videos.
 */
async function emptyIfSlow(files: Promise<readonly DigestedFile[]>): Promise<readonly DigestedFile[]> {
  return withTimeLimit(files, { milliseconds: 2000, error: () => new Error('still reading') }).catch(() => [])
}
