/*
 * Stages a sealed copy of a picture while opening files fails, first once and then every time, to
 * show that a failed look at the file is never taken for "not encrypted".
 */
import * as fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { sealedPayload } from '../protected/sealed-payload.ts'
import { stageFile } from './staging.ts'

vi.mock('node:fs', async load => {
  const actual = await load<typeof fs>()
  return { ...actual, openSync: vi.fn(actual.openSync) }
})

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'staging-'))
afterAll(() => fs.rmSync(folder, { recursive: true }))

test('an encrypted asset that a virus scanner holds for a moment is decrypted, and never installed as it is', async () => {
  const [picture, asset] = [path.join(folder, 'mug.png'), path.join(folder, 'mug.asset')]
  fs.writeFileSync(picture, 'a mug')
  fs.writeFileSync(asset, Buffer.concat([...sealedPayload(picture, false)]))
  const held = () => {
    throw Object.assign(new Error('held'), { code: 'EBUSY', syscall: 'open' })
  }
  // Only the first open fails, so staging has to try again to reach the decrypted content.
  vi.mocked(fs.openSync).mockImplementationOnce(held)
  const staged = await stageFile(asset, folder)
  expect(fs.readFileSync(staged.path, 'utf8')).toBe('a mug')
  // Now no attempt succeeds. Staging must reject, since a plain copy would pass on the encrypted
  // bytes.
  vi.mocked(fs.openSync).mockImplementation(held)
  await expect(stageFile(asset, folder)).rejects.toThrow('held')
})
