/*
 * Runs the control panel's asset commands against the folders of a simulated VTube Studio and
 * checks both their answers and the files on disk. Each test calls a command by name through
 * `run`, mostly after placing source files in a downloads folder with `download` or `archive`. The
 * simulated folders and the application data are set up once and shared by all tests, so files
 * that one test leaves are there for the next ones. A test that moves a folder away or shows
 * protected assets therefore has to restore the former state before it ends.
 */
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { UnknownRecord } from '../../shared/records.ts'
import type { AnyAnswer } from '../../shared/results.ts'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { nameFromBytes } from '../archives/file-names.ts'
import { CommandArguments } from '../arguments.ts'
import { areFrames } from '../assets/staging.ts'
import { hideProtectedAssets, showProtectedAssets } from '../protected/projection.ts'
import { sealedPayload } from '../protected/sealed-payload.ts'
import { forgetRuntime, type RuntimeRecord, saveRuntime } from '../runtime/record.ts'
import { cardImageOf } from '../vts/card-image.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { inky } from '../vts/fixtures/sample-models.ts'
import { type CommandName, commands } from './index.ts'

let vts: SimulatedVts
let removeData: () => void
let downloads: string

// The application data is redirected before anything else, so that nothing started later can write
// to the user's own. The simulated VTube Studio isn't running, as these tests only need its
// folders.
beforeAll(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts({ running: false })
  downloads = path.join(vts.folder, 'Downloads')
  mkdirSync(downloads)
})
afterAll(async () => {
  await vts.stop()
  removeData()
})

/**
 * Calls a command as the panel would: plain values go in as separate arguments, a structured
 * `record` as `opts_json`. An empty result becomes an error here, so that tests can read fields of
 * the answer without checking for it.
 */
async function run(
  name: CommandName,
  items: Readonly<Record<string, string>>,
  record?: UnknownRecord,
): Promise<AnyAnswer> {
  const args = new CommandArguments({ ...items, vts: vts.folder, mount: 'O', opts_json: record })
  const command = await commands[name]()
  const result = await command({ args, progress: () => {}, log: () => {} })
  if (!result) throw new Error(`${name} gave no result`)
  return result
}
/**
 * A source is either a bare path, as for a file that the user picks, or an object with a path and
 * options such as `target_name` and `collision_key`, as for a file of a package.
 */
const importFrom = (domain: string, ...source_paths: readonly unknown[]) =>
  run('cp-import-assets', {}, { domain, source_paths })

const inFolder = (folder: keyof SimulatedVts['folders'], ...names: string[]) => path.join(vts.folders[folder], ...names)
const picture = (name: string) => readFileSync(inFolder('items', name))
/**
 * The name may contain folders, as in `same/mug.png`, which lets two sources have the same file
 * name. A second call with the same name overwrites the first file.
 */
function download(name: string, content: string | Uint8Array): string {
  const file = path.join(downloads, name)
  mkdirSync(path.dirname(file), { recursive: true })
  writeFileSync(file, content)
  return file
}
/**
 * Text and bytes both go through Buffer.from, since zipSync takes only bytes as the content of a
 * file.
 */
const archive = (name: string, files: Readonly<Record<string, string | Uint8Array>>) =>
  download(name, zipSync(Object.fromEntries(Object.entries(files).map(([file, text]) => [file, Buffer.from(text)]))))

describe('files of the panel', () => {
  test('an animation gives its frames in order, a copy the next free number', async () => {
    const { frames } = await run('cp-get-item-anim-frames', { item_file_name: 'sparkle' })
    const files = readdirSync(inFolder('items', 'sparkle')).sort()
    expect(frames).toEqual(files.map(file => `data:image/png;base64,${picture(`sparkle/${file}`).toString('base64')}`))

    // Copying a copy counts on from its number: `mug_copy_1.png` gives `mug_copy_2.png`, not
    // `mug_copy_1_copy_1.png`. A folder gets the same ending and keeps all its frames.
    const copy = (item_file_name: string) => run('cp-copy-item-asset', { item_file_name })
    expect(await copy('mug.png')).toEqual({ success: true, newFileName: 'mug_copy_1.png' })
    expect(await copy('mug_copy_1.png')).toEqual({ success: true, newFileName: 'mug_copy_2.png' })
    expect(await copy('Crown')).toEqual({ success: true, newFileName: 'Crown_copy_1' })
    expect(readdirSync(inFolder('items', 'Crown_copy_1'))).toEqual(readdirSync(inFolder('items', 'Crown')))
  })

  test('no list holds a picture that would fill the memory of the page', async () => {
    const bomb = picture('mug.png')
    // In a PNG file the width stands at byte 16 and the height at byte 20, after the signature and
    // the head of the first chunk. The file stays small, but 23,000 × 23,000 pixels at 4 bytes
    // each would take about 2.1 GB once decoded.
    bomb.writeUInt32BE(23_000, 16)
    bomb.writeUInt32BE(23_000, 20)
    const file = inFolder('items', 'sparkle', 'sparkle_0.png')
    writeFileSync(file, bomb)
    expect(await cardImageOf(file)).toEqual({})
    const { frames } = await run('cp-get-item-anim-frames', { item_file_name: 'sparkle' })
    // The oversized frame is left out and the others still arrive, so one bad picture doesn't cost
    // the user the whole animation.
    expect(frames).toHaveLength(readdirSync(inFolder('items', 'sparkle')).length - 1)
    rmSync(file)
  })

  test('a protected asset gets no copy that could be shared', async () => {
    const state = path.join(String(process.env.APPDATA), 'TavrinLauncher')
    const runtime = { vtsFolder: vts.folder, letter: 'O', mode: 'slow', session: 'first', models: [] }
    const sealed = { items: 'cape.png', effects: 'Starlight.effects.json' }
    // Places one sealed file for each kind of asset where the launcher keeps protected ones. The
    // content is just `{}`, because the test is about copying and never opens the assets.
    for (const [domain, name] of Object.entries(sealed)) {
      const file = path.join(state, 'protected_assets', domain, `${name}.sealed`)
      mkdirSync(path.dirname(file), { recursive: true })
      writeFileSync(file, Buffer.concat([...sealedPayload(download(name, '{}'), false)]))
    }
    await saveRuntime(runtime as unknown as RuntimeRecord)
    await showProtectedAssets(runtime as unknown as RuntimeRecord)
    const before = [readdirSync(vts.folders.items), readdirSync(vts.folders.effects)]
    // Makes sure that both assets really are visible in the folders. Otherwise the copies below
    // could fail merely because there is nothing to copy.
    expect(before).toEqual([expect.arrayContaining(['cape.png']), expect.arrayContaining(['Starlight.effects.json'])])
    const refusal = { success: false, error_en: 'This asset is protected and cannot be copied' }
    expect(await run('cp-copy-item-asset', { item_file_name: 'cape.png' })).toMatchObject(refusal)
    const preset = { pp_preset_name: 'Starlight', pp_new_name: 'Mine' }
    expect(await run('cp-copy-pp-preset', preset)).toMatchObject(refusal)
    expect([readdirSync(vts.folders.items), readdirSync(vts.folders.effects)]).toEqual(before)
    // Takes the protected files out of the shared folders again and drops the saved runtime, so
    // that later tests don't run as if protected assets were still shown.
    await hideProtectedAssets(runtime as unknown as RuntimeRecord)
    await forgetRuntime('O')
    rmSync(path.join(state, 'protected_assets'), { recursive: true })
  })

  test('a video gets a page; one that the user has changed is left alone', async () => {
    // The replacement turns the name into `it's 100% &b&.webm`, which has an apostrophe, spaces, a
    // percent sign and ampersands. Each of them needs care in an address or in HTML.
    cpSync(inFolder('items', 'confetti.webm'), inFolder('items', "it's 100% <b>.webm".replace(/[<>]/g, '&')))
    const make = (sourceFileName: string) => run('cp-generate-video-html', {}, { sourceFileName })
    expect(await make("it's 100% &b&.webm")).toEqual({ success: true, htmlFileName: "it's 100% &b&.html" })
    const page = readFileSync(inFolder('items', "it's 100% &b&.html"), 'utf8')
    // The same name is written in two ways: percent-encoded in the address, where a bare `%` would
    // start an escape, and with character references in the title, where `&` would start one.
    expect(page).toContain('src="it%27s%20100%25%20%26b%26.webm"')
    expect(page).toContain('<title>it&#39;s 100% &#38;b&#38;.webm</title>')

    // The second call finds the page of the first one unchanged and may succeed. Only after the
    // page has other content does the command refuse, with a code of its own, and leave the file
    // as it is.
    expect(await make('confetti.webm')).toMatchObject({ success: true })
    expect(await make('confetti.webm')).toMatchObject({ success: true })
    writeFileSync(inFolder('items', 'confetti.html'), 'my own')
    expect(await make('confetti.webm')).toMatchObject({ success: false, code: 'VIDEO_HTML_TARGET_EXISTS' })
    expect(readFileSync(inFolder('items', 'confetti.html'), 'utf8')).toBe('my own')
  })

  test('effect presets are copied and deleted by name', async () => {
    const copy = { pp_preset_name: 'Dreamy glow', pp_new_name: 'Dreamy glow - copy' }
    expect(await run('cp-copy-pp-preset', copy)).toEqual({ success: true, fileName: 'Dreamy glow - copy.effects.json' })
    // The preset's name stands in two places, the file name and `PresetName` inside, and a copy
    // has to change both. Copying once more to the same name fails, as the target now exists.
    const file = inFolder('effects', 'Dreamy glow - copy.effects.json')
    expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject({ PresetName: 'Dreamy glow - copy' })
    expect(await run('cp-copy-pp-preset', copy)).toMatchObject({ success: false })
    expect(await run('cp-delete-pp-preset', { pp_preset_name: 'Dreamy glow - copy' })).toEqual({ success: true })
    expect(existsSync(file)).toBe(false)
  })

  test('a background is deleted by its name, but not when two files have it', async () => {
    // `twin.png` and `twin.jpg` are both called `twin` without their endings. The command can't
    // tell which one is meant, so it has to delete neither.
    cpSync(inFolder('backgrounds', 'beach.png'), inFolder('backgrounds', 'twin.png'))
    cpSync(inFolder('backgrounds', 'beach.png'), inFolder('backgrounds', 'twin.jpg'))
    expect(await run('cp-delete-bg-asset', { bg_name: 'twin' })).toMatchObject({ success: false })
    expect(await run('cp-delete-bg-asset', { bg_name: 'night city' })).toEqual({ success: true })
    expect(readdirSync(vts.folders.backgrounds)).toEqual(expect.arrayContaining(['beach.png', 'twin.jpg', 'twin.png']))
    expect(existsSync(inFolder('backgrounds', 'night city.png'))).toBe(false)
  })

  // Names that lead out of the command's own folder, with both kinds of slash. Files such as
  // `beach.png` and `mug.png` do exist, so a name that got through would have something to act on.
  test.each<[CommandName, Record<string, string>]>([
    ['cp-get-item-anim-frames', { item_file_name: '../Backgrounds' }],
    ['cp-copy-item-asset', { item_file_name: '../Backgrounds/beach.png' }],
    ['cp-copy-item-asset', { item_file_name: '..\\Backgrounds\\beach.png' }],
    ['cp-delete-pp-preset', { pp_preset_name: '../Effects/Warm evening' }],
    ['cp-copy-pp-preset', { pp_preset_name: 'Warm evening', pp_new_name: '../Items/x' }],
    ['cp-delete-bg-asset', { bg_name: '../Items/mug' }],
  ])('%s refuses %j', async (name, items) => {
    // Lists the parent folder with everything below it, because a stray copy or deletion would
    // show up in a neighbouring folder and not in the one that the command works on.
    const assets = path.dirname(vts.folders.items)
    const before = readdirSync(assets, { recursive: true })
    expect(await run(name, items)).toMatchObject({ success: false })
    expect(readdirSync(assets, { recursive: true })).toEqual(before)
  })
})

describe('a folder that is a link to a disk that is away', () => {
  test.each<[CommandName, keyof SimulatedVts['folders'], Record<string, string>]>([
    ['cp-copy-item-asset', 'items', { item_file_name: 'mug.png' }],
    ['cp-copy-pp-preset', 'effects', { pp_preset_name: 'Dreamy glow', pp_new_name: 'Warm evening' }],
    ['cp-delete-pp-preset', 'effects', { pp_preset_name: 'Dreamy glow' }],
    ['cp-delete-bg-asset', 'backgrounds', { bg_name: 'beach' }],
  ])('%s says so', async (name, folder, items) => {
    // `cannotBeOpened` is declared further down. That works because test bodies run only after the
    // whole describe callback has finished.
    expect(await whileAway(folder, () => run(name, items))).toMatchObject({ success: false, error_en: cannotBeOpened })
  })

  test.each(['items', 'backgrounds', 'effects'] as const)('nothing is imported into %s', async folder => {
    // Takes the first entry with a dot in its name, which skips folders such as `sparkle`. The
    // source is copied to the downloads before the folder goes away, as it couldn't be read
    // afterwards.
    const source = inFolder(folder, readdirSync(vts.folders[folder]).find(name => name.includes('.')) ?? '')
    const copy = download(path.basename(source), readFileSync(source))
    const answer = await whileAway(folder, () => importFrom(folder, { path: copy, collision_key: 'away' }))
    expect(answer).toMatchObject({ success: false, importedCount: 0, error_en: cannotBeOpened })
    // The same import with the same key succeeds once the folder is back, so the failed attempt
    // must not have left a record that blocks or misleads the next one.
    expect(await importFrom(folder, { path: copy, collision_key: 'away' })).toMatchObject({ success: true })
  })

  test('when all of VTube Studio is away, the user learns which folder to connect', async () => {
    renameSync(vts.folder, `${vts.folder} away`)
    const answer = await run('cp-delete-bg-asset', { bg_name: 'beach' })
    // Moves the folder back before checking the answer. If the check came first and failed, all
    // later tests would miss the folder.
    renameSync(`${vts.folder} away`, vts.folder)
    expect(answer).toMatchObject({ success: false, error_en: expect.stringContaining('Connect its disk') })
  })

  const cannotBeOpened = expect.stringContaining('cannot be opened now. Its disk may not be connected')

  // Replaces a folder with a link whose target doesn't exist while `act` runs. The name is then
  // still there but can't be opened, which a command must not take for an empty or missing folder.
  async function whileAway<Result>(folder: keyof SimulatedVts['folders'], act: () => Promise<Result>): Promise<Result> {
    const place = vts.folders[folder]
    renameSync(place, `${place} away`)
    symlinkSync(path.join(vts.folder, 'no such disk'), place)
    try {
      // The await is needed: without it, the finally block would put the folder back while the
      // command is still at work.
      return await act()
    } finally {
      // Removes just the link. The real folder waits under its other name and can take its place
      // again only when the link is gone.
      rmSync(place)
      renameSync(`${place} away`, place)
    }
  }
})

describe('import', () => {
  test('files of the user are never replaced: others get a name of their own, the same each time for a package', async () => {
    // Has the name of a file that is already among the items but other content, so it conflicts
    // without being a duplicate.
    const mug = download('mug.png', 'another mug')
    expect(await importFrom('items', mug)).toMatchObject({
      success: true,
      importedCount: 1,
      results: [{ source_path: mug, fileName: 'mug_2.png', collisionRenamed: true, requestedName: 'mug.png' }],
    })
    const packaged = {
      path: mug,
      target_name: 'mug.png',
      overwrite: false,
      rename_on_conflict: true,
      collision_key: 'a:b',
    }
    // The second import starts only when the first is done. It has to give the same file name
    // again, since `collision_key` ties the file to the package; otherwise each installation would
    // add another copy.
    const [first, second] = [await importFrom('items', packaged), await importFrom('items', packaged)]
    expect(first).toMatchObject({ success: true, results: [{ collisionRenamed: true, requestedName: 'mug.png' }] })
    expect(second).toMatchObject(first)
    expect(picture('mug.png').toString()).not.toBe('another mug')
    // With renaming switched off, a conflict is an error and not a reason to overwrite. The next
    // line shows that a target name can't contain a path either.
    expect(await importFrom('items', { path: mug, rename_on_conflict: false })).toMatchObject({ success: false })
    expect(await importFrom('items', { path: mug, target_name: '../new.png' })).toMatchObject({ success: false })
    // The content equals that of the existing `mug.png`, so the answer names this file and no
    // `mug_…` copy is needed.
    const same = download('same/mug.png', picture('mug.png'))
    expect(await importFrom('items', same)).toMatchObject({ results: [{ fileName: 'mug.png' }] })
  })

  test("the user's changes to an effect preset of a package stay, and its updates leave nothing else behind", async () => {
    // This file belongs to the user and occupies the plain name, so the package's preset gets a
    // name that starts with `dusk_`. `install` looks only at such names and so leaves this one
    // out.
    writeFileSync(inFolder('effects', 'dusk.effects.json'), '{}')
    const preset = (text: string) => JSON.stringify({ text })
    const install = async (version: string) => {
      const file = download('packaged/dusk.effects.json', preset(version))
      const answer = await importFrom('effects', { path: file, target_name: 'dusk', collision_key: 'a:dusk' })
      const [{ targetPath = '' } = {}] = answer.results as readonly { readonly targetPath?: string }[]
      const names = readdirSync(vts.folders.effects).filter(name => name.startsWith('dusk_'))
      const texts = names.map(name => JSON.parse(readFileSync(inFolder('effects', name), 'utf8')).text)
      return { targetPath, texts: texts.sort() }
    }
    const { targetPath } = await install('first')
    expect(await install('second')).toEqual({ targetPath, texts: ['second'] })
    // From here on the installed file differs from what the package brought. The next installation
    // has to keep this text under another name and put its own version at the same `targetPath`,
    // as other places may refer to that path.
    writeFileSync(targetPath, preset('changed by the user'))
    expect(await install('second')).toEqual({ targetPath, texts: ['changed by the user', 'second'] })
    writeFileSync(targetPath, preset('changed again'))
    // The user has changed the file twice and the package has moved on once. Both changed texts
    // survive, but `second` is gone, because the user never had an own version of it in the end.
    expect(await install('third')).toEqual({
      targetPath,
      texts: ['changed again', 'changed by the user', 'third'],
    })
  })

  test('an update takes the place of the version before it, also when the package has renamed the file', async () => {
    // The source file's name varies between calls, while `target_name` and `collision_key` stay
    // the same. Returns the contents of all items whose names start with `bow`, so a version left
    // behind would appear as a further entry.
    const install = async (file: string, content: string) => {
      const packaged = { path: download(file, content), target_name: 'bow.png', collision_key: 'a:bow' }
      expect(await importFrom('items', packaged)).toMatchObject({ success: true })
      const names = readdirSync(vts.folders.items).filter(name => name.startsWith('bow'))
      return names.map(name => readFileSync(inFolder('items', name), 'utf8'))
    }
    expect(await install('packaged/bow.png', 'first')).toEqual(['first'])
    expect(await install('packaged/bow.png', 'second')).toEqual(['second'])
    expect(await install('packaged/bow 3.png', 'third')).toEqual(['third'])
    // After this the file no longer holds what the package installed, so it counts as the user's.
    // `fourth` has to go beside it, and `fifth` then replaces `fourth` but not the drawing.
    writeFileSync(inFolder('items', 'bow.png'), 'drawn over by the user')
    expect((await install('packaged/bow 4.png', 'fourth')).sort()).toEqual(['drawn over by the user', 'fourth'])
    expect((await install('packaged/bow 5.png', 'fifth')).sort()).toEqual(['drawn over by the user', 'fifth'])
  })

  test("an update leaves the user's own file, although it had the content of the version before", async () => {
    // The first import finds equal content and needs no new file, yet this must not make the file
    // the package's. So `second` goes beside it, `third` replaces `second`, and `first` and
    // `third` remain.
    writeFileSync(inFolder('items', 'tie.png'), 'first')
    for (const version of ['first', 'second', 'third']) {
      const packaged = { path: download('tie.png', version), target_name: 'tie.png', collision_key: 'a:tie' }
      expect(await importFrom('items', packaged)).toMatchObject({ success: true })
    }
    const names = readdirSync(vts.folders.items).filter(name => name.startsWith('tie'))
    expect(names.map(name => readFileSync(inFolder('items', name), 'utf8')).sort()).toEqual(['first', 'third'])
  })

  test('backgrounds differ by more than their ending, effect presets carry their new name inside', async () => {
    // `beach.png` is already there, and neither the capital letter nor the other ending makes this
    // name distinct enough. It becomes `Beach_2`, and the ending `.JPEG` is written as `.jpg`.
    const beach = download('Beach.JPEG', 'a photo')
    expect(await importFrom('backgrounds', beach)).toMatchObject({
      results: [{ fileName: 'Beach_2.jpg', installedResourceId: 'Beach_2' }],
    })
    const effect = download('glow.effects.json', JSON.stringify({ PresetName: 'glow', EffectConfigs: [] }))
    expect(await importFrom('effects', { path: effect, target_name: 'tvr_glow' })).toMatchObject({
      results: [{ fileName: 'tvr_glow.effects.json', installedResourceId: 'tvr_glow' }],
    })
    expect(JSON.parse(readFileSync(inFolder('effects', 'tvr_glow.effects.json'), 'utf8')).PresetName).toBe('tvr_glow')
    // One file has the wrong ending, the other has a fitting one but broken JSON. Neither stops
    // the good preset after them, and the answer's main error is that of the first failure.
    const wrong = [download('notes.txt', 'x'), download('broken.json', '{')]
    expect(await importFrom('effects', ...wrong, effect)).toMatchObject({
      success: false,
      partialSuccess: true,
      importedCount: 1,
      failedCount: 2,
      error_en: 'Files of this kind cannot be used here',
      failed: [{ error_en: 'Files of this kind cannot be used here' }, {}],
    })
  })

  test('an archive of items gives single pictures, animations and Live2D items', async () => {
    // Makes four items: two single pictures, the numbered frames in `stars` as one animation, and
    // `Wings` as a folder with a Live2D model. The macOS entry and the readme are passed over
    // without counting as failures.
    const pack = archive('pack.zip', {
      'My pack/hat.png': picture('mug.png'),
      'My pack/scarf.png': picture('fan.png'),
      'My pack/stars/star_01.png': picture('mug.png'),
      'My pack/stars/star_02.png': picture('fan.png'),
      'My pack/Wings/wings.model3.json': '{}',
      'My pack/Wings/textures/t.png': picture('fan.png'),
      '__MACOSX/My pack/._hat.png': 'x',
      'My pack/readme.txt': 'hello',
    })
    expect(await importFrom('items', pack)).toMatchObject({ success: true, importedCount: 4 })
    expect(readdirSync(vts.folders.items)).toEqual(expect.arrayContaining(['hat.png', 'scarf.png', 'stars', 'Wings']))
  })

  test('an animation that came encrypted becomes a folder again', async () => {
    const pack = archive('glitter.zip', {
      'glitter/g_01.png': picture('mug.png'),
      'glitter/g_02.png': picture('fan.png'),
    })
    // The sealed file is named differently from the item, so the folder's name has to come from
    // `target_name`, and its frames from the archive inside.
    const sealed = download('items_glitter.zip', Buffer.concat([...sealedPayload(pack, true)]))
    const packaged = { path: sealed, target_name: 'glitter', collision_key: 'a:glitter' }
    expect(await importFrom('items', packaged)).toMatchObject({ success: true, results: [{ fileName: 'glitter' }] })
    expect(readdirSync(inFolder('items', 'glitter')).sort()).toEqual(['g_01.png', 'g_02.png'])
  })

  test('a model gets an id of its own; one of a package replaces only what the package brought before', async () => {
    // Each call writes `fox.zip` anew, with the model folder's name and a version text as the only
    // differences. `version.txt` later tells which import a folder on disk comes from.
    const model = (name: string, version: string) =>
      archive('fox.zip', {
        [`${name}/fox.model3.json`]: '{}',
        [`${name}/fox.vtube.json`]: JSON.stringify({ ModelID: inky }),
        [`${name}/version.txt`]: version,
        [`${name}/licence.pdf`]: 'Do not sell',
      })
    const first = await importFrom('models', { path: model('Fox', '1'), overwrite: true, rename_on_conflict: false })
    expect(first).toMatchObject({ success: true, results: [{ fileName: 'Fox' }] })
    expect(existsSync(inFolder('models', 'Fox', 'licence.pdf'))).toBe(true)
    const { ModelID } = JSON.parse(readFileSync(inFolder('models', 'Fox', 'fox.vtube.json'), 'utf8'))
    // Asks for 32 lower-case hexadecimal digits that don't begin with `f0c5a11e`.
    expect(ModelID).toMatch(/^(?!f0c5a11e)[0-9a-f]{32}$/)

    // `Fox` came from an import, so `overwrite` may replace it. `Inky` below was there before, so
    // the same options skip it, and the answer reports that as a success with nothing imported.
    await importFrom('models', { path: model('Fox', '2'), overwrite: true, rename_on_conflict: false })
    expect(readFileSync(inFolder('models', 'Fox', 'version.txt'), 'utf8')).toBe('2')

    const kept = await importFrom('models', { path: model('Inky', '3'), overwrite: true, rename_on_conflict: false })
    expect(kept).toMatchObject({ success: true, importedCount: 0, results: [], skipped: [{ fileName: 'Inky' }] })
    expect(existsSync(inFolder('models', 'Inky', 'version.txt'))).toBe(false)
    // Without options the import doesn't skip the model but gives it the next free name, so both
    // stand side by side.
    expect(await importFrom('models', model('Inky', '4'))).toMatchObject({ results: [{ fileName: 'Inky_2' }] })
  })

  // The first three archives also hold a proper model file, so it is the other entry that gets
  // them refused, and the good part must not be unpacked either. `CON` is a reserved device name
  // on Windows.
  test.each([
    ['with a way out', { 'ok/a.model3.json': '{}', 'ok/../../../../evil.txt': 'x' }],
    ['with a full path', { 'ok/a.model3.json': '{}', '/tmp/evil.txt': 'x' }],
    ['with a device name', { 'ok/a.model3.json': '{}', 'ok/CON': 'x' }],
    ['without a model', { 'readme.txt': 'x' }],
  ])('an archive %s leaves nothing behind', async (_case, files) => {
    // The downloads are left out of the comparison because the test itself puts `evil.zip` there.
    const before = readdirSync(vts.folder, { recursive: true }).filter(name => !String(name).startsWith('Downloads'))
    expect(await importFrom('models', archive('evil.zip', files))).toMatchObject({ success: false, importedCount: 0 })
    const after = readdirSync(vts.folder, { recursive: true }).filter(name => !String(name).startsWith('Downloads'))
    expect(after).toEqual(before)
  })

  test.each([
    ['cp_bundle', 'SHARE_PACKAGE'],
    ['official_live_preset_package', undefined],
  ])('a package is not taken to pieces: %s', async (schema, code) => {
    // The package contains a model that could be imported alone, so the manifest has to be noticed
    // before the search for assets. Just one of the two kinds gets a code; the other is refused
    // with a message only.
    const content = { 'manifest.json': JSON.stringify({ schema }), 'assets/0/Fox/Fox.model3.json': '{}' }
    const file = archive(`${schema}.zip`, content)
    for (const domain of ['models', 'items']) {
      const answer = await importFrom(domain, file)
      expect(answer).toMatchObject({ success: false, importedCount: 0, failed: [{ source_path: file }] })
      expect((answer.failed as readonly UnknownRecord[])[0]?.code).toBe(code)
    }
  })

  test('an archive that says that it unpacks to terabytes is not tried', async () => {
    const file = archive('bomb.zip', { 'a.model3.json': 'x'.repeat(100) })
    const bytes = readFileSync(file)
    // Finds the entry in the archive's directory at the end, where the unpacked size stands 24
    // bytes in. The value written is 4,294,967,280 bytes, just below 4 GiB, though the real
    // content has 100 characters.
    const entry = bytes.lastIndexOf(Buffer.from([0x50, 0x4b, 0x01, 0x02]))
    bytes.writeUInt32LE(0xfffffff0, entry + 24)
    writeFileSync(file, bytes)
    // Adds an archive without entries and a file that is no archive. Each of the three has to be
    // reported as its own failure.
    const failed = await importFrom('models', file, archive('broken.zip', {}), download('text.zip', 'no archive'))
    expect(failed).toMatchObject({ success: false, failedCount: 3 })
  })

  // The first row's bytes cover only the beginning of its name, hence `startsWith`. In the last
  // row, `c3 a9` would also be a valid GB18030 pair, so UTF-8 has to take precedence.
  test.each([
    ['模型/贴图_00.png', 'gb18030 bytes', [0xc4, 0xa3, 0xd0, 0xcd, 0x2f, 0xcc, 0xf9, 0xcd, 0xbc]],
    ['モデル', 'Shift-JIS bytes', [0x83, 0x82, 0x83, 0x66, 0x83, 0x8b]],
    ['é.png', 'UTF-8 bytes without a mark', [0xc3, 0xa9, 0x2e, 0x70, 0x6e, 0x67]],
  ])('names like %s are read from %s', (name, _kind, bytes) => {
    expect(name.startsWith(nameFromBytes(Uint8Array.from(bytes)))).toBe(true)
  })

  // An animation needs at least two pictures with the same ending and numbered names. Other files
  // such as `notes.txt` don't count against it.
  test.each([
    [['a_1.png', 'a_2.png', 'notes.txt'], true],
    [['hat.png', 'scarf.png'], false],
    [['a_1.png'], false],
    [['a_1.png', 'a_2.jpg'], false],
  ])('%j as an animation: %s', (files, expected) => {
    expect(areFrames(files)).toBe(expected)
  })
})

test('overlay presets keep their order and what VTube Studio can take; built-in ones stay', async () => {
  const save = (record: UnknownRecord) => run('cp-co-save-custom', {}, record)
  // The empty id asks for a new preset. The values are tidied on the way: the name loses its
  // spaces, the smoothing of 90 is cut to 60, and the text `12` becomes a number.
  const { id } = await save({ id: '', preset: { name: ' Pink ', smoothing: 90, base_value: '12' } })
  expect(id).toMatch(/^custom_/)
  await run('cp-co-save-window', {}, { id: '', preset: { name: 'Game', is_static_color: false, window_name: 'Game' } })
  // The id exists already, so `preserveExisting` has to leave the preset alone. The list below
  // still shows `Pink` and not `Other`.
  await save({ id, preset: { name: 'Other' }, preserveExisting: true })
  const { all } = await run('cp-co-list-presets', {})
  expect(all).toMatchObject([
    { id: 'builtin_off', on: false },
    { id, name: 'Pink', smoothing: 60, base_value: 12, on: true, display: 1 },
    { id: expect.stringMatching(/^win_/), display: -1, window_name: 'Game' },
  ])
  expect(await run('cp-co-delete-custom', { preset_id: 'builtin_off' })).toMatchObject({ success: false })
  expect(await run('cp-co-delete-custom', { preset_id: String(id) })).toEqual({ success: true })
  expect((await run('cp-co-list-presets', {})).all).toHaveLength(2)

  const stored = path.join(String(process.env.APPDATA), 'TavrinLauncher', 'co_light_presets.json')
  // Imitates a file whose writing was cut short. Saving has to work all the same, and the
  // unreadable text is kept beside it rather than lost when the new list is written.
  writeFileSync(stored, '[{"id": "custom_')
  expect(await save({ id: '', preset: { name: 'New' } })).toMatchObject({ success: true })
  expect(readFileSync(`${stored}.corrupt.bak`, 'utf8')).toBe('[{"id": "custom_')
})
