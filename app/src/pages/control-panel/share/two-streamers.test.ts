import { readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { CommandArguments } from '../../../../../backend/arguments.ts'
import { type CommandName, commands } from '../../../../../backend/commands/index.ts'
import { openBridge, type TestBridge } from '../../../../../backend/vts/fixtures/bridge.ts'
import { inky } from '../../../../../backend/vts/fixtures/sample-models.ts'
import { sceneSlot } from '../../../../../backend/vts/hotkey-marks.ts'
import { withLauncherHotkeys } from '../../../../../backend/vts/hotkey-plan.ts'
import { installationAt } from '../../../../../backend/vts/installation.ts'
import { changeModelFile, requireModelFile } from '../../../../../backend/vts/model-file.ts'
import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { writeSnowScene } from '../../../../../simulators/services/live-presets/snow-scene.ts'
import { type SimulatedVts, startSimulatedVts } from '../../../../../simulators/vts/index.ts'
import { controlPanelRequests, type ShareExport } from '../../../../bridge/control-panel.ts'
import type { Route } from '../../../../bridge/panel/request.ts'
import { modelMove } from '../../../../bridge/panel/stage.ts'
import type { FolderBucket } from '../folder-store.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { type FakeLauncher, newLauncher } from './fake-launcher.ts'
import type { ShareRow } from './selection-dialog.ts'
import { sharedFolders } from './tab-export.ts'

/** Two streamers: the pages are real, and so are the backends, with a VTube Studio behind each. */

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => true }))
vi.mock('./selection-dialog.ts', () => ({
  askWhatToShare: async () => ({
    isChosen: ({ name }: ShareRow) => [name, ''].includes(chosen),
    includeAssets: true,
    includedModels: ['plain'],
  }),
}))
/** The one row that is ticked; empty: all. */
let chosen = ''

interface Streamer {
  readonly vts: SimulatedVts
  readonly live: TestBridge
  launcher: FakeLauncher
}

/** Whose computer the page is on. */
let here: Pick<Streamer, 'vts' | 'live'>
let bundle = ''
let exported: ShareExport
const streamers: Streamer[] = []

beforeAll(() => {
  const answerBy =
    (route: Route) =>
    async (...args: unknown[]) => {
      const payload = (route.payload as (...given: unknown[]) => UnknownRecord)(...args)
      return 'action' in route ? here.live.call(route.action, payload) : run(route.command, payload)
    }
  const own: UnknownRecord = {
    cpExportShare(share: ShareExport) {
      exported = share
      return run('cp-export-share', { ...share, output_path: bundle })
    },
    cpImportShare: (wish: object) => run('cp-import-share', { ...wish, bundle_path: bundle }),
    cpPrepareItemScene: (wish: UnknownRecord) => here.live.call('prepare_item_scene', wish),
    cpMoveModel: (move: object) => here.live.call('move_model', { ...modelMove(move) }),
  }
  const fake = globalThis.launcher
  const get = (_target: object, name: keyof typeof controlPanelRequests) => {
    const route = (controlPanelRequests[name] as { readonly route: Route | null } | undefined)?.route
    return own[name] ?? (route ? answerBy(route) : Reflect.get(fake, name))
  }
  vi.stubGlobal('launcher', new Proxy({}, { get } as ProxyHandler<object>))
})

afterAll(async () => {
  for (const { vts, live } of streamers) {
    await live.close()
    expect(vts.crashes()).toEqual([])
    await vts.stop()
  }
})

async function run(name: CommandName, record: object) {
  const args = new CommandArguments({ vts: here.vts.folder, mount: 'O', opts_json: record })
  const command = await commands[name]()
  return JSON.parse(JSON.stringify(await command({ args, progress: () => {}, log: () => {} })))
}

/** With files of these contents. Everybody calls his pictures the same. */
async function newStreamer(files: Readonly<Record<string, string>> = {}): Promise<Streamer> {
  const vts = await startSimulatedVts({ running: false, settings: { modelLoadTime: 20, modelLoadPause: 0 } })
  const file = await requireModelFile(installationAt(vts.folder).models, { modelID: inky })
  await changeModelFile(file, withLauncherHotkeys({ backgrounds: [], overlays: [], itemScene: true }))
  for (const [place, content] of Object.entries(files)) {
    writeFileSync(path.join(vts.folders.items, '..', place), content)
  }
  await vts.start()
  process.env.APPDATA = path.join(vts.folder, 'AppData')
  const live = openBridge(vts.folder)
  await vi.waitFor(async () => expect((await live.call('get_current_model')).success).toBe(true), 10_000)
  here = { vts, live }
  const streamer = { vts, live, launcher: await newLauncher() }
  const { panel } = streamer.launcher
  const { configService } = await import('../../../services/config-service.ts')
  vi.spyOn(configService, 'getVtsPath').mockReturnValue(vts.folder)
  const { model } = await live.call('get_current_model')
  const { hotkeys } = await live.call('get_hotkeys')
  Object.assign(panel, { modelInfo: model, hotkeys })
  streamers.push(streamer)
  const { useTexts } = await import('../../../i18n/use-texts.ts')
  await useTexts('en-US')
  return streamer
}

function sitAt(streamer: Streamer): FakeLauncher {
  here = streamer
  process.env.APPDATA = path.join(streamer.vts.folder, 'AppData')
  return streamer.launcher
}

const folderOf: Readonly<Record<string, string>> = { items: 'Items', backgrounds: 'Backgrounds', postfx: 'Effects' }

/** What a card shows, whatever it is called there. Pictures of these tests hold a few words. */
function contentOf({ vts }: Streamer, tabId: string, id: string): string {
  const place = path.join(vts.folders.items, '..', folderOf[tabId] ?? '')
  const file = ['', '.png', '.effects.json'].map(ending => path.join(place, id + ending)).find(isSmallFile)
  return file && folderOf[tabId] ? readFileSync(file, 'utf8') : id
}

function isSmallFile(file: string): boolean {
  return (statSync(file, { throwIfNoEntry: false })?.size ?? 99) < 99 && !statSync(file).isDirectory()
}

/** Everything that a streamer has set up, line by line, with the contents of files in place of their names. */
async function factsOf(streamer: Streamer): Promise<readonly string[]> {
  const { tab, belongings } = sitAt(streamer)
  await Promise.all([tab('items')._fetchItems({ force: true }), tab('postfx')._fetchState({ force: true })])
  const { tabs, folders, cameras } = belongings()
  const settings = Object.entries(tabs).flatMap(([tabId, { items }]) =>
    Object.entries(items).map(([key, entry]) => {
      const start = key.lastIndexOf(':') + 1
      return `${tabId} ${key.slice(0, start)}${contentOf(streamer, tabId, key.slice(start))} ${JSON.stringify(entry)}`
    }),
  )
  const filed = Object.entries(folders).flatMap(([tabId, state]) => {
    const buckets = Object.entries(recordOf(recordOf(state).models ?? { '': state }))
    return buckets.flatMap(([key, bucket]) => {
      const { folders: list, memberships } = bucket as FolderBucket
      return list.map(({ id, name, triggerEnabled }) => {
        const members = (memberships[id] ?? []).map(member => contentOf(streamer, tabId, member))
        return `${tabId} ${key} ${name} ${triggerEnabled}: ${members}`
      })
    })
  })
  const scenes = tab('items')._itemScenes.map(({ name, dependencies }) => {
    return `scene ${name}: ${dependencies.map(({ contentSha256 }) => contentSha256.slice(0, 6))}`
  })
  const views = cameras.cameras.map(camera => `camera ${JSON.stringify({ ...recordOf(camera), createdAt: 0 })}`)
  const { all } = await run('cp-co-list-presets', {})
  const lights = (all as readonly object[]).map(light => `light ${JSON.stringify(light)}`)
  return [...settings, ...filed, ...scenes, ...views, ...lights].toSorted()
}

/** When each step begins, and what VTube Studio is asked to show: a step may be overtaken by one that needs less. */
async function played(streamer: Streamer, show: WorkflowScript): Promise<readonly string[]> {
  const { panel, tab } = sitAt(streamer)
  const { stage } = await import('../../../stage/stage.ts')
  const steps = show.steps.filter(({ enabled }) => enabled)
  streamer.vts.clearLists()
  expect(await stage.play({ panel, script: show, prepare: async () => true, stepsFrom: async () => steps })).toBe(
    'completed',
  )
  const slot = path.join(streamer.vts.folders.itemScenes, `${sceneSlot.name}.itemscene.json`)
  const layers = JSON.parse(readFileSync(slot, 'utf8')).Items as readonly UnknownRecord[]
  await tab('items').clearStage()
  const asked = streamer.vts.requests().flatMap(({ type, data }) => {
    const { fileName, ...others } = data
    const shown = fileName ? { file: contentOf(streamer, 'items', String(fileName)), ...others } : others
    return /^(ItemLoad|HotkeyTrigger|MoveModel|SetCurrentModelPhysics)/.test(type)
      ? `${type} ${JSON.stringify(shown)}`
      : []
  })
  const times = steps.map(({ type, startMs }) => `${startMs} ${type}`)
  return [
    ...times,
    ...asked.toSorted(),
    ...layers.map(layer => contentOf(streamer, 'items', String(layer.ItemFileName))),
  ]
}

/** In one colour, so that his things can be told from those of others with the same names. */
async function newStreamerWith(colour: string): Promise<Streamer> {
  const streamer = await newStreamer({
    'Items/hat.png': `${colour} hat`,
    'Items/fan.png': `${colour} fan`,
    'Backgrounds/stage.png': `${colour} stage`,
    'Effects/haze.effects.json': `{"PresetName":"haze","is":"${colour}"}`,
    'one.mp3': `${colour} song`,
    'two.mp3': `another ${colour} song`,
  })
  const { vts, launcher } = streamer
  const { userData, tab, panel, addWorkflow } = launcher
  const teaTime = readFileSync(path.join(vts.folders.itemScenes, 'Tea_Time.itemscene.json'), 'utf8')
  const picnic = teaTime.replaceAll('mug.png', 'hat.png').replaceAll('Tea_Time', 'Picnic')
  writeFileSync(path.join(vts.folders.itemScenes, 'Picnic.itemscene.json'), picnic)
  writeSnowScene(installationAt(vts.folder))
  await tab('items')._fetchItems({ force: true })

  const { setLoadSettings, getLoadSettings } = await import('../items/load-settings.ts')
  setLoadSettings('hat.png', { ...getLoadSettings('hat.png'), useTransform: true, size: colour.length / 10 })
  userData.setAlias('items', 'hat.png', `My ${colour} hat`)
  const key = `F${colour.length}`
  userData.setMeta('items', 'shortcut:itemScene:Picnic', { shortcut: { code: key, key, label: key } })
  userData.toggleFavorite('backgrounds', 'stage')
  userData.setAlias('postfx', 'haze', `${colour} fog`)
  const file = (tabId: 'items' | 'expressions', key: string, name: string, members: readonly string[]) => {
    const { id } = tab(tabId)._folderStore.addFolder(key, { id: `${colour} ${name}`, name })
    tab(tabId)._folderStore.setMembers(key, id, members)
    return id
  }
  const smile = panel.hotkeys[0]?.hotkeyID ?? ''
  const props = file('items', '__global__', 'Props', ['hat.png', 'fan.png'])
  file('expressions', inky, `${colour} moods`, [smile])
  const { cameraStoreInstance: cameras } = await import('../cameras/camera-store.ts')
  const { camera } = cameras.createCamera({ name: 'Close', positionX: colour.length / 10 })
  const preset = { name: 'Glow', on: true, static_color: { r: colour.length / 10, g: 0, b: 0, a: 1 } }
  await run('cp-co-save-custom', { id: `custom_${colour}`, preset })
  const wind = { domain: 'physicsWind', data: { baseWind: colour.length * 10 } }
  await tab('backgrounds').applyImportedBackgroundResourceConfigs([wind])

  const scene = tab('items').resolveWorkflowResource('Picnic', 'itemScene')
  const steps = [
    { moduleId: 'items', type: 'item', targetId: 'hat.png' },
    { moduleId: 'items', type: 'itemFolder', targetId: props },
    { moduleId: 'items', type: 'itemScene', targetId: 'Picnic', params: scene?.params, meta: scene?.meta },
    { moduleId: 'cameras', type: 'camera', targetId: camera.id },
    { moduleId: 'expressions', type: 'expression', targetId: smile },
    { moduleId: 'backgrounds', type: 'physicsWind', targetId: 'physics_wind', durationMs: 500 },
    // These would have VTube Studio load its model anew
    { moduleId: 'postfx', type: 'co_light', targetId: `custom_${colour}`, enabled: false },
    { moduleId: 'backgrounds', type: 'background', targetId: 'stage', enabled: false },
    { moduleId: 'modelStyles', type: 'modelStyle', params: { modelStyleSnapshot: { groups: [] } }, enabled: false },
  ].map((step, index) => ({ ...step, startMs: 100 * index }))
  const music = (name: string) => [{ id: name, name: 'song.mp3', path: path.join(vts.folders.items, '..', name) }]
  addWorkflow({ name: `${colour} show`, steps, audios: music('one.mp3') })
  const lost = { moduleId: 'items', type: 'item', targetId: 'lost.png', targetName: `A lost ${colour} hat` }
  addWorkflow({ name: `${colour} encore`, steps: [lost], audios: music('two.mp3') })
  addWorkflow({ name: `${colour} finale`, audios: music('lost.mp3') })
  return streamer
}

test('a whole panel arrives as it is, in an empty one and beside things of the same names', async () => {
  const giver = await newStreamerWith('red')
  bundle = path.join(giver.vts.folder, 'panel.zip')
  const [show] = giver.launcher.workflows()
  const given = await factsOf(giver)
  const shown = await played(giver, show as WorkflowScript)
  await giver.launcher.panel.exportControlPanelShare()
  expect(bridge.journal.at(-1)).toMatch(
    /^warning Control panel package exported .*\nNot found.*: A lost red hat, song.mp3$/s,
  )
  // Places tell the name that their user has in Windows
  expect(JSON.stringify(exported.manifest)).not.toContain(giver.vts.folder)

  for (const taker of [await newStreamer(), await newStreamerWith('blue')]) {
    const own = await factsOf(taker)
    const { panel, workflows } = sitAt(taker)
    await panel.importControlPanelShare()
    expect(bridge.journal.at(-1)).toMatch(/^warning .* imported 3 workflows\nMissing .*: A lost red hat, song.mp3$/)
    // VTube Studio and the panel tell things by their names, so the second of one name is numbered
    const now = (await factsOf(taker)).map(fact => fact.replace(/(Props|Picnic)[ _]2/, '$1'))
    expect(now.toSorted()).toEqual([...new Set([...own, ...given])].toSorted())

    const brought = workflows().filter(({ name }) => name.startsWith('red'))
    expect(brought.map(({ manifest }) => manifest.missing)).toMatchObject([[], [{ resourceId: 'lost.png' }], []])
    const music = brought.map(({ audio }) => audio?.path && readFileSync(audio.path, 'utf8'))
    expect(music).toEqual(['red song', 'another red song', ''])
    expect(await played(taker, brought[0] as WorkflowScript)).toEqual(shown)
  }
}, 60_000)

test.each([
  ['My red hat', /Props|fan/, ['items load:red hat', 'items red hat']],
  ['Props', /Picnic|stage/, ['items  Props 2 true: red hat,red fan', 'items load:red hat', 'items red hat']],
])('%s alone brings what is said of it, and nothing of all others', async (name, others, expected) => {
  const giver = await newStreamerWith('red')
  const taker = await newStreamerWith('blue')
  const own = await factsOf(taker)
  const items = sitAt(giver).tab('items')
  bundle = path.join(giver.vts.folder, 'items.zip')
  chosen = name
  await items.exportTabShare('items', { ...items._shareOptions(), advanced: true })
  const { manifest } = exported
  expect(JSON.stringify(manifest)).not.toMatch(others)

  // Earlier versions gave away what the tab said of all cards
  const all = { config: giver.launcher.userData.exportTab('items'), ...sharedFolders(items._shareOptions()) }
  for (const version of [{ ...manifest, ...all }, manifest]) {
    sitAt(giver)
    await run('cp-export-share', { ...exported, manifest: version, output_path: bundle })
    const { tab } = sitAt(taker)
    await tab('items').importTabShare('items', tab('items')._shareOptions())
    expect(bridge.journal.at(-1)).toMatch(/^success Share package imported/)
    const brought = (await factsOf(taker)).filter(fact => !own.includes(fact))
    expect(brought.map(fact => fact.split(' {')[0])).toEqual(expected)
  }
})
