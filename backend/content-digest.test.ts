import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { digestFiles } from './content-digest.ts'

const streams = vi.hoisted(() => ({ open: 0, most: 0 }))
vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  const createReadStream: typeof fs.createReadStream = (...given) => {
    streams.open += 1
    streams.most = Math.max(streams.most, streams.open)
    return fs.createReadStream(...given).once('close', () => {
      streams.open -= 1
    })
  }
  return { ...fs, createReadStream }
})

test('the thousands of pictures of an animation are not all open at once', async () => {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'content-digest-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (let number = 0; number < 200; number += 1) writeFileSync(path.join(folder, `${number}.png`), 'a picture')
  const files = await digestFiles(folder, [''])
  expect(new Set(files.map(({ relativePath }) => relativePath)).size).toBe(200)
  expect(streams.most).toBeLessThan(50)
})
