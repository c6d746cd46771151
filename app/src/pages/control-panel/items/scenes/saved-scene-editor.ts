/*
 * Reads one scene through the backend, shows its layers in the editor dialog and sends the edits
 * back. The hash that arrives with the scene is kept in the `onSave` closure and returned with the
 * save request, which ties the edits to the file contents they were made from. Refusals of either
 * request are worded by `editorError`.
 */
import type { Refused } from '../../../../../../shared/results.ts'
import { apiService } from '../../../../services/api-service.ts'
import { reasonOf } from '../../../../services/user-language.ts'
import { showSuccess, showWarning } from '../../../../utils/toast.ts'
import type { CPWorkflowItemsTab } from '../workflow-items-tab.ts'
import { ItemSceneEditorDialog, type SceneEditorEdit } from './scene-editor-dialog.ts'

/**
 * Opens the editor for a scene in VTube Studio's own file. Changes that VTube Studio has saved meanwhile are never
 * overwritten. `isAwaited`: whether the user still waits for the editor once the file was read.
 */
export async function openItemSceneEditor(
  tab: CPWorkflowItemsTab,
  sceneKey: string,
  isAwaited: () => boolean,
): Promise<void> {
  const scene = await apiService.cpGetItemSceneEditor({ sceneKey })
  // The user may have turned to another scene during the request. Checking this before the refusal
  // keeps an abandoned request from showing a warning as well as from opening a dialog.
  if (!isAwaited()) return
  if (!scene.success) return showWarning(editorError(tab, scene))
  const { sceneName, fileName, sourceVtsVersion, sourceSha256, items } = scene
  await ItemSceneEditorDialog.open({
    sceneName,
    fileName,
    sourceVtsVersion,
    items,
    hint: tab.t('cp.items.sceneEditorHint'),
    playbackNote: tab.t('cp.items.sceneEditorPlaybackNote'),
    onSave: edits => save(tab, { sceneKey: scene.sceneKey, expectedSha256: sourceSha256 }, edits),
  })
}

async function save(
  tab: CPWorkflowItemsTab,
  scene: { readonly sceneKey: string; readonly expectedSha256: string },
  edits: readonly SceneEditorEdit[],
): Promise<{ readonly success: boolean }> {
  // `bindingId` and `targetKey` are left out of the request; all other members of an edit are sent
  // as they are.
  const items = edits.map(({ bindingId, targetKey, ...edit }) => edit)
  const answer = await apiService.cpSaveItemSceneEditor({ ...scene, items })
  if (!answer.success) {
    showWarning(editorError(tab, answer))
    // The refusal is handed back because its `success: false` keeps the dialog open, with the
    // user's edits still in it.
    return answer
  }
  // The dialog waits for this too, so it closes only after the items have been fetched again.
  await tab._fetchItems({ force: true, silent: true })
  showSuccess(tab.t(answer.changed ? 'cp.items.sceneEditorSaved' : 'cp.items.sceneEditorUnchanged'))
  return answer
}

/**
 * A known code decides the text. Otherwise the answer's own reason is used, and the general text
 * only if that reason is empty.
 */
function editorError(tab: CPWorkflowItemsTab, answer: Refused): string {
  const key = textsByCode.get(answer.code ?? '')
  return key ? tab.t(key) : reasonOf(answer) || tab.t('cp.items.sceneEditorLoadFailed')
}

const textsByCode = new Map([
  ['ITEM_SCENE_CHANGED', 'cp.items.sceneEditorChanged'],
  ['ITEM_SCENE_REPARSE_REFUSED', 'cp.items.sceneEditorUnsafePath'],
  ['ITEM_SCENE_ROOT_MISSING', 'cp.items.sceneEditorMissing'],
  ['ITEM_SCENE_NOT_FOUND', 'cp.items.sceneEditorMissing'],
])
