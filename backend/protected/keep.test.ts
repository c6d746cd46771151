import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { installationAt } from '../vts/installation.ts'
import { listProtectedAssets } from './assets.ts'
import { keepProtectedAsset } from './keep.ts'
import { makeProtectedAvailable } from './make-available.ts'
import { sealedPayload } from './sealed-payload.ts'

afterAll(useOwnApplicationData())

test('a damaged protected asset is refused, and the message names it', async () => {
  const folder = backendStateFolder()
  mkdirSync(installationAt(folder).items, { recursive: true })
  const [cape, payload] = ['cape.png', 'payload'].map(name => path.join(folder, name)) as [string, string]
  writeFileSync(cape, 'a red cape')
  writeFileSync(payload, Buffer.concat([...sealedPayload(cape, false)]).subarray(0, -9))
  const wanted = { domain: 'items', fileName: 'cape.png', packageId: '' } as const
  await expect(keepProtectedAsset(payload, wanted, installationAt(folder))).rejects.toThrow('cape.png is damaged')
  expect(await listProtectedAssets()).toEqual([])
})

test('another content never takes a name over, and a package keeps the second one for all its versions', async () => {
  const folder = backendStateFolder()
  const file = path.join(folder, 'sky.webm')
  const keep = async (content: string, packageId: string) => {
    writeFileSync(file, content)
    const payload = path.join(folder, 'payload')
    writeFileSync(payload, Buffer.concat([...sealedPayload(file, false)]))
    const wanted = { domain: 'items', fileName: 'sky.webm', packageId } as const
    const { fileName, wasThere } = await keepProtectedAsset(payload, wanted, installationAt(folder))
    return [fileName, wasThere]
  }
  expect(await keep('by Mika', 'mika')).toEqual(['sky.webm', false])
  expect(await keep('by Mika', 'mika')).toEqual(['sky.webm', true])
  const [second] = await keep('by Aya', 'aya')
  expect(second).toMatch(/^sky_\w+\.webm$/)
  expect(await keep('by Aya, brighter', 'aya')).toEqual([second, false])
  expect(await keep('by Mika', 'mika')).toEqual(['sky.webm', true])
})

test('assets count as stored although VTube Studio cannot be shown them now, and the reason is told', async () => {
  const runtimes = path.join(backendStateFolder(), 'runtime')
  // A link to itself makes every access fail
  symlinkSync(runtimes, runtimes)
  const { problem } = await makeProtectedAvailable(backendStateFolder(), 'O')
  expect(problem).toContain('“runtime” cannot be opened now')
  rmSync(runtimes)
})
