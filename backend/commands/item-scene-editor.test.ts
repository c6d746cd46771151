/*
 * Opens and saves item scenes through the panel commands, in the folder of a simulated VTube
 * Studio that is not running, and compares the scene files before and after. One simulator serves
 * all tests, so files that a test changes stay changed for the next.
 */
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type SimulatedVts, startSimulatedVts } from '../../simulators/vts/index.ts'
import { CommandArguments } from '../arguments.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { type CommandName, commands } from './index.ts'
import type { SceneLayers } from './item-scene-editor.ts'

let vts: SimulatedVts
let removeData: () => void
beforeAll(async () => {
  removeData = useOwnApplicationData()
  vts = await startSimulatedVts({ running: false })
})
afterAll(async () => {
  await vts.stop()
  removeData()
})

const sceneFile = (name: string) => path.join(vts.folders.itemScenes, `${name}.itemscene.json`)
async function run(name: CommandName, record: object) {
  const args = new CommandArguments({ vts: vts.folder, mount: 'O', opts_json: record })
  const command = await commands[name]()
  return command({ args, progress: () => {}, log: () => {} })
}
const open = async (sceneKey: string) => (await run('cp-get-item-scene-editor', { sceneKey })) as unknown as SceneLayers

test('changed layers reach the file, all else in it stays; what VTube Studio saved meanwhile wins', async () => {
  const scene = await open('Karaoke')
  expect(scene).toMatchObject({ sceneName: 'Karaoke', items: [{ name: 'mic.png', pinned: true, order: 4 }, {}] })
  const before = JSON.parse(readFileSync(sceneFile('Karaoke'), 'utf8'))
  // The editor gives out pinned but takes unpinFromModel, so an unchanged layer has to send the
  // opposite: the pinned mic.png goes back with false.
  const [mic, sparkle] = scene.items.map(({ pinned, ...layer }) => ({ ...layer, unpinFromModel: !pinned }))
  const save = (...items: object[]) =>
    run('cp-save-item-scene-editor', { sceneKey: 'Karaoke', expectedSha256: scene.sourceSha256, items })
  // An unchanged save leaves the file alone, which is why the same digest is still accepted by the
  // next one.
  expect(await save({ ...mic }, { ...sparkle })).toEqual({ success: true, changed: false })
  const edit = { ...mic, positionX: 5000, size: 80, order: -30, locked: true, unpinFromModel: true }
  // The second edit has a key that does not belong to the layer at its index. It is passed over,
  // while the first one is written.
  expect(await save(edit, { ...sparkle, itemKey: 'another item', order: 9 })).toEqual({ success: true, changed: true })

  const after = JSON.parse(readFileSync(sceneFile('Karaoke'), 'utf8'))
  const { Position } = before.Items[0]
  const changed = { Position: { ...Position, x: 5000 }, Size: 80, Order: -30, IsLocked: true, IsPinned: false }
  expect(after.Items[0]).toMatchObject({ ...changed, PinnedTo: '', ItemFileName: 'mic.png' })
  // Apart from the first layer the whole scene must be equal, including members that the editor
  // does not know.
  expect({ ...after, Items: after.Items.slice(1) }).toEqual({ ...before, Items: before.Items.slice(1) })
  // The digest is from the first reading, and the save above has changed the file since.
  expect(await save(edit)).toMatchObject({ success: false, code: 'ITEM_SCENE_CHANGED' })
})

test.each([
  ['missing', 'ITEM_SCENE_NOT_FOUND'],
  ['../Effects/x', 'ITEM_SCENE_NOT_FOUND'],
  ['linked', 'ITEM_SCENE_REPARSE_REFUSED'],
])('the scene "%s" is refused with %s', async (sceneKey, code) => {
  const elsewhere = path.join(vts.folder, 'elsewhere.json')
  writeFileSync(elsewhere, '{}')
  if (sceneKey === 'linked') symlinkSync(elsewhere, sceneFile('linked'))
  expect(await run('cp-get-item-scene-editor', { sceneKey })).toMatchObject({ success: false, code })
  // No digest is sent, yet the code tells of the path, since the path is checked before any
  // content.
  expect(await run('cp-save-item-scene-editor', { sceneKey, items: [] })).toMatchObject({ success: false, code })
})
