/*
 * Runs the repair command against a local HTTP server that plays the model service. A POST is
 * recorded in `asked` and answered with an address and a digest, and a GET sends the bytes of
 * `offered`, so a test chooses the course of a repair by setting `offered` first. The damaged file
 * is written anew before each test, and the whole files from the start are what results are
 * compared with.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { writeModelFile } from '../../simulators/models/index.ts'
import { type SampleModel, sampleModels } from '../../simulators/vts/sample-models.ts'
import { CommandArguments } from '../arguments.ts'
import { repairModel } from './models-repair.ts'

const vts = mkdtempSync(path.join(os.tmpdir(), 'repair-'))
const [mochi, yuzu] = ['Mochi', 'Yuzu'].map(name => path.join(vts, `${name}.dat`)) as [string, string]
/**
 * Filled once in `beforeAll`. A repair may replace the files on disk, so comparisons need these
 * bytes.
 */
const whole: Record<string, Buffer> = {}

/** The model file that the service sends for any request, and the digest it announces. */
let offered: { content: Buffer; sha256?: string } | null = null
const asked: unknown[] = []
const service = createServer(async (request, answer) => {
  if (request.method === 'GET') return answer.end(offered?.content)
  asked.push(JSON.parse(await text(request)))
  const sha256 =
    offered?.sha256 ??
    createHash('sha256')
      .update(offered?.content ?? '')
      .digest('hex')
  // The address is read per request, since the port is only known once the server listens.
  answer.end(JSON.stringify(offered ? { url: `${process.env.QUOREL_MODEL_SERVICE}/file`, sha256 } : { manual: true }))
})

beforeAll(async () => {
  for (const name of ['Mochi', 'Yuzu']) {
    const sample = sampleModels.find(({ folderName }) => folderName === name) as SampleModel
    whole[name] = readFileSync(await writeModelFile(vts, sample))
  }
  // Port 0 lets the system pick a free port, so `address()` has to wait for `listening`.
  service.listen(0, '127.0.0.1')
  await once(service, 'listening')
  process.env.QUOREL_MODEL_SERVICE = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
})
beforeEach(() => writeFileSync(mochi, broken()))
afterAll(() => {
  service.close()
  rmSync(vts, { recursive: true })
})

test('puts the maker’s own copy in place of a damaged file', async () => {
  offered = { content: whole.Mochi as Buffer }
  expect(await repair(mochi)).toMatchObject({ success: true })
  expect(readFileSync(mochi)).toEqual(whole.Mochi)
  expect(asked.at(-1)).toMatchObject({ model_name: 'Mochi' })
})

// The offers are functions because this table is built before `beforeAll` has filled `whole`.
test.each<[string, () => { content: Buffer; sha256?: string } | null, object]>([
  ['has no copy', () => null, { code: 'MANUAL_REDOWNLOAD_REQUIRED', manual_redownload: true }],
  ['sends another model', () => ({ content: whole.Yuzu as Buffer }), { manual_redownload: true }],
  ['sends a damaged copy', () => ({ content: broken() }), { manual_redownload: true }],
  ['sends other bytes than announced', () => ({ content: whole.Mochi as Buffer, sha256: '0'.repeat(64) }), {}],
])('keeps the damaged file when the service %s', async (_name, offer, expected) => {
  offered = offer()
  expect(await repair(mochi)).toMatchObject({ success: false, error: expect.any(String), ...expected })
  expect(readFileSync(mochi)).toEqual(broken())
})

test('touches no file but damaged ones of the VTube Studio folder', async () => {
  offered = { content: whole.Mochi as Buffer }
  const outside = path.join(mkdtempSync(path.join(vts, 'other-')), 'Mochi.dat')
  writeFileSync(outside, broken())
  // `path.join` resolves the dots, so the second path is a `Mochi.dat` beside the folder, not in
  // it.
  for (const file of [outside, path.join(vts, 'x', '..', '..', 'Mochi.dat'), '']) {
    expect(await repair(file)).toMatchObject({ success: false })
  }
  expect(readFileSync(outside)).toEqual(broken())
  // The service still offers Mochi here, so unchanged bytes show that an undamaged Yuzu was not
  // replaced.
  expect(await repair(yuzu)).toMatchObject({ success: true })
  expect(readFileSync(yuzu)).toEqual(whole.Yuzu)
})

/** A model file with readable product data that can't be decrypted. */
function broken(): Buffer {
  // Only the last 100 bytes are missing, so the beginning stays as it was.
  return (whole.Mochi as Buffer).subarray(0, -100)
}

function repair(file: string) {
  const args = new CommandArguments({ vts, mount: 'O', dat: file })
  return repairModel({ args, progress: () => {}, log: () => {} })
}
