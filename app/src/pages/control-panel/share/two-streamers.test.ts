/*
 * Sets up simulated streamers, exports from one, imports into another and compares what they have
 * as sorted lines of text. Each streamer can be filled with files, settings, folders and workflows
 * that carry a colour, so that two of them have equal file names with different contents. One
 * helper reads back everything a streamer has set up, another records what a workflow makes VTube
 * Studio show. Both put a file's content in place of its name, since an import may have to rename
 * it. The tests switch to a streamer before they use its panel, and both sides use the archive at
 * `post.file`.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { inky } from '../../../../../backend/vts/fixtures/sample-models.ts'
import { installationAt } from '../../../../../backend/vts/installation.ts'
import { recordOf, type UnknownRecord } from '../../../../../shared/records.ts'
import { sceneSlot } from '../../../../../shared/scene-slot.ts'
import { writeSnowScene } from '../../../../../simulators/services/live-presets/snow-scene.ts'
import { newStreamer, post, run, type Streamer, switchTo, useStreamers } from '../../../../../simulators/streamers.ts'
import type { FolderBucket } from '../folder-store.ts'
import type { WorkflowScript } from '../workflow/workflow-records.ts'
import { choiceFrom } from './fake-launcher.ts'
import type { ShareDialogOptions, ShareRow } from './selection-dialog.ts'
import { sharedFolders } from './tab-export.ts'

/** Tests exports and imports between several launchers, with real backends. */

const { bridge } = await vi.hoisted(() => import('../../../services/fake-bridge.ts'))

// Without a factory, Vitest takes the replacement from a `__mocks__` folder beside the module or
// mocks its exports automatically. The tests read the messages from `bridge.journal`.
vi.mock('../../../utils/toast.ts')
vi.mock('../../../utils/loading-overlay.ts', () => ({ showLoading: () => {}, hideLoading: () => {} }))
vi.mock('../live/ask-before-restart.ts', () => ({ askBeforeRestart: async () => true }))
// Vitest moves this call to the top of the module. That works although `chosen` is declared
// further down, because the variable is read only when an export asks for a choice. A row is
// ticked if its name equals `chosen` or if `chosen` is empty.
vi.mock('./selection-dialog.ts', () => ({
  askWhatToShare: async ({ rows }: ShareDialogOptions<ShareRow>) =>
    choiceFrom(rows, ['plain'], ({ name }) => [name, ''].includes(chosen)),
}))
/** Name of the only row to tick. Empty to tick all. */
let chosen = ''

useStreamers()

/**
 * Tabs that are not listed here have no files to compare, so `contentOf` returns the id of their
 * cards.
 */
const folderOf: Readonly<Record<string, string>> = { items: 'Items', backgrounds: 'Backgrounds', postfx: 'Effects' }

/**
 * Returns the content of a card's file, whatever its name is on this computer. The test's images contain a few words.
 */
function contentOf({ vts }: Streamer, tabId: string, id: string): string {
  const place = path.join(vts.folders.items, '..', folderOf[tabId] ?? '')
  // Ids of some cards lack the ending of their file: `stage` is found as `stage.png` and `haze` as
  // `haze.effects.json`.
  const file = ['', '.png', '.effects.json'].map(ending => path.join(place, id + ending)).find(isSmallFile)
  return file && folderOf[tabId] ? readFileSync(file, 'utf8') : id
}

/**
 * A missing file counts as 99 bytes and so isn't small, which also keeps the second `statSync`
 * from throwing. The effect of the red streamer has 32 bytes and passes. Larger files are
 * represented by their id.
 */
function isSmallFile(file: string): boolean {
  return (statSync(file, { throwIfNoEntry: false })?.size ?? 99) < 99 && !statSync(file).isDirectory()
}

/** Returns everything that a streamer has set up as lines of text. Names of files are replaced by their content. */
async function factsOf(streamer: Streamer): Promise<readonly string[]> {
  const { tab, belongings } = switchTo(streamer)
  // The lists are read anew, since facts are also taken right after an import has written files.
  await Promise.all([tab('items')._fetchItems({ force: true }), tab('postfx')._fetchState({ force: true })])
  const { tabs, folders, cameras } = belongings()
  const settings = Object.entries(tabs).flatMap(([tabId, { items }]) =>
    Object.entries(items).map(([key, entry]) => {
      // The id follows the last colon: `shortcut:itemScene:Picnic` gives `Picnic`. Without a
      // colon, `lastIndexOf` returns -1, so the start is 0 and the whole key is the id.
      const start = key.lastIndexOf(':') + 1
      return `${tabId} ${key.slice(0, start)}${contentOf(streamer, tabId, key.slice(start))} ${JSON.stringify(entry)}`
    }),
  )
  const filed = Object.entries(folders).flatMap(([tabId, state]) => {
    // Folders that belong to models are stored in one bucket per model. Other tabs have a single
    // bucket, which gets an empty key here. That is why a line such as `items  Props 2 true` has
    // two spaces.
    const buckets = Object.entries(recordOf(recordOf(state).models ?? { '': state }))
    return buckets.flatMap(([key, bucket]) => {
      const { folders: list, memberships } = bucket as FolderBucket
      return list.map(({ id, name, triggerEnabled }) => {
        const members = (memberships[id] ?? []).map(member => contentOf(streamer, tabId, member))
        return `${tabId} ${key} ${name} ${triggerEnabled}: ${members}`
      })
    })
  })
  // Scenes are compared by the hashes of the files they need, so a scene that picked up another
  // file of the same name would be noticed.
  const scenes = tab('items')._itemScenes.map(({ name, dependencies }) => {
    return `scene ${name}: ${dependencies.map(({ contentSha256 }) => contentSha256.slice(0, 6))}`
  })
  // The creation time is set to 0 so that it doesn't count as a difference.
  const views = cameras.cameras.map(camera => `camera ${JSON.stringify({ ...recordOf(camera), createdAt: 0 })}`)
  const { all } = await run('cp-co-list-presets', {})
  const lights = (all as readonly object[]).map(light => `light ${JSON.stringify(light)}`)
  return [...settings, ...filed, ...scenes, ...views, ...lights].toSorted()
}

/**
 * Returns when each step starts and what VTube Studio is asked to show. Sorted, since a short step can overtake a
 * longer one.
 */
async function played(streamer: Streamer, show: WorkflowScript): Promise<readonly string[]> {
  const { panel, tab } = switchTo(streamer)
  const { stage } = await import('../../../stage/stage.ts')
  // These steps are handed straight to the stage, so the disabled ones are taken out here.
  const steps = show.steps.filter(({ enabled }) => enabled)
  // Drops earlier requests, so that the list read below covers just this run.
  streamer.vts.clearLists()
  expect(await stage.play({ panel, script: show, prepare: async () => true, stepsFrom: async () => steps })).toBe(
    'completed',
  )
  const slot = path.join(streamer.vts.folders.itemScenes, `${sceneSlot.name}.itemscene.json`)
  // Read before the stage is cleared, so that it shows the layers that playing has left in the
  // file.
  const layers = JSON.parse(readFileSync(slot, 'utf8')).Items as readonly UnknownRecord[]
  await tab('items').clearStage()
  const asked = streamer.vts.requests().flatMap(({ type, data }) => {
    // The file may have another name on the taker's computer, so its content is compared instead.
    const { fileName, ...others } = data
    const shown = fileName ? { file: contentOf(streamer, 'items', String(fileName)), ...others } : others
    // The pattern has no end anchor, so it matches every request type that starts with one of
    // these words. Other requests are ignored.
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

/** Creates a streamer whose files all contain this colour, so that they differ from files of the same name. */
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
  // Makes a second scene that needs `hat.png`, a file whose content differs between streamers,
  // unlike its name.
  const picnic = teaTime.replaceAll('mug.png', 'hat.png').replaceAll('Tea_Time', 'Picnic')
  writeFileSync(path.join(vts.folders.itemScenes, 'Picnic.itemscene.json'), picnic)
  writeSnowScene(installationAt(vts.folder))
  // Read after the files are written, so that the scene Picnic can be resolved further down.
  await tab('items')._fetchItems({ force: true })

  const { setLoadSettings, getLoadSettings } = await import('../items/load-settings.ts')
  // Several values are derived from the length of the colour: red gives the size 0.3, the key F3
  // and a wind of 30, blue gives 0.4, F4 and 40. Two colours of equal length would make these
  // settings equal and hide mix-ups.
  setLoadSettings('hat.png', { ...getLoadSettings('hat.png'), useTransform: true, size: colour.length / 10 })
  userData.setAlias('items', 'hat.png', `My ${colour} hat`)
  const key = `F${colour.length}`
  userData.setMeta('items', 'shortcut:itemScene:Picnic', { shortcut: { code: key, key, label: key } })
  userData.toggleFavorite('backgrounds', 'stage')
  userData.setAlias('postfx', 'haze', `${colour} fog`)
  const file = (tabId: 'items' | 'expressions', key: string, name: string, members: readonly string[]) => {
    // The id contains the colour but the name may not, so the folders Props of two streamers have
    // equal names and different ids.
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

  // The step of a scene takes its parameters from the resolved card, whereas the other steps
  // mostly get by with an id.
  const scene = tab('items').resolveWorkflowResource('Picnic', 'itemScene')
  const steps = [
    { moduleId: 'items', type: 'item', targetId: 'hat.png' },
    { moduleId: 'items', type: 'itemFolder', targetId: props },
    { moduleId: 'items', type: 'itemScene', targetId: 'Picnic', params: scene?.params, meta: scene?.meta },
    { moduleId: 'cameras', type: 'camera', targetId: camera.id },
    { moduleId: 'expressions', type: 'expression', targetId: smile },
    { moduleId: 'backgrounds', type: 'physicsWind', targetId: 'physics_wind', durationMs: 500 },
    // Disabled, since these steps would reload the model
    { moduleId: 'postfx', type: 'co_light', targetId: `custom_${colour}`, enabled: false },
    { moduleId: 'backgrounds', type: 'background', targetId: 'stage', enabled: false },
    { moduleId: 'modelStyles', type: 'modelStyle', params: { modelStyleSnapshot: { groups: [] } }, enabled: false },
  ].map((step, index) => ({ ...step, startMs: 100 * index }))
  // Each song is shown under the same name but has its own path, so only the content can tell
  // whether the right one arrived.
  const music = (name: string) => [{ id: name, name: 'song.mp3', path: path.join(vts.folders.items, '..', name) }]
  addWorkflow({ name: `${colour} show`, steps, audios: music('one.mp3') })
  // No file `lost.png` is created. The messages are expected to call it by `targetName`.
  const lost = { moduleId: 'items', type: 'item', targetId: 'lost.png', targetName: `A lost ${colour} hat` }
  addWorkflow({ name: `${colour} encore`, steps: [lost], audios: music('two.mp3') })
  // `lost.mp3` isn't created either, so this workflow arrives without music.
  addWorkflow({ name: `${colour} finale`, audios: music('lost.mp3') })
  return streamer
}

test('a shared control panel arrives unchanged, in an empty panel and beside cards with the same names', async () => {
  const giver = await newStreamerWith('red')
  post.file = path.join(giver.vts.folder, 'panel.zip')
  const [show] = giver.launcher.workflows()
  // Taken before the export, as the expected result for both takers.
  const given = await factsOf(giver)
  const shown = await played(giver, show as WorkflowScript)
  await giver.launcher.panel.exportControlPanelShare()
  expect(bridge.journal.at(-1)).toMatch(
    /^warning Control panel package exported .*\nNot found.*: A lost red hat, Lost_Property \(left-on-the-train.png\), song.mp3$/s,
  )
  // Paths would reveal the user's Windows name
  expect(JSON.stringify(post.exported.manifest)).not.toContain(giver.vts.folder)

  // The first taker starts empty. The second has cards of the same names with other contents.
  for (const taker of [await newStreamer(), await newStreamerWith('blue')]) {
    const own = await factsOf(taker)
    const { panel, workflows } = switchTo(taker)
    await panel.importControlPanelShare()
    expect(bridge.journal.at(-1)).toMatch(/^warning .* imported 3 workflows\nMissing .*: A lost red hat, song.mp3$/)
    // Names must be unique, so the second of two equal names gets a number
    const now = (await factsOf(taker)).map(fact => fact.replace(/(Props|Picnic)[ _]2/, '$1'))
    // Lines that both streamers have, such as those of equal scenes, are expected once. The actual
    // list keeps its duplicates, so an import that doubles a card fails here.
    expect(now.toSorted()).toEqual([...new Set([...own, ...given])].toSorted())

    const brought = workflows().filter(({ name }) => name.startsWith('red'))
    // A lost card is recorded in its workflow, but a lost song isn't: the third list stays empty.
    expect(brought.map(({ manifest }) => manifest.missing)).toMatchObject([[], [{ resourceId: 'lost.png' }], []])
    // A song without a path yields the empty path itself, which is the third expected value.
    const music = brought.map(({ audio }) => audio?.path && readFileSync(audio.path, 'utf8'))
    expect(music).toEqual(['red song', 'another red song', ''])
    expect(await played(taker, brought[0] as WorkflowScript)).toEqual(shown)
  }
}, 60_000)

// Each case has the row to tick, a pattern that the manifest must not match, and the start of each
// line that is new for the taker. The blue streamer has its own Props, so the shared folder
// becomes `Props 2`.
test.each([
  ['My red hat', /Props|fan/, ['items load:red hat', 'items red hat']],
  ['Props', /Picnic|stage/, ['items  Props 2 true: red hat,red fan', 'items load:red hat', 'items red hat']],
])('sharing only “%s” brings its settings, and nothing of other cards', async (name, others, expected) => {
  const giver = await newStreamerWith('red')
  const taker = await newStreamerWith('blue')
  const own = await factsOf(taker)
  const items = switchTo(giver).tab('items')
  post.file = path.join(giver.vts.folder, 'items.zip')
  chosen = name
  await items.exportTabShare('items', { ...items._shareOptions(), advanced: true })
  const { manifest } = post.exported
  // Checked before any import, since the import filters settings too and could hide what the
  // export let through.
  expect(JSON.stringify(manifest)).not.toMatch(others)

  // Earlier versions exported the settings of all cards
  const all = { config: giver.launcher.userData.exportTab('items'), ...sharedFolders(items._shareOptions()) }
  // The version with the settings of all cards is imported first, then the one just exported. Both
  // go to the same taker, and `own` dates from before the first, so the second may add nothing
  // else.
  for (const version of [{ ...manifest, ...all }, manifest]) {
    switchTo(giver)
    // Writes the archive again at the same path, with the other manifest but the same remaining
    // request.
    await run('cp-export-share', { ...post.exported, manifest: version, output_path: post.file })
    const { tab } = switchTo(taker)
    await tab('items').importTabShare('items', tab('items')._shareOptions())
    expect(bridge.journal.at(-1)).toMatch(/^success Share package imported/)
    const brought = (await factsOf(taker)).filter(fact => !own.includes(fact))
    // Cuts off the JSON of the settings, so that only the tab, the key and the content of the file
    // are compared.
    expect(brought.map(fact => fact.split(' {')[0])).toEqual(expected)
  }
})

test('importing a panel that a friend has changed keeps the user’s own settings and names them', async () => {
  const streamer = await newStreamerWith('red')
  const friend = await newStreamer()
  post.file = path.join(streamer.vts.folder, 'panel.zip')
  // Another test may have left the name of a single row here.
  chosen = ''
  await switchTo(streamer).panel.exportControlPanelShare()
  await switchTo(friend).panel.importControlPanelShare()
  expect(bridge.journal.at(-1)).not.toContain('Kept')

  const { cameraStoreInstance: cameras } = await import('../cameras/camera-store.ts')
  // The friend is the current streamer here, so these changes are made to the imported copies and
  // not to the originals.
  cameras.updateCamera(cameras.getCameras()[0]?.id ?? '', { size: -20 })
  await run('cp-co-save-custom', { id: 'custom_red', preset: { name: 'Glow', on: true, base_value: 9 } })
  const { setLoadSettings } = await import('../items/load-settings.ts')
  setLoadSettings('hat.png', { size: 0.9 })
  await friend.launcher.panel.exportControlPanelShare()
  await switchTo(streamer).panel.importControlPanelShare()
  // The lookaheads accept the three names in any order, but all on the same line, since a dot
  // doesn't match a line break.
  expect(bridge.journal.at(-1)).toMatch(/\nKept as you have them: (?=.*Close)(?=.*Glow)(?=.*hat)/)
}, 60_000)
