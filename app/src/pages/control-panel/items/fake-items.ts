/*
 * Provides test data for the items tab: items, their instances, a list as an answer, and a saved
 * scene. The builders fill in plain defaults that a test can override. A separate function resets
 * the shared store and the fake bridge and returns a minimal panel, so call it before the code
 * under test uses them.
 */
import { vi } from 'vitest'
import type { ItemInstance, ItemRecord, ItemSceneRecord } from '../../../../bridge/control-panel.ts'
import { blankState } from '../../../services/cp-state.ts'
import { cpStateStore } from '../../../services/cp-state-store.ts'
import { bridge } from '../../../services/fake-bridge.ts'
import type { Panel } from '../panel.ts'

/** Returns an item for tests, with the ids of its instances in VTube Studio. */
export function itemOf(
  fileName: string,
  instanceIDs: readonly string[] = [],
  more: Partial<ItemRecord> = {},
): ItemRecord {
  // Overrides come last and win. The count follows from the ids, so a test that passes `instances`
  // in `more` must set `loadedCount` as well.
  return {
    fileName,
    type: 'PNG',
    itemClass: 'png',
    isBuiltinAsset: false,
    filePath: `D:\\VTS\\Items\\${fileName}`,
    hasSound: false,
    linkTarget: '',
    isProtectedRuntimeSource: false,
    loadedCount: instanceIDs.length,
    instances: instanceIDs.map(id => instanceOf(id)),
    ...more,
  }
}

export function instanceOf(instanceID: string, more: Partial<ItemInstance> = {}): ItemInstance {
  return { instanceID, order: 1, flipped: false, locked: false, pinnedToModel: false, ...more }
}

export function listOf(...items: readonly ItemRecord[]) {
  // Counts instances, not files: items loaded twice and once give 3.
  const itemsInSceneCount = items.reduce((count, { loadedCount }) => count + loadedCount, 0)
  return { success: true, items, itemScenes: [], itemsInSceneCount, totalItemsAllowedCount: 60 }
}

/**
 * Its single binding, `mug`, has the same id as the dependency of the saved scene. Keep both in
 * step.
 */
const template = {
  schema: 'tvr_vts_item_scene_template_v1',
  schemaVersion: 1,
  sourceVtsVersion: '1.35.10',
  sourceSceneName: 'Tea',
  hasModelSpecificItems: true,
  templateSha256: 'abc',
  scene: { Items: [{}] },
  bindings: [{ bindingId: 'mug', isPinned: true, targetModelID: 'inky', targetModelName: 'Inky' }],
} as const

/** An item scene for tests, with one layer that is pinned to a model. */
export const savedScene = {
  sceneKey: 'tea',
  templateSha256: 'abc',
  fileName: 'tea.itemscene.json',
  name: 'Tea',
  publishable: true,
  portableTemplate: template,
  dependencies: [
    { bindingId: 'mug', kind: 'native_item', sourceRelativePath: 'mug.png', contentSha256: '', isPinned: true },
  ],
  optionalCapability: 'vts_item_scene_1_35_10',
} as unknown as ItemSceneRecord

/** Prepares tests of the items tab: no document, an empty store, and the given answers of the bridge. */
export function startItemsTest(answers: Record<string, unknown> = {}): Panel {
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  // Every lookup of an element finds nothing, so code under test must cope with null.
  vi.stubGlobal('document', { getElementById: () => null })
  bridge.reset(answers)
  // Copies into the existing state object, so modules that already hold it see the blank state.
  Object.assign(cpStateStore.state, blankState())
  // Only these two members exist. The casts hide that any other one is undefined.
  return { currentTab: 'items', getTab: () => undefined } as Partial<Panel> as Panel
}
