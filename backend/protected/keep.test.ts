/*
 * Stores encrypted payloads through `keepProtectedAsset` and checks which name each one gets,
 * whether it was there before, and what the list of assets then holds. One state folder serves all
 * tests and also stands in for the VTube Studio installation, so what one test stores is still
 * there in the next. That is why the tests use different file names, and why the count of stored
 * assets relies on the damaged one having left nothing behind.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, describe, expect, test } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { installationAt } from '../vts/installation.ts'
import { listProtectedAssets } from './assets.ts'
import { keepProtectedAsset } from './keep.ts'
import { makeProtectedAvailable } from './make-available.ts'
import { sealedPayload } from './sealed-payload.ts'

// The call runs at once; only the function that it returns waits for the end. It must stay above
// `describe`, whose body asks for the state folder while tests are still being collected.
afterAll(useOwnApplicationData())

test('a damaged protected asset is refused, and the message names it', async () => {
  const folder = backendStateFolder()
  mkdirSync(installationAt(folder).items, { recursive: true })
  const [cape, payload] = ['cape.png', 'payload'].map(name => path.join(folder, name)) as [string, string]
  writeFileSync(cape, 'a red cape')
  // Without its last 9 bytes the payload isn't whole, which is noticed before an owner or a sealed
  // file is written.
  writeFileSync(payload, Buffer.concat([...sealedPayload(cape, false)]).subarray(0, -9))
  const wanted = { domain: 'items', fileName: 'cape.png', packageId: '' } as const
  await expect(keepProtectedAsset(payload, wanted, installationAt(folder))).rejects.toThrow('cape.png is damaged')
  expect(await listProtectedAssets('items')).toEqual([])
})

describe('the name of an asset', () => {
  const folder = backendStateFolder()
  const { items } = installationAt(folder)
  const keep = async (content: string, packageId: string, fileName = 'sky.webm') => {
    const [file, payload] = [path.join(folder, fileName), path.join(folder, 'payload')]
    writeFileSync(file, content)
    // Written anew for each call, because storing a payload moves it away.
    writeFileSync(payload, Buffer.concat([...sealedPayload(file, false)]))
    const kept = await keepProtectedAsset(payload, { domain: 'items', fileName, packageId }, installationAt(folder))
    return [kept.fileName, kept.wasThere]
  }
  const stored = async () => (await listProtectedAssets('items')).map(({ fileName }) => fileName)

  test('stays the same for all versions of a package, and no other package takes it', async () => {
    expect(await keep('by Mika', 'mika')).toEqual(['sky.webm', false])
    expect(await keep('by Mika', 'mika')).toEqual(['sky.webm', true])
    const [second] = await keep('by Aya', 'aya')
    // The suffix is the start of the package id's hash, not of the content's, so Aya's next
    // version finds the same name.
    expect(second).toMatch(/^sky_\w+\.webm$/)
    expect(await keep('by Aya, brighter', 'aya')).toEqual([second, false])
    expect(await keep('by Mika, brighter', 'mika')).toEqual(['sky.webm', false])
    expect(await keep('by Aya, brighter', 'aya')).toEqual([second, true])
    // Without a package the content's own digest is the owner, so this can't replace Mika's file.
    expect(await keep('from a friend', '')).toEqual([expect.stringMatching(/^sky_\w+\.webm$/), false])
    expect(await stored()).toHaveLength(3)
  })

  test('passes to the next version although the first one was stored before owners were recorded', async () => {
    await keep('a moon', 'mika', 'moon.webm')
    const [second] = await keep('another moon', 'aya', 'moon.webm')
    for (const name of ['moon.webm', second]) {
      rmSync(path.join(folder, 'protected_assets', 'items', `${name}.sealed.owner`))
    }
    // Aya's suffixed name must be tried first: without an owner, `moon.webm` would count as
    // replaceable by any package.
    expect(await keep('another full moon', 'aya', 'moon.webm')).toEqual([second, false])
    expect(await keep('a full moon', 'mika', 'moon.webm')).toEqual(['moon.webm', false])
  })

  test("is not that of the user's own file, in any letter case", async () => {
    writeFileSync(path.join(items, 'Hat.PNG'), 'my own hat')
    expect(await keep('a bought hat', 'mika', 'hat.png')).toEqual([expect.stringMatching(/^hat_\w+\.png$/), false])
    expect(await stored()).not.toContain('hat.png')
  })
})

test('assets count as stored although VTube Studio cannot be shown them now, and the reason is told', async () => {
  const runtimes = path.join(backendStateFolder(), 'runtime')
  // A link to itself makes every access fail
  symlinkSync(runtimes, runtimes)
  const { problem } = await makeProtectedAvailable(backendStateFolder(), 'O')
  expect(problem?.error_en).toContain('“runtime” cannot be opened now')
  rmSync(runtimes)
})
