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
import { layersOf, sourceOf } from '../vts/item-scene-template.ts'
import { damagedBundle } from './bundle.ts'

/** Returns a scene that the user saved in VTube Studio without the paths and ids of this computer. */
export async function readPortableScene(file: string, { items }: Installation): Promise<UnknownRecord> {
  const { SceneID, ...scene } = await readSceneFile(file)
  const layers = layersOf(scene).map(({ ItemInstanceUUID, ItemObjectInScene, ...layer }) => {
    const source = sourceOf(layer, items)
    if (layer.IsWeb !== true || !('file' in source)) return layer
    return { ...layer, WebItemURL: source.file + parametersOf(textOf(layer.WebItemURL)) }
  })
  return { ...scene, Items: layers }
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
  const sameScene = wanted.publishable
    ? present.find(other => other.publishable && comparableContentOf(other) === comparableContentOf(wanted))
    : await findIncompleteScene(scene.Items, present, folder)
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

/** Finds a scene with the same layers. Their files can't be compared, since some are missing. */
async function findIncompleteScene(
  layers: readonly UnknownRecord[],
  present: readonly SavedScene[],
  folder: string,
): Promise<SavedScene | undefined> {
  const wanted = shareableLayers(layers)
  for (const other of present.filter(({ publishable }) => !publishable)) {
    const content = recordOf(await readJsonFile(path.join(folder, other.fileName)))
    if (shareableLayers(recordsIn(content.Items)) === wanted) return other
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
  return JSON.stringify(withoutWebPages(layers, []))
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
