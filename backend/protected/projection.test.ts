/*
 * Tests the showing and hiding of encrypted assets on real files in a temporary folder. A test
 * seals a file with `keep`, calls `showProtectedAssets` and `hideProtectedAssets`, then checks the
 * returned names, the Items folder and the warnings. The runtime is in slow mode, so assets arrive
 * as copies and are recognised by their stamps or content. Runtime record, encrypted files and
 * Items folder are shared and not reset between tests, so the order matters: later tests expect
 * files such as tie.png and belt.png from earlier ones.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, expect, test } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { takeWarnings } from '../notices.ts'
import type { RuntimeRecord } from '../runtime/record.ts'
import { hideProtectedAssets, showProtectedAssets } from './projection.ts'
import { sealedPayload } from './sealed-payload.ts'

const folder = mkdtempSync(path.join(os.tmpdir(), 'protected-assets-'))
process.env.APPDATA = path.join(folder, 'data')
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** Uses no virtual drive: the assets are copied into VTube Studio's folder, as on most Windows computers. */
const runtime = {
  vtsFolder: folder,
  letter: 'O',
  mode: 'slow',
  session: 'first',
  models: [] as unknown,
} as RuntimeRecord
const items = path.join(folder, 'VTube Studio_Data', 'StreamingAssets', 'Items')

/**
 * Seals the content under `name` as an item. The plain file stays outside Items, so it can't be
 * taken for a shown copy. With `isFolder`, the content must be a zip archive, since showing the
 * asset unpacks it.
 */
function keep(name: string, content: string | Uint8Array, isFolder = false): void {
  const file = path.join(folder, name)
  mkdirSync(path.dirname(sealedFile(name)), { recursive: true })
  writeFileSync(file, content)
  // `sealedPayload` reads the file only while it is iterated, so the plain file must be written
  // before this.
  writeFileSync(sealedFile(name), Buffer.concat([...sealedPayload(file, isFolder)]))
}

function sealedFile(name: string): string {
  return path.join(backendStateFolder(), 'protected_assets', 'items', `${name}.sealed`)
}

test("copies of a preparation that was ended in the middle are shown and taken away again, the user's files stay", async () => {
  keep('cape.png', 'a red cape')
  keep('hat.png', 'a hat')
  mkdirSync(items, { recursive: true })
  writeFileSync(path.join(items, 'cape.png'), 'a red cape')
  writeFileSync(path.join(items, 'hat.png'), 'a hat of my own')
  // Neither file is in the list of shown assets yet, so content decides: cape.png equals its
  // payload and is adopted as a leftover copy, while hat.png differs and counts as the user's own.
  expect((await showProtectedAssets(runtime)).map(({ fileName }) => fileName)).toEqual(['cape.png'])
  await hideProtectedAssets(runtime)
  expect(existsSync(path.join(items, 'cape.png'))).toBe(false)
  expect(readFileSync(path.join(items, 'hat.png'), 'utf8')).toBe('a hat of my own')
})

test('an asset whose new version is damaged stays as it was, and goes with the others', async () => {
  keep('mug.png', 'a mug')
  const shown = async () => (await showProtectedAssets(runtime)).map(({ fileName }) => fileName)
  expect(await shown()).toContain('mug.png')
  // Cutting off the end makes the asset look like a new version that can't be decrypted.
  // Decryption goes to a file beside the target, which is replaced only after success, so the old
  // copy survives and its earlier entry is kept.
  writeFileSync(sealedFile('mug.png'), readFileSync(sealedFile('mug.png')).subarray(0, -9))
  expect(await shown()).toContain('mug.png')
  expect(takeWarnings().warning_en).toContain('mug.png')
  expect(readFileSync(path.join(items, 'mug.png'), 'utf8')).toBe('a mug')
  await hideProtectedAssets(runtime)
  expect(existsSync(path.join(items, 'mug.png'))).toBe(false)
})

test('a copy goes with the others although a virus scanner has removed its encrypted file', async () => {
  keep('coat.png', 'a coat')
  await showProtectedAssets(runtime)
  rmSync(sealedFile('coat.png'))
  // This second call must carry coat.png over in the list although no encrypted file matches it.
  // Hiding works from that list alone.
  await showProtectedAssets(runtime)
  await hideProtectedAssets(runtime)
  expect(existsSync(path.join(items, 'coat.png'))).toBe(false)
})

test("a Live2D item goes with the others although VTube Studio has saved its settings in it, the user's own stays", async () => {
  const pet = zipSync({ 'pet.model3.json': Buffer.from('{}'), 'pet.png': Buffer.from('a pet') })
  for (const name of ['Bunny', 'Kitten']) keep(name, pet, true)
  const write = (file: string, content: string) => {
    mkdirSync(path.dirname(path.join(items, file)), { recursive: true })
    writeFileSync(path.join(items, file), content)
  }
  await showProtectedAssets(runtime)
  // The stamp of a folder consists of its device, inode and creation time, so a file added inside
  // doesn't stop its removal.
  write('Bunny/pet.vtube.json', '{}')
  // The new Kitten has the same name but another identity, so hiding must leave it alone.
  rmSync(path.join(items, 'Kitten'), { recursive: true })
  write('Kitten/pet.png', 'my own')
  await hideProtectedAssets(runtime)
  expect(readdirSync(items)).not.toContain('Bunny')

  // As a preparation leaves it that was ended in the middle
  write('Bunny/pet.png', 'a pet')
  // Hiding has emptied the stamps, so Bunny is now judged by content: pet.png matches the payload,
  // the `.vtube.json` file is ignored, and the missing model file is allowed.
  write('Bunny/pet.vtube.json', '{}')
  await showProtectedAssets(runtime)
  await hideProtectedAssets(runtime)
  expect(readdirSync(items)).not.toContain('Bunny')
  expect(readFileSync(path.join(items, 'Kitten', 'pet.png'), 'utf8')).toBe('my own')
  for (const name of ['Bunny', 'Kitten']) rmSync(sealedFile(name))
})

test('a stop that was ended after it took the assets away has deleted none of them', async () => {
  keep('tie.png', 'a tie')
  const shown = async () => (await showProtectedAssets(runtime)).map(({ fileName }) => fileName)
  await shown()
  await hideProtectedAssets(runtime)
  // Hiding empties the stamps in the list before it removes files. Entries without a stamp are
  // skipped here, so the missing tie.png doesn't pass for deleted by the user.
  expect(await shown()).toContain('tie.png')
  await hideProtectedAssets(runtime)
  writeFileSync(path.join(items, 'tie.png'), 'a tie of my own')
  expect(await shown()).not.toContain('tie.png')
  expect(readFileSync(path.join(items, 'tie.png'), 'utf8')).toBe('a tie of my own')
})

test('an asset that was deleted in VTube Studio is forgotten, but none when VTube Studio itself is gone', async () => {
  keep('cup.png', 'a cup')
  keep('fan.png', 'a fan')
  const shown = async () => (await showProtectedAssets(runtime)).map(({ fileName }) => fileName)
  await shown()
  rmSync(path.join(items, 'cup.png'))
  expect(await shown()).not.toContain('cup.png')
  // Without the folder its recorded identity no longer matches, so the missing files don't count
  // as deleted. This also removes the user's own tie.png, which frees that name for the asset.
  rmSync(path.join(folder, 'VTube Studio_Data'), { recursive: true })
  expect(await shown()).toEqual(expect.arrayContaining(['fan.png', 'tie.png']))
  expect(readFileSync(path.join(items, 'fan.png'), 'utf8')).toBe('a fan')
})

test('assets whose folder lies on a disk that is away are not forgotten, and the user is told once', async () => {
  keep('bow.png', 'a bow')
  keep('tie.png', 'a tie')
  const shown = async () => (await showProtectedAssets(runtime)).map(({ fileName }) => fileName)
  const before = await shown()
  expect(before).toContain('bow.png')
  takeWarnings()
  renameSync(items, `${items} away`)
  symlinkSync(path.join(folder, 'no such disk'), items)
  await shown()
  const { warning = '' } = takeWarnings()
  // All assets fail for the same reason, so they share a single warning line.
  expect(warning.split('\n')).toEqual([expect.stringMatching(/“.*bow\.png.*tie\.png.*”：现在无法打开“Items”/)])
  rmSync(items)
  renameSync(`${items} away`, items)
  expect(await shown()).toEqual(before)
})

test('a folder that the user has replaced counts as new, not as emptied', async () => {
  keep('belt.png', 'a belt')
  const shown = async () => (await showProtectedAssets(runtime)).map(({ fileName }) => fileName)
  expect(await shown()).toContain('belt.png')
  // Moving the folder keeps its inode in use, so the new folder can't get the same one and pass
  // for the old.
  renameSync(items, `${items} moved`)
  mkdirSync(items)
  expect(await shown()).toContain('belt.png')
  expect(readFileSync(path.join(items, 'belt.png'), 'utf8')).toBe('a belt')
})

test('an encrypted file that cannot be read costs only its asset, and a folder of them no model', async () => {
  keep('hood.png', 'a hood')
  keep('ring.png', 'a ring')
  const shown = async (models: readonly unknown[] = []) =>
    (await showProtectedAssets({ ...runtime, models } as RuntimeRecord)).map(({ fileName }) => fileName)
  // Gives ring.png a copy to fall back on; wig.png is sealed only afterwards and has none.
  await shown()
  keep('wig.png', 'a wig')
  for (const name of ['ring.png', 'wig.png']) {
    rmSync(sealedFile(name))
    // A link to itself makes every access fail
    symlinkSync(sealedFile(name), sealedFile(name))
  }
  takeWarnings()
  const names = await shown()
  expect(names).toEqual(expect.arrayContaining(['hood.png', 'ring.png']))
  expect(names).not.toContain('wig.png')
  expect(takeWarnings().warning_en).toContain('wig.png')
  for (const name of ['ring.png', 'wig.png']) rmSync(sealedFile(name))

  // From here on, `folder` is the store of encrypted items, not the temporary folder of the other
  // tests.
  const folder = path.dirname(sealedFile(''))
  renameSync(folder, `${folder} away`)
  symlinkSync(folder, folder)
  // With a model in the runtime, an unreadable store only causes a warning; without one, the same
  // state throws below.
  expect(await shown([{ name: 'Yuzu' }])).toEqual([])
  expect(takeWarnings().warning_en).toContain('“items” cannot be opened now')
  await expect(shown()).rejects.toThrow()

  const skies = path.join(path.dirname(folder), 'backgrounds')
  mkdirSync(skies)
  // One readable kind of asset is enough for the call to succeed without models.
  copyFileSync(path.join(`${folder} away`, 'hood.png.sealed'), path.join(skies, 'sky.png.sealed'))
  // While the encrypted items can't be read, the entry of belt.png must stay in the list. Only
  // then can the deletion be recognised once the store is back; otherwise belt.png would be shown
  // again as new.
  rmSync(path.join(items, 'belt.png'))
  expect(await shown()).toEqual(['sky.png'])
  expect(takeWarnings().warning_en).toContain('“items” cannot be opened now')
  rmSync(folder)
  renameSync(`${folder} away`, folder)
  const after = await shown()
  expect(after).toEqual(expect.arrayContaining(['hood.png', 'sky.png']))
  expect(after, 'deleted by the user while the folder could not be read').not.toContain('belt.png')
})
