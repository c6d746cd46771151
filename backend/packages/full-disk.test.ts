import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { Writable } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { withServices } from '../../simulators/services/with-services.ts'

/** The disk has room for one piece of a package. */
vi.mock('../large-files.ts', async importOriginal => {
  const original = await importOriginal<typeof import('../large-files.ts')>()
  const newFile = (file: string): Writable => {
    const opened = original.newFile(file)
    const write = opened._write.bind(opened)
    let pieces = 0
    opened._write = (piece, encoding, done) => {
      pieces += 1
      if (pieces === 1) write(piece, encoding, done)
      else done(Object.assign(new Error('no space left on device'), { code: 'ENOSPC' }))
    }
    return opened
  }
  return { ...original, newFile }
})

const place = withServices()

test('a full disk is told, and the package of before stays as it was', async () => {
  const outputPath = path.join(place.vts, 'own.zip')
  const sourcePath = path.join(place.vts, 'song.wav')
  writeFileSync(outputPath, 'the package of before')
  writeFileSync(sourcePath, Buffer.alloc(2_000_000, 'la'))
  const before = readdirSync(place.vts)
  const song = { assetId: 'song', domain: 'audio', payloadPath: 'payload/audio/song.wav' }
  const manifest = { schema: 'official_live_preset_package', schemaVersion: 1, packageId: 'own', assets: [song] }
  const request = { manifest, outputPath, workflows: [], assets: [{ ...song, sourcePath, vtsRoot: place.vts }] }
  const answer = await place.run('official-package-export', { opts_json: request })
  expect(answer).toMatchObject({ success: false, error: expect.stringContaining('磁盘空间不足') })
  expect([readFileSync(outputPath, 'utf8'), readdirSync(place.vts)]).toEqual(['the package of before', before])
})
