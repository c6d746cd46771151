import { once } from 'node:events'
import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { Writable } from 'node:stream'
import { Readable } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { withServices } from '../../simulators/services/with-services.ts'

/** Simulates a disk that is full after the first chunk of a package. */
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

let free = 1e12
vi.mock('../../platform/disk-space.ts', () => ({ availableBytes: async () => free }))

const place = withServices()

test('a download that fills the disk names the reason and leaves the earlier package as it was', async () => {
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

test('an endless download stops before the disk is full, and leaves the earlier package as it was', async () => {
  const server = createServer((_request, response) => {
    const piece = Buffer.alloc(1024 ** 2)
    const endless = function* () {
      for (;;) {
        free -= piece.length
        yield piece
      }
    }
    Readable.from(endless()).pipe(response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  free = 1.2 * 1024 ** 3
  const downloadUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/endless.zip`
  const answer = await place.run('official-remote-package-download', {
    opts_json: { package: { packageId: 'endless', downloadUrl } },
  })
  expect(answer).toMatchObject({ success: false, code: 'LIVE_PRESET_DISK_SPACE_LOW' })
  expect(free).toBeGreaterThan(0.5 * 1024 ** 3)
  const { storageRoot } = await place.run('official-storage-info')
  expect(readdirSync(String(storageRoot))).toEqual([])
  server.closeAllConnections()
  server.close()
})
