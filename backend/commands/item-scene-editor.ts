/*
 * Lets the panel edit the layers of an item scene directly in its file. Opening returns the layers
 * with a digest of the file's text, and saving must send this digest back, so a scene that has
 * changed in between is refused. Both commands find the file through sceneFile and number the
 * layers through layersIn, so an index means the same layer in both.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import * as v from 'valibot'
import { lstatIfThere } from '../../platform/file-lookup.ts'
import { insideFolder } from '../../platform/files.ts'
import { changeSharedFile } from '../../platform/shared-file.ts'
import { listOf, text } from '../../shared/outside-records.ts'
import { isRecord, textOf, type UnknownRecord } from '../../shared/records.ts'
import { withoutParameters } from '../../shared/web-pages.ts'
import { ActionFailure } from '../failures.ts'
import { parseForeignJson } from '../json-file.ts'
import type { Installation } from '../vts/installation.ts'
import { sceneExtension } from '../vts/item-scene-library.ts'
import { overridden } from '../vts/item-scene-slot.ts'
import { isPinned } from '../vts/item-scene-template.ts'
import { folderCommand } from './control-panel.ts'

export interface SceneLayers {
  readonly sceneKey: string
  /** Digest of the scene file, by which a later save notices that VTube Studio has changed it meanwhile. */
  readonly sourceSha256: string
  readonly sceneName: string
  readonly fileName: string
  readonly sourceVtsVersion: string
  readonly items: readonly SceneLayer[]
}

export interface SceneLayer {
  readonly index: number
  /**
   * The layer's own ID, or its file name if it has none. Two layers can then share a key, so an
   * edit names the index too.
   */
  readonly itemKey: string
  readonly name: string
  readonly isWeb: boolean
  readonly positionX: number
  readonly positionY: number
  readonly size: number
  readonly rotation: number
  readonly order: number
  readonly locked: boolean
  readonly pinned: boolean
  readonly pinnedModel: string
  readonly pinnedArtMesh: string
  readonly muted: boolean
  readonly interactable: boolean
}

export interface SavedSceneLayers {
  readonly changed: boolean
}

/**
 * Both commands parse with this, though opening uses only the scene key. The edits are loose
 * objects so that members such as positionX or size get through to the saving.
 */
const request = v.object({
  sceneKey: text,
  expectedSha256: text,
  items: listOf(v.looseObject({ index: v.number(), itemKey: text })),
})

/** Reads the layers of an item scene that the user has saved in VTube Studio. */
export const getItemSceneEditor = folderCommand<SceneLayers>(async (installation, { args }) => {
  const { sceneKey } = v.parse(request, args.record)
  // The digest is taken from this text as it stands, before parsing, because saving compares it
  // with the text it finds.
  const content = await readFile(await sceneFile(installation, sceneKey), 'utf8')
  const scene = sceneIn(content)
  const metadata = isRecord(scene.FileMetadata) ? scene.FileMetadata : {}
  return {
    success: true,
    sceneKey,
    sourceSha256: digestOf(content),
    sceneName: textOf(scene.SceneName) || sceneKey,
    fileName: sceneKey + sceneExtension,
    sourceVtsVersion: textOf(metadata.LastSavedVTubeStudioVersion),
    items: layersIn(scene).map(describe),
  }
})

/** Writes the changed layers into the scene file. Fails if VTube Studio has saved the scene since it was read. */
export const saveItemSceneEditor = folderCommand<SavedSceneLayers>(async (installation, { args }) => {
  const { sceneKey, expectedSha256, items } = v.parse(request, args.record)
  const file = await sceneFile(installation, sceneKey)
  const changed = await changeSharedFile(file, content => {
    // The file can vanish between the check in sceneFile and this reading.
    if (content === null) throw notFound('ITEM_SCENE_NOT_FOUND')
    if (digestOf(content) !== expectedSha256) throw changedMeanwhile()
    const scene = sceneIn(content)
    const layers = layersIn(scene)
    // An edit counts only if index and key both fit. One for index 1 with the key of layer 0 is
    // ignored without an error, and a layer without an edit stays as it is.
    const edited = layers.map((layer, index) =>
      overridden(
        layer,
        items.find(edit => edit.index === index && edit.itemKey === keyOf(layer)),
      ),
    )
    // Compares values as text, so an edit that sets what is already there is no change. Both lists
    // come from layersIn, so a damaged layer alone is no change either.
    const isChanged = JSON.stringify(edited) !== JSON.stringify(layers)
    return { content: isChanged ? JSON.stringify({ ...scene, Items: edited }, null, 4) : null, result: isChanged }
  })
  return { success: true, changed }
})

async function sceneFile({ itemScenes }: Installation, sceneKey: string): Promise<string> {
  const file = insideFolder(itemScenes, sceneKey + sceneExtension)
  // For a key that insideFolder turns down, the folder is looked up twice. That way a missing
  // folder is still reported before a missing scene.
  const paths = [itemScenes, file ?? itemScenes]
  const [folder, entry] = await Promise.all(paths.map(lstatIfThere))
  if (!folder) throw notFound('ITEM_SCENE_ROOT_MISSING')
  if (!file || !entry) throw notFound('ITEM_SCENE_NOT_FOUND')
  // These are lstat results, which describe a link itself and not its target. For a linked scene
  // isFile is therefore false, as it is for a folder, and both end in the refusal below.
  if (!folder.isSymbolicLink() && entry.isFile()) return file
  throw new ActionFailure(
    {
      zh: '场景路径包含链接，已拒绝编辑',
      en: 'The scene lies behind a link, so it is not edited',
      ja: 'シーンがリンクの先にあるため、編集できません',
    },
    { code: 'ITEM_SCENE_REPARSE_REFUSED' },
  )
}

function sceneIn(content: string): UnknownRecord {
  try {
    const scene = parseForeignJson(content)
    // Valid JSON that is not a record, such as a plain number, falls through to the same failure
    // as invalid JSON.
    if (isRecord(scene)) return scene
  } catch {
    // Invalid JSON leads to the failure below
  }
  throw new ActionFailure({
    zh: '场景文件已损坏',
    en: 'The file of the scene is damaged',
    ja: 'シーンのファイルが破損しています',
  })
}

/** Layers are addressed by their index, so a damaged one counts as an empty record. */
function layersIn({ Items }: UnknownRecord): readonly UnknownRecord[] {
  return Array.isArray(Items) ? Items.map(layer => (isRecord(layer) ? layer : {})) : []
}

/**
 * Turns a layer into what the panel shows. The first text that isn't empty wins: the name comes
 * from ItemName, then the item's file, then its web address. A pinned model "Inky.vtube.json" is
 * shown as "Inky".
 */
function describe(layer: UnknownRecord, index: number): SceneLayer {
  const position = isRecord(layer.Position) ? layer.Position : {}
  // Anything that is not a number becomes 0, even a text of digits.
  const number = (value: unknown) => (typeof value === 'number' ? value : 0)
  return {
    index,
    itemKey: keyOf(layer),
    name:
      textOf(layer.ItemName) ||
      path.basename(textOf(layer.ItemFileName) || withoutParameters(textOf(layer.WebItemURL))),
    isWeb: layer.IsWeb === true,
    positionX: number(position.x),
    positionY: number(position.y),
    size: number(layer.Size),
    rotation: number(layer.Rotation),
    order: number(layer.Order),
    locked: layer.IsLocked === true,
    pinned: isPinned(layer),
    pinnedModel: textOf(layer.PinnedModel_VTS).replace(/\.vtube\.json$/, '') || textOf(layer.PinnedModel_Live2D),
    pinnedArtMesh: textOf(layer.WithinModelPin_ArtMeshID) || textOf(layer.PinnedTo),
    muted: layer.WebItemMuted === true,
    interactable: layer.WebItemInteractable === true,
  }
}

function keyOf(layer: UnknownRecord): string {
  // An empty ID counts as none. Opening and saving must both build the key here, or edits would no
  // longer find their layers.
  return textOf(layer.ItemInstanceUUID) || textOf(layer.ItemFileName)
}

/**
 * Even a change in spacing alone gives another digest.
 */
function digestOf(content: string): string {
  return createHash('sha256').update(content).digest('hex')
}

/**
 * Both codes share one text, so a caller can tell a missing folder from a missing scene only by
 * the code.
 */
function notFound(code: 'ITEM_SCENE_NOT_FOUND' | 'ITEM_SCENE_ROOT_MISSING'): ActionFailure {
  return new ActionFailure(
    { zh: '找不到该挂件场景', en: 'This item scene is not there any more', ja: 'このアイテムシーンはもうありません' },
    { code },
  )
}

/**
 * Thrown before new content is returned to changeSharedFile, so the edits are dropped and the
 * scene has to be opened again for a new digest.
 */
function changedMeanwhile(): ActionFailure {
  const text = {
    zh: 'VTube Studio 已重新保存该场景',
    en: 'VTube Studio has saved this scene again meanwhile',
    ja: 'VTube Studio がその間にこのシーンを保存し直しました',
  }
  return new ActionFailure(text, { code: 'ITEM_SCENE_CHANGED' })
}
