/*
 * Puts the control panel's classes, instances, constants and helper functions on globalThis under
 * fixed names. The shorthand members make the import name the global name too, so renaming an
 * import here also renames what scripts look up. Each value is read once, when this module runs.
 * The two imports without bindings are there for their effect alone; like the other imports they
 * finish first, so a name they also set on globalThis would be overwritten by the one assigned
 * here.
 */
import { markupOf } from '../../components/markup-of.ts'
import { vtsShortcutKeys } from '../../utils/vts-keys.ts'
import { CP_ASSET_SHARE_POLICY, CP_RESOURCE_EXPORT_MODE, CPAssetPolicy } from './asset-policy.ts'
import { CPBackgroundsTab } from './backgrounds/backgrounds-tab.ts'
import { BODY_TYPE_PRESETS } from './cameras/body-types.ts'
import { CAMERA_DEFAULT_TIME } from './cameras/camera-record.ts'
import { CAMERA_FOLDER_KEY, CameraStore, cameraStoreInstance } from './cameras/camera-store.ts'
import { CPCamerasTab } from './cameras/cameras-tab.ts'
import { OfficialCameraGuides } from './cameras/guides/official-guides.ts'
import { ACTION_SELECTOR, INTERACTIVE_SELECTOR } from './cards/card-clicks.ts'
import { isInternalCardReorderDrop } from './cards/card-drag.ts'
import { type HotkeyKeys, renderShortcutTags } from './cards/shortcut-tags.ts'
import { ControlPanelPage, controlPanelPage } from './control-panel-page.ts'
import * as dialogs from './cp-utils.ts'
import { CPExpressionsTab } from './expressions/expressions-tab.ts'
import { CPFolderStore } from './folder-store.ts'
import { CPItemsTab } from './items/items-tab.ts'
import { ItemSceneConfigProtocol } from './items/scenes/scene-config.ts'
import { ItemSceneEditorDialog } from './items/scenes/scene-editor-dialog.ts'
import { CPLivePresetsTab } from './live-presets/live-presets-tab.ts'
import { CPModelStylesTab } from './model-styles/model-styles-tab.ts'
import { CP_MODEL_STYLE_STATE_KEY } from './model-styles/style-record.ts'
import { CPModelStyleRuntime, modelStyleRuntime } from './model-styles/style-runtime.ts'
import { cpBuildModelStyleSnapshot } from './model-styles/style-snapshot.ts'
import { CP_MODEL_STYLE_FREE_PALETTE, CP_MODEL_STYLE_STANDARDS } from './model-styles/style-tables.ts'
import { CPModelsTab } from './models/models-tab.ts'
import { coLightStore } from './postfx/overlay/co-light-store.ts'
import { CPColorOverlayPanel } from './postfx/overlay/color-overlay-panel.ts'
import { CPPostFXTab } from './postfx/postfx-tab.ts'
import { CPResourceProtocol } from './resource-protocol.ts'
import { VTSEngine, vtsEngine } from './settings/vts-engine.ts'
import { CPCardShortcuts } from './shortcuts/card-shortcuts.ts'
import { openDialog } from './shortcuts/shortcut-dialog.ts'
import * as shortcuts from './shortcuts/shortcut-support.ts'
import { CPTabBase } from './tab-base.ts'
import { CPResourceCatalog, CPUserData, cpUserData } from './user-data.ts'
import './share/page-names.ts'
import './workflow/page-names.ts'

/**
 * Gathers the dialog helpers and several functions from other modules into one object. The exports
 * of cp-utils.ts are spread first, so a member written below replaces an export of the same name.
 */
const cpUtils = {
  ...dialogs,
  ACTION_SELECTOR,
  INTERACTIVE_SELECTOR,
  // Null and undefined become an empty text, while 0 and false are kept as "0" and "false". The
  // five characters are replaced in one pass, so the & of a new entity is not escaped again: a<b
  // gives a&#60;b, and a&b gives a&#38;b.
  escapeHtml: (value: unknown) => String(value ?? '').replace(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`),
  normalizeKey: vtsShortcutKeys.normalizeEvent,
  // An event counts as unsupported when normalizeEvent returns nothing usable for it. Without an
  // event the answer is false, so callers can't read false as proof that a key was pressed.
  isUnsupportedShortcutKey: (event?: KeyboardEvent) => Boolean(event && !vtsShortcutKeys.normalizeEvent(event)),
  displayKeyName: vtsShortcutKeys.displayName,
  // The call inside refers to the imported function, not to this member, so it does not call
  // itself. Its result goes through markupOf before callers get it.
  renderShortcutTags: (keys: HotkeyKeys) => markupOf(renderShortcutTags(keys)),
  isInternalCardReorderDrop,
}

/** Publishes objects for e2e tests, the browser console and scripts of the page. Other code imports them. */
Object.assign(globalThis, {
  BODY_TYPE_PRESETS,
  CAMERA_DEFAULT_TIME,
  CAMERA_FOLDER_KEY,
  CameraStore,
  cameraStoreInstance,
  coLightStore,
  ControlPanelPage,
  controlPanelPage,
  CP_ASSET_SHARE_POLICY,
  CP_MODEL_STYLE_FREE_PALETTE,
  CP_MODEL_STYLE_STANDARDS,
  CP_MODEL_STYLE_STATE_KEY,
  CP_RESOURCE_EXPORT_MODE,
  CPAssetPolicy,
  CPBackgroundsTab,
  cpBuildModelStyleSnapshot,
  CPCamerasTab,
  CPCardShortcuts,
  CPColorOverlayPanel,
  CPExpressionsTab,
  CPFolderStore,
  CPItemsTab,
  CPLivePresetsTab,
  CPModelsTab,
  CPModelStyleRuntime,
  CPModelStylesTab,
  CPPostFXTab,
  CPResourceCatalog,
  CPResourceProtocol,
  CPTabBase,
  CPUserData,
  cpUserData,
  cpUtils,
  ItemSceneConfigProtocol,
  ItemSceneEditorDialog,
  modelStyleRuntime,
  OfficialCameraGuides,
  VTSEngine,
  vtsEngine,
  WorkflowShortcutSupport: { ...shortcuts, openDialog },
})
