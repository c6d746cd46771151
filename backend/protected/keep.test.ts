import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { backendStateFolder } from '../../platform/folders.ts'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { installationAt } from '../vts/installation.ts'
import { listProtectedAssets } from './assets.ts'
import { keepProtectedAsset } from './keep.ts'
import { sealedPayload } from './sealed-payload.ts'

afterAll(useOwnApplicationData())

test('an asset that nobody could ever be shown is refused by its name', async () => {
  const folder = backendStateFolder()
  mkdirSync(folder, { recursive: true })
  const [cape, payload] = ['cape.png', 'payload'].map(name => path.join(folder, name)) as [string, string]
  writeFileSync(cape, 'a red cape')
  writeFileSync(payload, Buffer.concat([...sealedPayload(cape, false)]).subarray(0, -9))
  const wanted = { domain: 'items', fileName: 'cape.png', mayReplace: false } as const
  await expect(keepProtectedAsset(payload, wanted, installationAt(folder))).rejects.toThrow('cape.png is damaged')
  expect(await listProtectedAssets()).toEqual([])
})
