import { readdir, readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { isSamePath } from '../../platform/files.ts'
import { withTimeLimit } from '../../shared/async/time-limit.ts'
import { isVideo } from '../../shared/media-files.ts'
import { isRecord, recordOf, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { errorText } from '../../shared/results.ts'
import { type DigestedFile, digestFiles, digestOfAll } from '../content-digest.ts'
import { readJsonFile } from '../json-file.ts'
import { sceneSlot } from './hotkey-marks.ts'
import type { Installation } from './installation.ts'
import { entryInItems } from './item-scene-sources.ts'
import { isPinned, layersOf, type SceneTemplate, sourceOf, templateOf } from './item-scene-template.ts'

export const sceneEnding = '.itemscene.json'

/** A scene that the user saved in VTube Studio, with everything that it needs to be shown or carried elsewhere. */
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
  readonly dependencies: readonly SceneDependency[]
}

interface SceneDependency {
  readonly bindingId: string
  readonly kind: 'native_item' | 'html_composition' | 'web_media'
  readonly itemName: string
  readonly isPinned: boolean
  /** From the Items folder; empty for a page on the web. */
  readonly sourceRelativePath: string
  readonly sourceIsDirectory: boolean
  readonly sourcePath: string
  /** The folder that `contentManifest` is relative to. */
  readonly compositionRootPath?: string
  readonly contentManifest?: {
    readonly entry: string
    readonly totalBytes: number
    readonly files: readonly DigestedFile[]
  }
  readonly contentSha256: string
}

/** All saved scenes but the launcher's own. Scenes are looked at again when their file has changed, or when asked to. */
export async function readSavedScenes(installation: Installation, lookAgain: boolean): Promise<readonly SavedScene[]> {
  const files = await readdir(installation.itemScenes).catch(() => [])
  const saved = files.filter(file => file.endsWith(sceneEnding) && file !== sceneSlot.name + sceneEnding)
  const read = await Promise.all(
    saved.map(async fileName => {
      const file = path.join(installation.itemScenes, fileName)
      const { mtimeMs, size } = await stat(file).catch(() => ({ mtimeMs: 0, size: 0 }))
      const version = `${mtimeMs} ${size}`
      const known = scenes.get(file)
      if (!lookAgain && known?.version === version) return known.scene
      const scene = await readScene(file, installation.items)
      if (scene.dependencies.every(isDigested)) scenes.set(file, { version, scene })
      return scene
    }),
  )
  return read.map(scene => (isOnlyOne(scene, read) ? scene : { ...scene, name: scene.sceneKey }))
}
const scenes = new Map<string, { readonly version: string; readonly scene: SavedScene }>()

/** The copy of a file still has the first one's name inside. */
function isOnlyOne({ name }: SavedScene, all: readonly SavedScene[]): boolean {
  return all.filter(other => other.name === name).length === 1
}

function isDigested(dependency: SceneDependency): boolean {
  return dependency.contentSha256 !== '' || dependency.sourceRelativePath === ''
}

export async function readScene(file: string, itemsFolder: string): Promise<SavedScene> {
  const fileName = path.basename(file)
  const sceneKey = fileName.slice(0, -sceneEnding.length)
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
  try {
    if (content === null) throw new Error('failed to read Item Scene JSON')
    const layers = layersOf(content)
    const portableTemplate = templateOf(name, layers)
    const dependencies = await Promise.all(
      layers.map(async (layer, index) => ({
        bindingId: portableTemplate.bindings[index]?.bindingId ?? '',
        itemName: textOf(layer.ItemName),
        isPinned: isPinned(layer),
        ...(await dependency(layer, itemsFolder)),
      })),
    )
    const { templateSha256 } = portableTemplate
    return { ...shown, publishable: true, validationError: '', templateSha256, portableTemplate, dependencies }
  } catch (error) {
    const validationError = errorText(error)
    return {
      ...shown,
      publishable: false,
      validationError,
      templateSha256: '',
      portableTemplate: null,
      dependencies: [],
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
    const files = await patiently(digestFiles(sourcePath, ['']))
    return { kind: 'native_item', ...where, contentSha256: contentDigest(files, entry.isDirectory()) }
  }
  const compositionRootPath = path.dirname(sourcePath)
  const parts = await compositionParts(sourcePath, itemsFolder)
  const files = await patiently(digestFiles(compositionRootPath, parts))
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

/** A page in a folder of its own takes all of it along; one in the Items folder itself only what it names. */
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

/** Videos of gigabytes take longer than the panel waits. Their digests are there at the next look. */
async function patiently(files: Promise<readonly DigestedFile[]>): Promise<readonly DigestedFile[]> {
  return withTimeLimit(files, { milliseconds: 2000, error: () => new Error('still reading') }).catch(() => [])
}
