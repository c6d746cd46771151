import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { insideFolder } from '../../platform/files.ts'
import { isBoundless } from '../../shared/outside-records.ts'
import { recordOf, textOf, type UnknownRecord } from '../../shared/records.ts'
import { place } from '../assets/placing.ts'
import type { StagedAsset } from '../assets/staging.ts'
import { readJsonFile } from '../json-file.ts'
import type { Installation } from '../vts/installation.ts'
import { readSavedScenes, readScene, type SavedScene, sceneEnding } from '../vts/item-scene-library.ts'
import { layersOf, sourceOf } from '../vts/item-scene-template.ts'
import { damagedBundle } from './bundle.ts'

/** A scene that the user saved in VTube Studio, as it travels: without the places and ids of this computer. */
export async function readPortableScene(file: string, { items }: Installation): Promise<UnknownRecord> {
  const { SceneID, ...scene } = recordOf(await readJsonFile(file))
  const layers = layersOf(scene).map(({ ItemInstanceUUID, ItemObjectInScene, ...layer }) => {
    const source = sourceOf(layer, items)
    return layer.IsWeb === true && 'file' in source ? { ...layer, WebItemURL: source.file } : layer
  })
  return { ...scene, Items: layers }
}

/** `names`: what the items of the bundle are called here. One that shows the same is here already. */
export async function installScene(
  { path: file, name }: StagedAsset,
  names: ReadonlyMap<string, string>,
  installation: Installation,
) {
  const { items, itemScenes: folder } = installation
  const given = recordOf(await readJsonFile(file))
  if (isBoundless(given)) throw damagedBundle()
  const scene = { ...given, Items: layersOf(given).map(layer => withNameHere(layer, names, items)) }
  await writeFile(file, JSON.stringify(scene))
  const [wanted, present] = await Promise.all([readScene(file, items), readSavedScenes(installation, false)])
  const same = present.find(other => other.publishable && lookOf(other) === lookOf(wanted))
  if (same) return { fileName: same.fileName, targetPath: path.join(folder, same.fileName), wasThere: true }

  // VTube Studio takes two scenes of one name for the same
  const taken = new Set(present.map(other => other.name))
  let SceneName = wanted.name
  for (let number = 2; taken.has(SceneName); number += 1) SceneName = `${wanted.name} ${number}`
  await writeFile(file, JSON.stringify({ ...scene, SceneName }))
  await mkdir(folder, { recursive: true })
  const destination = { folder, stem: name.slice(0, -sceneEnding.length), ending: sceneEnding }
  const placed = await place(file, destination, { renameOnConflict: true, collisionKey: '' })
  return { fileName: placed.name, targetPath: placed.path }
}

/** The arrangement, and the files in it. */
function lookOf({ portableTemplate, dependencies }: SavedScene): string {
  return JSON.stringify([portableTemplate?.scene, dependencies.map(({ contentSha256 }) => contentSha256)])
}

function withNameHere(layer: UnknownRecord, names: ReadonlyMap<string, string>, items: string): UnknownRecord {
  const address = textOf(layer.WebItemURL)
  if (layer.IsWeb !== true) {
    const given = textOf(layer.ItemFileName)
    const name = names.get(given) ?? given
    const renamed = name === given ? {} : { ItemName: name, ItemFileName: name }
    // VTube Studio may read more as "yes" than `true`, and would open a page of the scene's author
    return { ...layer, ...renamed, ...('WebItemURL' in layer && { IsWeb: false, WebItemURL: '' }) }
  }
  if (/^https?:/i.test(address)) return layer
  const parts = (names.get(address) ?? address).split('/')
  const page = parts.reduce<string | null>((folder, part) => folder && insideFolder(folder, part), items)
  if (!page) throw damagedBundle()
  return { ...layer, WebItemURL: pathToFileURL(page).href }
}
