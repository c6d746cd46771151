/*
 * Lists the saved item scenes, each with whether the current model can load it, and loads a scene
 * through one slot file that all loads share. A load passes its checks in order: hotkey, version,
 * configuration, files. Only then does changeSlot get the scene, and the number of items it saw is
 * reported beside the number expected. Since the slot is shared, loads go through a gate.
 */
import path from 'node:path'
import { ExclusiveGate } from '../../../shared/async/exclusive-gate.ts'
import { type Answer, errorText } from '../../../shared/results.ts'
import { sceneSlot } from '../../../shared/scene-slot.ts'
import { failed, failureOf, type Text } from '../../failures.ts'
import type { Action, ActionContext } from '../action.ts'
import { currentModel } from '../current-model.ts'
import type { Installation } from '../installation.ts'
import { findSceneHotkey, type SceneHotkey } from '../item-scene-hotkey.ts'
import { readSavedScenes, type SavedScene, sceneExtension } from '../item-scene-library.ts'
import { type SlotContent, sceneToShow } from '../item-scene-slot.ts'
import { entryInItems } from '../item-scene-sources.ts'
import { changeSlot, type SlotOutcome } from '../item-scene-stage.ts'
import { sceneVersion } from '../item-scene-template.ts'
import type { Session } from '../session.ts'

/** A saved scene for the panel. It also says whether the current model can load the scene. */
export interface ItemSceneRecord extends SavedScene {
  /**
   * True when a hotkey for item scenes was found. It is the same for all scenes of one listing, as
   * it depends on the model and not on the scene.
   */
  readonly runtimeCapabilityReady: boolean
  /** Why the model can't load the scene; empty when it can. */
  readonly runtimeCapabilityReason: '' | Extract<SceneHotkey, { readonly reason: string }>['reason']
  readonly optionalCapability: 'vts_item_scene_1_35_10'
}

export interface PreparedItemScene {
  /** Layers that were pinned to another model. They are shown without their pin. */
  readonly downgradedBindings: SlotContent['downgraded']
  /**
   * The ids out of downgradedBindings, in the same order.
   */
  readonly downgradedBindingIds: readonly string[]
  readonly confirmedInstanceCount: number
  /**
   * Counts the layers that are really to be shown, so it can be smaller than the saved scene, even
   * 0 when its layers are left out.
   */
  readonly expectedInstanceCount: number
}

export async function listItemScenes(
  session: Session,
  installation: Installation,
  lookAgain: boolean,
): Promise<readonly ItemSceneRecord[]> {
  const scenes = await readSavedScenes(installation, lookAgain)
  // Without scenes there is nothing to mark, so the search for the hotkey is spared.
  if (scenes.length === 0) return []
  const hotkey = await findSceneHotkey(session, installation)
  return scenes.map(scene => ({
    ...scene,
    runtimeCapabilityReady: 'hotkeyID' in hotkey,
    runtimeCapabilityReason: 'reason' in hotkey ? hotkey.reason : '',
    optionalCapability: 'vts_item_scene_1_35_10',
  }))
}

/** Loads an item scene. Checks everything first, so that a refusal leaves the current scene unchanged. */
async function prepareItemScene(context: ActionContext): Promise<Answer<PreparedItemScene>> {
  const { session, payload, log } = context
  const installation = await context.installation()
  const model = await currentModel(session)
  const hotkey = await findSceneHotkey(session, installation)
  // The search result itself goes into the answer, so that the caller gets its reason.
  if ('reason' in hotkey) return failed(noHotkey, hotkey)
  const { vTubeStudioVersion } = await session.request('APIStateRequest')
  // Takes exactly one version: a newer one such as 1.36.0 is refused like an older one.
  if (vTubeStudioVersion !== sceneVersion) return failed(otherVersion, { reason: 'vts_version_unsupported' })

  let content: SlotContent
  try {
    // Only an explicit false leaves out the layers of other models; a missing value counts as
    // true.
    content = sceneToShow(payload.config, payload.includeModelSpecific !== false, model.modelID, installation.items)
    for (const file of content.files) {
      // Thrown and not returned, so that a missing file takes the same way through the catch as a
      // wrong configuration.
      if (!(await entryInItems(installation.items, file))) throw new Error(`There is no item ${file}`)
    }
  } catch (error) {
    log(`Item scene refused: ${errorText(error)}`)
    return failureOf(error) ?? failed(invalid, { code: 'INVALID_ITEM_SCENE_PAYLOAD' })
  }

  const expected = content.scene.Items.length
  const file = path.join(installation.itemScenes, sceneSlot.name + sceneExtension)
  const change = { file, scene: content.scene, expected, hotkeyID: hotkey.hotkeyID, milliseconds: 24_000 }
  const { code, seen } = await changeSlot(session, change, log)
  // Also sent with a failure, so that the caller can tell one item of two from none.
  const counts = { confirmedInstanceCount: seen, expectedInstanceCount: expected }
  if (code) return failed(notLoaded[code], { code, ...counts })
  const downgradedBindings = content.downgraded
  const downgradedBindingIds = downgradedBindings.map(({ bindingId }) => bindingId)
  return { success: true, downgradedBindingIds, downgradedBindings, ...counts }
}

const noHotkey: Text = {
  zh: '当前模型没有可用的挂件场景快捷键',
  en: 'The model has no key for item scenes',
  ja: 'モデルにアイテムシーン用のキーがありません',
}
const otherVersion: Text = {
  zh: `挂件场景需要 VTube Studio ${sceneVersion}`,
  en: `Item scenes need VTube Studio ${sceneVersion}`,
  ja: `アイテムシーンには VTube Studio ${sceneVersion} が必要です`,
}
const invalid: Text = {
  zh: '挂件场景的配置或素材无效',
  en: 'The item scene or one of its files is not valid',
  ja: 'アイテムシーンまたはそのファイルが正しくありません',
}
/**
 * The type demands a text for each code of a slot outcome, so a new code does not compile until it
 * has one.
 */
const notLoaded: Readonly<Record<NonNullable<SlotOutcome['code']>, Text>> = {
  ITEM_SCENE_TRIGGER_FAILED: {
    zh: 'VTube Studio 未能触发挂件场景',
    en: 'VTube Studio did not start the item scene',
    ja: 'VTube Studio がアイテムシーンを開始しませんでした',
  },
  ITEM_SCENE_ASSET_LOAD_FAILED: {
    zh: '挂件场景未能完整加载',
    en: 'The item scene was not loaded whole',
    ja: 'アイテムシーンの一部が読み込まれませんでした',
  },
  ITEM_SCENE_LOAD_UNCONFIRMED: {
    zh: '挂件场景没有出现',
    en: 'The item scene did not appear',
    ja: 'アイテムシーンが表示されませんでした',
  },
}

/**
 * Stands at module level, so that all sessions share it. Two loads at once would write the same
 * slot file and spoil each other's count of items.
 */
const oneSlot = new ExclusiveGate()

const prepareAlone: Action<PreparedItemScene> = context => oneSlot.run(() => prepareItemScene(context))

export const itemSceneActions = { prepare_item_scene: prepareAlone }
