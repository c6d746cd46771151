/*
 * Calls the operations of the control panel in a real launcher whose backend is a script, and
 * compares what that script recorded with what each operation should cause. A request ends up as
 * an action of the live bridge, as a command with arguments, as a file dialog, or as a refusal.
 * The script also supplies answers, so the way back to the page is checked as well. One launcher
 * serves all tests; most look only at entries added since they began, and the style rows build on
 * each other.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { UnknownRecord } from '../shared/records.ts'
import { type Launcher, startLauncher } from './launcher.ts'
import { eventually, type Operation, panelOf } from './panel.ts'
import { BackendScript } from './script.ts'

/** Which commands the backend gets for each request of the control panel, and what the page gets back. */

let script: BackendScript
let launcher: Launcher
/**
 * Takes a function because `launcher` is assigned only in `beforeAll`, after this line has run.
 */
const panel = panelOf(() => launcher)
let vts: string

beforeAll(async () => {
  script = new BackendScript()
  vts = script.makeVts('VTube Studio')
  launcher = await startLauncher({
    vtsRoot: vts,
    backend: backendThatKeepsFiles(),
    // File types are named in the launcher's language, whatever the computer's is
    env: { ...script.answerDialogs({}), LANG: 'ja_JP.UTF-8' },
  })
})

// Failures and dialog answers scripted by one test must not reach the next. Without a scripted
// answer, a file dialog counts as cancelled.
beforeEach(() => {
  script.answer({})
  script.answerDialogs({})
})

// The launcher is closed first, since its backend program lies in the folder of the script.
afterAll(async () => {
  await launcher?.close()
  script.remove()
})

/**
 * What the bridge gets when only a file name is given: each member is present, unset numbers are
 * empty texts, and switches are the words `true` and `false`.
 */
const itemLoad = {
  item_file_name: 'hat.png',
  item_order: '',
  item_pos_x: '',
  item_pos_y: '',
  item_size: '',
  item_rotation: '',
  item_fade_time: '',
  item_unique_instance: 'true',
  item_locked: 'false',
  item_unpin_from_model: 'true',
  item_flip: 'false',
}
/**
 * Order 0 has to stay 0 and not count as unset. Switches may come as words: `no` becomes `false`
 * and `1` becomes `true`.
 */
const wish = { item_file_name: 'hat.png', order: 0, uniqueInstance: 'no', flipped: '1' }
/**
 * The full form of a move, with empty texts for what the caller left out. The later row with
 * `positionX` and `fast` goes out as `move_item` instead, with its record unchanged.
 */
const itemMove = {
  item_instance_id: 'i1',
  item_file_name: '',
  item_order: 4,
  item_pos_x: '',
  item_pos_y: '',
  item_size: '',
  item_rotation: '',
  item_move_time: '',
}
const keys = { Trigger1: 'F1' }

// Each row has the operation, its arguments, the action and the members of the payload. Rows with
// unusual arguments fix the defaults: a missing hotkey becomes '', `cpGetItems` includes files
// without an argument but not with `yes`, and an item's `unpinFromModel: null` becomes `false`
// while the absent lock becomes ''. For `cpMoveModel`, `positionX: 0` is kept, whereas `time:
// null` and the unknown `order` are dropped.
test.each<[Operation, unknown[], string, UnknownRecord]>([
  ['cpGetCurrentModel', [], 'get_current_model', {}],
  ['cpGetHotkeys', [], 'get_hotkeys', {}],
  ['cpTriggerHotkey', ['h1'], 'trigger_hotkey', { hotkey_id: 'h1' }],
  ['cpTriggerHotkey', [], 'trigger_hotkey', { hotkey_id: '' }],
  [
    'cpUpdateHotkeyTriggers',
    ['h1', keys],
    'update_hotkey_triggers',
    { hotkey_id: 'h1', triggers_json: '{"Trigger1":"F1"}' },
  ],
  [
    'cpUpdateMultipleHotkeyTriggers',
    [{ h1: keys }],
    'update_multiple_hotkey_triggers',
    { updates_json: '{"h1":{"Trigger1":"F1"}}' },
  ],
  ['cpGetExpressionState', [], 'expression_state', {}],
  ['cpReloadModel', [], 'reload_model', {}],
  ['cpDeactivateAllExpressions', [], 'deactivate_all_expressions', {}],
  ['cpClearAllTriggers', [], 'clear_all_triggers', {}],
  ['cpGetAvailableModels', [], 'available_models', {}],
  ['cpLoadModel', ['m1'], 'load_model', { model_id: 'm1' }],
  ['cpGetItems', [], 'get_items', { include_available_files: 'true' }],
  ['cpGetItems', ['yes'], 'get_items', { include_available_files: 'false' }],
  ['cpLoadItem', ['hat.png'], 'load_item', { fileName: 'hat.png', ...itemLoad }],
  [
    'cpLoadItem',
    [wish],
    'load_item',
    { ...wish, ...itemLoad, item_order: 0, item_unique_instance: 'false', item_flip: 'true' },
  ],
  ['cpUnloadItem', ['i1'], 'unload_item', { item_instance_id: 'i1', item_file_name: '' }],
  [
    'cpUnloadItem',
    [{ instanceID: 'i1', fileName: 'hat.png', order: 3 }],
    'unload_item',
    { item_instance_id: 'i1', item_file_name: 'hat.png' },
  ],
  ['cpUnloadAllItems', [], 'unload_all_items', {}],
  ['cpFlipItem', ['i1', true], 'flip_item', { item_instance_id: 'i1', item_flip: 'true' }],
  [
    'cpUpdateItemState',
    [{ instanceId: 'i1', unpinFromModel: null }],
    'update_item_state',
    { instanceId: 'i1', unpinFromModel: null, item_instance_id: 'i1', item_locked: '', item_unpin_from_model: 'false' },
  ],
  ['cpMoveItem', [{ instanceId: 'i1', order: 4, live: 'true' }], 'move_item_full', itemMove],
  ['cpDeleteItemAsset', ['hat.png'], 'delete_item_asset', { item_file_name: 'hat.png' }],
  ['cpPrepareItemScene', [{ sceneId: 's1' }], 'prepare_item_scene', { sceneId: 's1' }],
  ['cpGetPPState', [], 'get_pp_state', {}],
  ['cpActivatePPPreset', ['Warm'], 'activate_pp_preset', { presetName: 'Warm' }],
  ['cpDeactivateAllPP', [0], 'deactivate_all_pp', { fadeTime: 0 }],
  ['cpGetPPEffectsDetail', [], 'get_pp_effects_detail', { presetName: '' }],
  ['cpUpdatePPValues', ['[]', 0.2], 'update_pp_values', { valuesJson: '[]', fadeTime: 0.2, usingRestricted: false }],
  ['cpSavePPPreset', ['Warm'], 'save_pp_preset', { pp_preset_name: 'Warm' }],
  ['cpListBackgrounds', [], 'list_backgrounds', {}],
  ['cpGetModelConfigReloadStatus', [{ a: 1 }], 'get_model_config_reload_status', { opts: { a: 1 } }],
  ['cpPhysicsWind', [{ enabled: true }], 'physics_wind', { opts: { enabled: true } }],
  ['cpGetModelPosition', [], 'get_model_position', {}],
  ['cpMoveModel', [{ positionX: 0, time: null, order: 3 }], 'move_model', { positionX: 0 }],
  ['cpCoNeedsReload', [], 'co_needs_reload', {}],
  ['cpCoStatus', [], 'co_status', {}],
  ['cpCoTrigger', ['red'], 'co_trigger', { opts: { presetId: 'red', reloadIfNeeded: true } }],
  ['cpCoReload', [], 'co_reload', {}],
])('the request %s %j becomes an action of the live bridge', async (operation, given, action, members) => {
  // The action stands in the payload a second time, next to the folder and the mount. Comparing
  // the whole list also proves that just one request was sent.
  expect(await sentBy(operation, given)).toEqual([{ action, payload: { ...members, action, vts, mount: 'O' } }])
})

const hair = { stateKey: 'hair', color: 'red' }
/**
 * The form in which `hair` is sent on: it counts as the user's own, and its key gets the layer as
 * a prefix.
 */
const ownHair = { ...hair, stateKey: 'personal:hair', layer: 'personal' }

// The order of the two sync rows matters. The first leaves `hair` with the launcher as a personal
// colour at revision 3; the second sends an empty layer, and still the bridge gets `hair`, now at
// revision 4. Run alone, the second row would have no such colour to send.
test.each<[Operation, unknown[], string, UnknownRecord]>([
  [
    'cpMoveItem',
    [{ instanceId: 'i1', positionX: 0.5, fast: true }],
    'move_item',
    { instanceId: 'i1', positionX: 0.5, fast: true },
  ],
  ['cpMoveModel', [{ size: -20, time: 0.1, live: true }], 'move_model', { size: -20, time: 0.1 }],
  ['cpModelStyleCatalog', [], 'model_style_catalog', {}],
  ['cpModelStyleStatus', [], 'model_style_status', {}],
  [
    'cpModelStyleSync',
    [{ revision: 3, groups: [hair] }],
    'model_style_sync',
    { snapshot: { revision: 3, groups: [ownHair] }, forceApply: false },
  ],
  [
    'cpModelStyleLayerSync',
    ['', { groups: [], forceApply: true }],
    'model_style_sync',
    { snapshot: { revision: 4, groups: [ownHair] }, forceApply: true },
  ],
  ['cpModelStyleReapply', [{ reason: 'loaded' }], 'model_style_reapply', { reason: 'loaded', modelID: '' }],
])('the request %s %j becomes a command of the live bridge', async (operation, given, command, payload) => {
  // Unlike the actions above, these payloads don't repeat the name of the command.
  expect(await sentBy(operation, given)).toEqual([{ action: command, payload: { ...payload, vts, mount: 'O' } }])
})

/**
 * The script's record grows over the whole run, so only what was added after `before` belongs to
 * this call.
 */
async function sentBy(operation: Operation, given: readonly unknown[]) {
  const before = script.requests.length
  expect(await panel(operation, ...given)).toMatchObject({ success: true })
  return script.requests.slice(before)
}

/**
 * A function, because the tables below are built while the module loads, when `vts` has no value
 * yet. `withRecord` returns a function for the same reason.
 */
const place = () => ['--vts', vts, '--mount', 'O']
const withRecord = (record: object) => () => [...place(), '--opts_json', JSON.stringify(record)]
const scene = { sceneKey: 's', expectedSha256: 'x', items: [{ index: 0 }] }
/**
 * Covers the forms a source can take. The path is trimmed to `/a.png`, the empty text and the
 * empty record are dropped, and the record with `source_path` gets the same value as `path` too.
 */
const sources = [' /a.png ', '', { source_path: '/b', overwrite: true }, {}]

// The last column holds the exact arguments. Some rows fix how records are prepared:
// `cpWriteBgAndTrigger` fills in a `reload_wait` of 4, `preserveExisting` given as the text `true`
// arrives as false, and the `title` of an import is not passed on. Listing windows or displays
// takes no arguments at all, not even the folder.
test.each<[Operation, unknown[], string, () => string[]]>([
  ['cpGetItemAnimFrames', ['wave'], 'cp-get-item-anim-frames', () => [...place(), '--item_file_name', 'wave']],
  ['cpCopyItemAsset', [], 'cp-copy-item-asset', () => [...place(), '--item_file_name', '']],
  ['cpGetItemSceneEditor', [], 'cp-get-item-scene-editor', withRecord({})],
  ['cpSaveItemSceneEditor', [scene], 'cp-save-item-scene-editor', withRecord(scene)],
  [
    'cpGenerateVideoHtml',
    [{ sourceFileName: '猫.mp4' }],
    'cp-generate-video-html',
    withRecord({ sourceFileName: '猫.mp4' }),
  ],
  ['cpDeletePPPreset', ['Warm'], 'cp-delete-pp-preset', () => [...place(), '--pp_preset_name', 'Warm']],
  [
    'cpCopyPPPreset',
    ['Warm', 'Cold'],
    'cp-copy-pp-preset',
    () => [...place(), '--pp_preset_name', 'Warm', '--pp_new_name', 'Cold'],
  ],
  ['cpDeleteBackgroundAsset', ['beach'], 'cp-delete-bg-asset', () => [...place(), '--bg_name', 'beach']],
  ['cpWriteBgAndTrigger', [], 'cp-write-bg-and-trigger', withRecord({ trigger_bg_name: '', reload_wait: 4 })],
  ['cpSyncModelConfig', [{ use_steam: true }], 'cp-sync-model-config', withRecord({ use_steam: true })],
  ['cpCoListPresets', [], 'cp-co-list-presets', place],
  [
    'cpCoSaveCustom',
    [{ id: 'c1' }, { preserveExisting: 'true' }],
    'cp-co-save-custom',
    withRecord({ id: 'c1', preset: { id: 'c1' }, preserveExisting: false }),
  ],
  ['cpCoSaveWindow', [{ name: 'Game' }], 'cp-co-save-window', withRecord({ id: '', preset: { name: 'Game' } })],
  ['cpCoDeleteCustom', [], 'cp-co-delete-custom', () => [...place(), '--preset_id', '']],
  ['cpCoDeleteWindow', ['w1'], 'cp-co-delete-window', () => [...place(), '--preset_id', 'w1']],
  ['cpCoListWindows', [], 'cp-co-list-windows', () => []],
  ['cpCoListDisplays', [], 'cp-co-list-displays', () => []],
  [
    'cpImportAssets',
    [{ domain: ' items ', title: 'x', sourcePaths: sources }],
    'cp-import-assets',
    withRecord({ domain: 'items', source_paths: ['/a.png', { source_path: '/b', overwrite: true, path: '/b' }] }),
  ],
  [
    'cpInstallBundleAssets',
    [{ assets: [{ assetId: 'a' }], title: 'x' }],
    'cp-install-bundle-assets',
    withRecord({ assets: [{ assetId: 'a' }] }),
  ],
  [
    'cpImportShare',
    [{ expected_type: 'cp_tab_share', bundle_path: ' /b.zip ' }],
    'cp-import-share',
    withRecord({ expected_type: 'cp_tab_share', bundle_path: '/b.zip' }),
  ],
])('the request %s %j runs the command %s', async (operation, given, command, items) => {
  expect(await panel(operation, ...given)).toMatchObject({ success: true })
  // `items` is called only now, when the folder is known.
  expect(lastStart(command)?.items).toEqual(items())
})

test('a user stops the export of a bundle, and no part of it is left', async () => {
  // The command doesn't end by itself, so only the stop can finish the export.
  script.answer({ 'cp-export-share': { hangs: true } })
  script.answerDialogs({ 导出分享包: '/shares/looks.zip' })
  // Not awaited here, because the promise settles only after the stop below.
  const exporting = panel('cpExportShare', {})
  // The stop has to meet a running command; sent earlier, it could come before the export has
  // started.
  await eventually(() => script.commands.at(-1)).toBe('cp-export-share')
  expect(await panel('cpStopTransfer')).toMatchObject({ success: true })
  expect(await exporting).toMatchObject({ success: false, cancelled: true })
  expect(script.commands.at(-1)).toBe('cleanup-temp')
})

test('a record too long for a command line is passed in a file, which is deleted afterwards', async () => {
  // 2000 items make the record long, and the quotes and the character outside ASCII show that the
  // file keeps the text intact.
  const long = { ...scene, items: Array.from({ length: 2000 }, (_, index) => ({ index, itemKey: `猫 "${index}"` })) }
  expect(await panel('cpSaveItemSceneEditor', long)).toMatchObject({ success: true })
  expect(keptFile('cp-save-item-scene-editor')).toEqual(long)

  // The second half lets the command fail, since the file has to be deleted then too.
  script.answer({ 'cp-export-share': { lines: [], errors: 'disk full', exitCode: 1 } })
  script.answerDialogs({ 导出分享包: '/shares/looks.zip' })
  const share = { manifest: { type: 'cp_tab_share' }, include_assets: true, assets: [{ id: 'a' }] }
  expect(await panel('cpExportShare', share)).toMatchObject({ success: false, error: 'disk full' })
  // The launcher adds the path chosen in the dialog and `skip_builtin_assets` to the given record.
  expect(keptFile('cp-export-share')).toEqual({ ...share, skip_builtin_assets: true, output_path: '/shares/looks.zip' })
})

/** Returns what the command has read from the file, and checks that the file is gone. */
function keptFile(command: string): unknown {
  const items = lastStart(command)?.items ?? []
  // Also makes sure that there is a last argument, which the next check takes apart.
  expect(items.slice(0, -1)).toEqual([...place(), '--opts_json'])
  // The argument is `@` followed by the path, hence the `slice(1)`.
  expect(existsSync(items.at(-1)?.slice(1) ?? '')).toBe(false)
  // The launcher's file is gone by now, so this reads the copy that the backend made while it ran.
  return JSON.parse(readFileSync(path.join(script.folder, `${command}.json`), 'utf8'))
}

/**
 * A closed dialog is no success, but `cancelled` lets the page tell it from a real error.
 */
const cancelled = { success: false, code: 'ERROR', message: 'error', cancelled: true }
/**
 * One path on each line, so that spaces and other separators in file names do no harm.
 */
const several = ['--multiple', '--separator=\n']
/**
 * Each ending is listed in small and capital letters, because a pattern may match only the exact
 * case.
 */
const pictures = '*.png *.PNG *.jpg *.JPG *.jpeg *.JPEG'

// The filters depend on the domain: models take a single ZIP, while items, backgrounds and effects
// allow several files. Where more than one kind fits, a combined filter comes first, so the dialog
// opens with everything usable in view. In the suggested name, `:`, `<` and `>` each become `_`
// and `.zip` is added, which turns `My: <looks>.ZIP` into `My_ _looks_.ZIP.zip`.
test.each<[Operation, unknown[], string[]]>([
  ['cpImportAssets', [{ domain: 'models', title: 'Add' }], ['--title=Add', '--file-filter=ZIP | *.zip *.ZIP']],
  [
    'cpImportAssets',
    [{ domain: 'items' }],
    [
      '--title=',
      `--file-filter=Supported | *.zip *.ZIP ${pictures} *.gif *.GIF`,
      '--file-filter=ZIP | *.zip *.ZIP',
      `--file-filter=Images | ${pictures} *.gif *.GIF`,
      ...several,
    ],
  ],
  [
    'cpImportAssets',
    [{ domain: 'backgrounds' }],
    [
      '--title=',
      `--file-filter=Supported | ${pictures} *.mp4 *.MP4 *.webm *.WEBM`,
      `--file-filter=Images | ${pictures}`,
      '--file-filter=Videos | *.mp4 *.MP4 *.webm *.WEBM',
      ...several,
    ],
  ],
  ['cpImportAssets', [{ domain: 'effects' }], ['--title=', '--file-filter=VTS Effects | *.json *.JSON', ...several]],
  ['cpImportShare', [], ['--title=导入分享包', '--file-filter=Share Bundle | *.zip *.ZIP *.json *.JSON']],
  [
    'cpImportShare',
    [{ title: 'Import Workflows' }],
    ['--title=Import Workflows', '--file-filter=Share Bundle | *.zip *.ZIP *.json *.JSON'],
  ],
  [
    'cpExportShare',
    [{ defaultName: 'My: <looks>.ZIP' }],
    [
      '--title=导出分享包',
      '--file-filter=Share Bundle | *.zip *.ZIP',
      '--save',
      '--confirm-overwrite',
      '--filename=My_ _looks_.ZIP.zip',
    ],
  ],
  [
    'cpSelectAudioFile',
    [],
    [
      '--title=选择工作流音频',
      '--file-filter=Audio | *.mp3 *.MP3 *.wav *.WAV *.ogg *.OGG *.m4a *.M4A *.aac *.AAC *.flac *.FLAC',
      '--file-filter=All Files | *',
    ],
  ],
])('the request %s %j asks the user for a file, and is cancelled with the dialog', async (operation, given, dialog) => {
  const before = script.commands.length
  expect(await panel(operation, ...given)).toMatchObject(cancelled)
  expect(script.dialogs.at(-1)?.items).toEqual(['--file-selection', ...dialog])
  // Without a chosen file, nothing may reach the backend.
  expect(script.commands.slice(before)).toEqual([])
})

// `toString` is a name that plain objects inherit, so a careless lookup of the domain would find
// something. It has to be refused like any other unknown domain.
test.each<[Operation, UnknownRecord, UnknownRecord]>([
  ['cpImportAssets', { domain: 'toString' }, { error: 'Unsupported import domain: toString' }],
  ['cpInstallBundleAssets', { assets: [] }, { error: 'No bundle assets provided', installedCount: 0, failedCount: 0 }],
])('the request %s %j is refused without running a command', async (operation, payload, refusal) => {
  const before = script.commands.length
  expect(await panel(operation, payload)).toMatchObject({ success: false, ...refusal })
  expect(script.commands.slice(before)).toEqual([])
})

test('after protected files were installed, the runtime that they brought up gets its watchdog', async () => {
  // Describes the state after the installation: files are mounted by a process of the launcher's
  // own, and VTube Studio is running.
  script.answer({
    'runtime-mount-status': { lines: [{ success: true, active: true, owned_vfs_process: true }] },
    'check-vts': { lines: [{ success: true, vts_running: true }] },
  })
  const before = script.commands.length
  await panel('cpInstallBundleAssets', { assets: [{ assetId: 'a' }] })
  // The checks and the watchdog may follow after the page has its answer, so the list is polled.
  // It also fixes their order.
  await eventually(() => script.commands.slice(before)).toEqual([
    'cp-install-bundle-assets',
    'runtime-mount-status',
    'check-vts',
    'runtime-watchdog',
  ])
  expect(lastStart('runtime-watchdog')?.items).toContain('--global_edition')
})

// Only a lost connection leads to the separate command. A model that isn't loaded is a proper
// answer of the bridge, and asking another way wouldn't change it, so the error goes to the page.
test.each<[string, string[]]>([
  ['connection lost', ['cp-get-model-config-reload-status']],
  ['no model loaded', []],
])('after the failure "%s" of the live bridge, these commands run instead: %j', async (error, instead) => {
  // The prefix `live:` scripts an action of the bridge; without it, the name means a command of
  // the backend.
  script.answer({ 'live:get_model_config_reload_status': { lines: [{ success: false, error }] } })
  const before = script.commands.length
  const answer = await panel('cpGetModelConfigReloadStatus', { a: 1 })
  expect(answer).toMatchObject(instead.length > 0 ? { success: true } : { success: false, error })
  // The live bridge stops for such a command and starts again afterwards
  expect(script.commands.slice(before).filter(command => command !== 'vts-live-bridge')).toEqual(instead)
})

const position = { success: true, positionX: 0.5 }
/**
 * Its code `OWN` is not passed on: the caller gets `ERROR` and finds the original only in `data`.
 * The code in `noHotkey`, in contrast, is kept.
 */
const busy = { success: false, error: 'busy', code: 'OWN', items: ['hat.png'] }
const noHotkey = { success: false, error: 'no hotkey', code: 'ITEM_SCENE_TRIGGER_FAILED' }
/**
 * Already in the common form, so it isn't wrapped again; the members of `data` are only repeated
 * at the top.
 */
const enveloped = { success: true, code: 'DONE', message: 'done', data: { windows: ['Game'] } }
/**
 * Only the first can become an https address. The second holds an encoded slash, which Node
 * refuses to turn into a path, and the third is no file; both have to come back unchanged instead
 * of failing the whole list.
 */
const frames = ['file:///a.png', 'file:///%2F', 'data:,']

/**
 * The text appears twice, as `message` and as `error`, and the bridge's full answer goes into
 * `data`.
 */
const failed = (error: string, data: object, code = 'ERROR') => ({ success: false, code, message: error, error, data })

// An answer without `success`, as in the row of `cpCoStatus`, counts as a failure and gets a text
// made from the name of the action.
test.each<[Operation, string, object, object]>([
  [
    'cpGetModelPosition',
    'live:get_model_position',
    position,
    { ...position, code: 'OK', message: 'ok', data: position },
  ],
  ['cpGetItems', 'live:get_items', busy, failed('busy', busy)],
  ['cpCoStatus', 'live:co_status', { overlay: {} }, failed('VTS live co_status failed', { overlay: {} })],
  ['cpPrepareItemScene', 'live:prepare_item_scene', noHotkey, failed('no hotkey', noHotkey, noHotkey.code)],
  ['cpCoListWindows', 'cp-co-list-windows', enveloped, { ...enveloped, windows: ['Game'] }],
  [
    'cpGetItemAnimFrames',
    'cp-get-item-anim-frames',
    { success: true, frames },
    expect.objectContaining({ frames: [expect.stringMatching(/^https:/), ...frames.slice(1)] }),
  ],
])(
  'callers from outside get from %s what %s answers, in the common form: %j',
  async (operation, source, answer, expected) => {
    script.answer({ [source]: { lines: [answer] } })
    // `toEqual` compares the whole answer, so an extra member would fail here, unlike with
    // `toMatchObject` above.
    expect(await panel(operation)).toEqual(expected)
  },
)

/**
 * The script records other events besides starts, and many rows run the same command, so the
 * latest start is the one wanted.
 */
function lastStart(command: string) {
  return script.starts.findLast(start => start.command === command && start.event === 'start')
}

/** The scripted backend, which here also keeps a copy of records that come in a file. */
function backendThatKeepsFiles(): string {
  const program = path.join(script.folder, 'backend.mjs')
  // The copy is made before the scripted backend is imported, because the launcher deletes the
  // file once the command is over. It is named after the command, so a later run replaces the
  // earlier copy. Arguments that don't begin with `@` are left alone.
  writeFileSync(
    program,
    `import { copyFileSync } from 'node:fs'
    const [command, ...items] = process.argv.slice(2)
    const last = items.at(-1) ?? ''
    if (last.startsWith('@')) copyFileSync(last.slice(1), \`\${process.env.SCRIPT_FOLDER}/\${command}.json\`)
    await import(${JSON.stringify(pathToFileURL(script.program))})`,
  )
  return program
}
