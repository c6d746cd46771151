/*
 * Calls ApiService with a fake launcher in which one function answers under each name in
 * `controlPanelRequests`. What that function records is the payload after defaults, dropped
 * members and added members, so the tests compare it with what the requests expect. Stored
 * settings are replaced by a spy where the export reads them, and a rejecting function shows what
 * callers get when the launcher fails.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { controlPanelRequests } from '../../bridge/control-panel.ts'
import type { LauncherBridge } from '../../bridge/table.ts'
import { features } from '../config/features.ts'
import { ApiService } from './api-service.ts'
import { cpStateStore } from './cp-state-store.ts'

/**
 * The names share one function, so a test sees the calls in a single list, but not which request
 * each belongs to.
 */
function serviceWith(operation: (...args: unknown[]) => unknown): ApiService {
  const launcher = Object.fromEntries(Object.keys(controlPanelRequests).map(name => [name, operation]))
  return new ApiService(launcher as unknown as LauncherBridge)
}

// The spies sit on objects that the tests share, so without this a mocked setting would reach the
// next test.
afterEach(() => vi.restoreAllMocks())

test('apiService has a method for every request of the control panel', async () => {
  // Looks at the prototype, so an operation assigned to a single service wouldn't count.
  const missing = Object.keys(controlPanelRequests).filter(name => !(name in ApiService.prototype))
  expect(missing).toEqual([])
})

test('methods of the control panel send what their requests expect', async () => {
  vi.spyOn(features, 'isGlobal').mockReturnValue(true)
  const operation = vi.fn<(...args: unknown[]) => unknown>(() => ({ success: true }))
  const service = serviceWith(operation)
  const keys = { Trigger1: 'F1', Trigger2: '', Trigger3: '' }
  // Each pair has a call and the arguments that the launcher should get. The calls start while
  // this list is built, and the comparison below relies on that order. `order: 2` isn't a member
  // of a model move, so `{ size: 3 }` is left.
  const cases: [Promise<unknown>, unknown[]][] = [
    [service.cpTriggerHotkey('h1'), ['h1']],
    [service.cpActivatePPPreset('Warm'), ['Warm']],
    [service.cpGetHotkeys(), []],
    [service.cpUpdateHotkeyTriggers('h1', keys), [{ hotkey_id: 'h1', triggers_json: JSON.stringify(keys) }]],
    [service.cpUpdateMultipleHotkeyTriggers(), [{ updates_json: '{}' }]],
    [service.cpModelStyleLayerSync(), [{ layer: 'preset', snapshot: {} }]],
    [service.cpWriteBgAndTrigger(), [{ trigger_bg_name: '', reload_wait: 4 }]],
    [service.cpMoveModel({ size: 3, ...{ order: 2 } }), [{ size: 3 }]],
    [service.cpCoSaveCustom({ name: 'Red' }), [{ id: '', preset: { name: 'Red' }, preserveExisting: false }]],
    [service.cpCoTrigger('red'), [{ presetId: 'red', reloadIfNeeded: true }]],
    [service.cpImportShare({ title: 'x' }), [{ title: 'x', global_edition: true }]],
    [service.cpInstallBundleAssets({ assets: [] }), [{ assets: [], global_edition: true }]],
  ]
  await Promise.all(cases.map(([call]) => call))
  expect(operation.mock.calls).toEqual(cases.map(([, sent]) => sent))
})

test.each<[string, Record<string, unknown>, object, boolean]>([
  ['nothing stored', {}, {}, true],
  ['switched off', { settings: { skipBuiltinAssetsOnExport: false } }, {}, false],
  ['switched off in an earlier version', { cp_settings: { skip_builtin_assets_on_export: false } }, {}, false],
  ['the caller decides', { settings: { skipBuiltinAssetsOnExport: false } }, { skip_builtin_assets: true }, true],
])(
  'an export leaves out files that come with VTube Studio unless the user or the caller wants them: %s',
  async (_case, stored, payload, skipped) => {
    // Gives null for a key that isn't stored, as `getUi` does, so the third case gets from
    // `settings` to `cp_settings`.
    vi.spyOn(cpStateStore, 'getUi').mockImplementation(key => stored[key] ?? null)
    const operation = vi.fn<(...args: unknown[]) => unknown>(() => ({ success: true }))
    await serviceWith(operation).cpExportShare({ title: 'x', ...payload })
    expect(operation).toHaveBeenCalledWith({ title: 'x', skip_builtin_assets: skipped })
  },
)

test('a failed request of the control panel returns the members that callers read', async () => {
  const service = serviceWith(() => Promise.reject(new Error('gone')))
  expect(await service.cpGetItems()).toMatchObject({ code: 'IPC_ERROR', error: 'gone', items: [] })
  expect(await service.cpPrepareItemScene()).toMatchObject({
    success: false,
    capability: 'vts_item_scene_1_35_10',
    capabilityUnavailable: true,
    reason: 'item_scene_bridge_unavailable',
  })
})
