/*
 * Makes three preset packages as zip files. A temporary folder is first filled as a sample
 * installation, and `draftsIn` then describes the packages with paths of files in it. Each draft
 * passes through `requestFor` and the `exportRequest` schema to the exporter, which writes into
 * the caller's folder. The paths in the drafts hold only until the temporary folder is removed, so
 * exporting must end before that.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import * as v from 'valibot'
import { exportPackage, exportRequest } from '../../../backend/packages/export.ts'
import { type Installation, installationAt } from '../../../backend/vts/installation.ts'
import { makeSampleFolder } from '../../vts/sample-folder.ts'
import { defaultSettings } from '../../vts/settings.ts'
import { sceneStep } from './item-scene.ts'
import { type AssetDraft, type PackageDraft, requestFor, type StepDraft } from './package-draft.ts'
import { writeSnowScene } from './snow-scene.ts'
import { tune } from './tune.ts'

export interface SamplePackage {
  readonly packageId: string
  readonly version: string
  readonly title: string
  /**
   * Path of the zip in the caller's folder. `Releases` offers it under its base name, so package
   * `stage_shows` becomes `stage_shows.zip`.
   */
  readonly file: string
}

/**
 * Creates sample packages of live presets in a folder, from the sample items and backgrounds. Uses the launcher's own
 * exporter.
 */
export async function makeSamplePackages(folder: string): Promise<readonly SamplePackage[]> {
  const studio = mkdtempSync(path.join(os.tmpdir(), 'preset-studio-'))
  try {
    makeSampleFolder(studio, 8001, defaultSettings)
    const made: SamplePackage[] = []
    for (const draft of await draftsIn(installationAt(studio))) {
      const file = path.join(folder, `${draft.packageId}.zip`)
      const { skippedAssets } = await exportPackage(v.parse(exportRequest, requestFor(draft, studio, file)), () => {})
      // An incomplete package fails here with the list of skipped files, rather than later in a
      // test that misses one of them.
      if (skippedAssets.length > 0) throw new Error(`A sample is incomplete: ${JSON.stringify(skippedAssets)}`)
      made.push({ packageId: draft.packageId, version: draft.version, title: draft.title, file })
    }
    return made
  } finally {
    // Runs after a failure too. The finished zips are in `folder`, so they stay.
    rmSync(studio, { recursive: true })
  }
}

/**
 * Describes the packages, and also writes the music and the snow scene into the installation,
 * because the drafts refer to files on the disk.
 */
async function draftsIn(installation: Installation): Promise<readonly PackageDraft[]> {
  const { items, backgrounds, effects } = installation
  const item = (name: string, from: number, load = {}) =>
    step('items', 'item', name, fileAsset('items', path.join(items, name), { load }), from)
  // The target is the name without its extension, `night city` for `night city.png`, while an item
  // keeps the full file name as its target.
  const background = (name: string, from: number, encrypted = false) => {
    const asset = { ...fileAsset('backgrounds', path.join(backgrounds, name)), encrypted }
    return step('backgrounds', 'background', path.parse(name).name, asset, from)
  }
  const glow = (from: number) =>
    step('postfx', 'postfx', 'Dreamy glow', fileAsset('effects', path.join(effects, 'Dreamy glow.effects.json')), from)
  // The title is also the file name, so two pieces with the same title would overwrite each other.
  const music = (title: string, notes: string, beatsPerMinute: number) => {
    const file = path.join(installation.folder, `${title}.wav`)
    writeFileSync(file, tune(notes, beatsPerMinute))
    return fileAsset('audio', file)
  }
  const table = await sceneStep(installation, 'Tea_Time', 1)
  // The argument is evaluated first, so the scene file is on the disk before `sceneStep` gets its
  // key.
  const snow = await sceneStep(installation, writeSnowScene(installation), 1)
  // `stage_shows` must stay first: `Releases` takes the file servers' manifest from the first
  // sample, and its file servers send `stage_shows.zip` by name.
  return [
    {
      packageId: 'stage_shows',
      version: '1.2.0',
      title: 'Stage shows',
      presets: [
        {
          id: 'night_concert',
          title: 'Night concert',
          folderName: 'Stage',
          note: 'A song above the roofs: lights, a guitar and sparks.',
          steps: [
            background('night city.png', 0),
            glow(1),
            camera('official:half_body', 'Half body', { positionY: -0.4, size: -20 }, 2),
            item('guitar.png', 3, { positionX: -0.5, positionY: -0.3, size: 0.35 }),
            item('mic.png', 4, { positionX: 0.4, positionY: -0.4, size: 0.3 }),
          ],
          music: music('night concert', 'a4 c5 e5 a5 g4 b4 d5 g5 f4 a4 c5 f5 e4 g#4 b4 e5 a4 - a4 -', 150),
        },
        {
          id: 'beach_afternoon',
          title: 'Beach afternoon',
          folderName: 'Stage',
          note: '',
          steps: [background('beach.png', 0), item('umbrella.png', 1), item('balloon-float.gif', 2)],
          music: music('beach afternoon', 'c5 e5 g5 e5 f5 a5 g5 - c5 e5 g5 e5 d5 b4 c5 -', 120),
        },
      ],
    },
    {
      packageId: 'tea_time',
      version: '1.0.0',
      title: '午后茶会',
      presets: [
        {
          id: 'tea_time',
          title: '午后茶会·桌面与点心完整布置',
          folderName: '聊天',
          note: '茶杯、面包和盆栽会一起出现。',
          steps: [background('evening room.png', 0), table.step],
          further: table.files,
          music: music('tea time', 'g4 b4 d5 b4 a4 c5 e5 c5 g4 b4 d5 b4 d4 f#4 g4 -', 90),
        },
      ],
    },
    {
      packageId: 'winter_lights',
      version: '0.9.1',
      title: 'Winter lights',
      presets: [
        {
          id: 'winter_lights',
          title: 'Winter lights',
          folderName: 'Seasons',
          note: 'The background is protected: it stays encrypted on the disk.',
          steps: [background('snowy night.webm', 0, true), item('wand.png', 1), snow.step],
          further: snow.files,
          music: music('winter lights', 'e5 b4 e5 g5 f#5 d5 f#5 a5 g5 e5 b4 - e5 -', 100),
        },
      ],
    },
  ]
}

function step(moduleId: string, type: string, targetId: string, asset: AssetDraft, from: number): StepDraft {
  return { moduleId, type, targetId, asset, from }
}

function fileAsset(domain: string, file: string, configData?: object): AssetDraft {
  const name = path.basename(file)
  // Each run of characters other than a-z and digits becomes one underscore: `night city.png`
  // gives `backgrounds_night_city_png`. Names that differ only in such characters get the same ID
  // within a domain.
  const assetId = `${domain}_${name.toLowerCase().replace(/[^a-z\d]+/g, '_')}`
  return { assetId, domain, title: path.parse(name).name, file, ...(configData && { configData: { ...configData } }) }
}

/**
 * A camera has no file; its asset consists of settings alone. The ID cannot keep the colon, so
 * `official:half_body` becomes `official_half_body`, and `meta` keeps the key as it was.
 */
function camera(key: string, name: string, place: object, from: number): StepDraft {
  const id = key.replace(':', '_')
  const meta = { source: 'official_live_preset', officialCameraKey: key }
  // `place` comes after the zeros and replaces them: half body gets `positionY` -0.4 and `size`
  // -20, and the rest stays 0. `meta` comes last, so `place` cannot change it.
  const configData = { id, name, positionX: 0, positionY: 0, rotation: 0, size: 0, timeInSeconds: 0.5, ...place, meta }
  const asset = { assetId: `cameras_${id}`, domain: 'cameras', title: name, configData }
  return { moduleId: 'cameras', type: 'camera', targetId: id, asset, from }
}
