import { mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { insideFolder, isPlainFileName } from '../../platform/files.ts'
import { isTooLarge } from '../../shared/outside-records.ts'
import { recordOf, recordsIn, textOf, type UnknownRecord } from '../../shared/records.ts'
import { isWebPage, parametersOf, type WebPage, withoutWebPages } from '../../shared/web-pages.ts'
import { refuseRemoteReferences } from '../archives/remote-references.ts'
import { placeAsset } from '../assets/placing.ts'
import type { StagedAsset } from '../assets/staging.ts'
import { parseForeignJson, readJsonFile } from '../json-file.ts'
import type { Installation } from '../vts/installation.ts'
import { readSavedScenes, readScene, type SavedScene, sceneExtension } from '../vts/item-scene-library.ts'
import { entryInItems } from '../vts/item-scene-sources.ts'
import { layersOf, sourceOf } from '../vts/item-scene-template.ts'
import { damagedBundle } from './bundle.ts'
import { unlessDamaged } from './installable.ts'

interface PortableScene {
  readonly scene: UnknownRecord & { readonly Items: readonly UnknownRecord[] }
  /** Names of layers that were left out because their files are gone. */
  readonly lostLayers: readonly string[]
}

/** Returns a scene that the user saved in VTube Studio without the paths and ids of this computer. */
export async function readPortableScene(file: string, { items }: Installation): Promise<PortableScene> {
  const { SceneID, ...scene } = await readSceneFile(file)
  const all = layersOf(scene)
  const shown = await layersWithSource(all, items)
  const Items = shown.map(given => {
    const layer = withoutIds(given)
    const source = sourceOf(layer, items)
    if (layer.IsWeb !== true || !('file' in source)) return layer
    return { ...layer, WebItemURL: source.file + parametersOf(textOf(layer.WebItemURL)) }
  })
  const lost = all.filter(layer => !shown.includes(layer))
  return { scene: { ...scene, Items }, lostLayers: lost.map(layer => textOf(layer.ItemName || layer.ItemFileName)) }
}

/** Returns the layers that show a page from the web, or a file in VTube Studio's Items folder that is there. */
async function layersWithSource(layers: readonly UnknownRecord[], items: string): Promise<readonly UnknownRecord[]> {
  const haveSource = await Promise.all(
    layers.map(layer =>
      unlessDamaged(async () => {
        const source = sourceOf(layer, items)
        return 'address' in source || (source.file !== '' && (await entryInItems(items, source.file)) !== null)
      }),
    ),
  )
  return layers.filter((_, index) => haveSource[index])
}

function withoutIds({ ItemInstanceUUID, ItemObjectInScene, ...layer }: UnknownRecord): UnknownRecord {
  return layer
}

async function readSceneFile(file: string): Promise<UnknownRecord> {
  return recordOf(parseForeignJson(await readFile(file, 'utf8')))
}

/**
 * Adds a scene, unless the user has the same one. `names` maps the items' ids in the bundle to their names on this
 * computer. Pages from the web, such as the alerts of whoever saved the scene, are removed and added to `pages`. Null if
 * the scene shows nothing else.
 */
export async function installScene(
  { path: file, name }: StagedAsset,
  names: ReadonlyMap<string, string>,
  installation: Installation,
  pages: WebPage[],
) {
  const { items, itemScenes: folder } = installation
  const given = await readSceneFile(file)
  if (isTooLarge(given)) throw damagedBundle()
  refuseRemoteReferences(name, JSON.stringify(given))
  const layers = withoutWebPages(layersOf(given), pages)
  if (layers.length === 0) return null
  const scene = { ...given, Items: layers.map(layer => withInstalledName(layer, names, items)) }
  await writeFile(file, JSON.stringify(scene))
  const [wanted, present] = await Promise.all([readScene(file, items), readSavedScenes(installation, false)])
  const isSame = (other: SavedScene) =>
    wanted.publishable && other.publishable && comparableContentOf(other) === comparableContentOf(wanted)
  const sameScene = present.find(isSame) ?? (await findIncompleteScene(wanted, scene.Items, present, installation))
  if (sameScene)
    return { fileName: sameScene.fileName, targetPath: path.join(folder, sameScene.fileName), wasThere: true }

  // VTube Studio can't tell two scenes with the same name apart
  const usedNames = new Set(present.map(other => other.name))
  let SceneName = wanted.name
  for (let number = 2; usedNames.has(SceneName); number += 1) SceneName = `${wanted.name} ${number}`
  await writeFile(file, JSON.stringify({ ...scene, SceneName }))
  await mkdir(folder, { recursive: true })
  const destination = { folder, stem: name.slice(0, -sceneExtension.length), extension: sceneExtension }
  const placed = await placeAsset(file, destination, { renameOnConflict: true, collisionKey: '' })
  return { fileName: placed.name, targetPath: placed.path }
}

/**
 * Finds a scene with the same layers, some of whose files are missing, so that they can't be compared. A complete scene
 * can be the user's own one, which was shared without the layers that lack their files.
 */
async function findIncompleteScene(
  { publishable: isComplete }: SavedScene,
  layers: readonly UnknownRecord[],
  present: readonly SavedScene[],
  { items, itemScenes }: Installation,
): Promise<SavedScene | undefined> {
  const wanted = shareableLayers(layers)
  for (const other of present.filter(({ publishable }) => !publishable)) {
    const all = recordsIn(recordOf(await readJsonFile(path.join(itemScenes, other.fileName))).Items)
    const own = isComplete ? await layersWithSource(all, items).catch(() => []) : all
    if (shareableLayers(own) === wanted) return other
  }
  return undefined
}

/** Returns a text that is equal for scenes with the same arrangement of the same files. */
function comparableContentOf({ portableTemplate, dependencies }: SavedScene): string {
  const layers = recordsIn(portableTemplate?.scene.Items)
  const files = dependencies.filter((_, index) => !isWebPage(layers[index])).map(({ contentSha256 }) => contentSha256)
  return JSON.stringify([shareableLayers(layers), files])
}

/** Ignores what `portableJson` removes, since the user's own scene comes back without it. */
function shareableLayers(layers: readonly UnknownRecord[]): string {
  return JSON.stringify(withoutWebPages(layers.map(withoutIds), []))
}

function withInstalledName(layer: UnknownRecord, names: ReadonlyMap<string, string>, items: string): UnknownRecord {
  const address = textOf(layer.WebItemURL)
  if (layer.IsWeb !== true) {
    const given = textOf(layer.ItemFileName)
    const name = names.get(given) ?? given
    if (name !== '' && !isPlainFileName(name)) throw damagedBundle()
    const isNamed = name === given && (name === '' || isPlainFileName(textOf(layer.ItemName)))
    const renamed = isNamed ? {} : { ItemName: name, ItemFileName: name }
    // Set `IsWeb` to false: VTube Studio may accept other values than `true`, and would then open an address of the
    // scene's author
    return { ...layer, ...renamed, ...('WebItemURL' in layer && { IsWeb: false, WebItemURL: '' }) }
  }
  const parts = (names.get(address) ?? address).split('/')
  const page = parts.reduce<string | null>((folder, part) => folder && insideFolder(folder, part), items)
  if (!page) throw damagedBundle()
  return { ...layer, WebItemURL: pathToFileURL(page).href }
}
