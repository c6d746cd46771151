import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { place } from './placing.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'placing-'))
process.env.APPDATA = path.join(home, 'data')
afterAll(() => rmSync(home, { recursive: true }))

test('assets of one name that arrive at the same time are all kept', async () => {
  const folder = path.join(home, 'Items')
  mkdirSync(folder)
  const contents = ['a', 'b', 'c', 'd', 'e']
  const placed = await Promise.all(
    contents.map(content => {
      const source = path.join(home, content)
      writeFileSync(source, content)
      return place(source, { folder, stem: 'hat', ending: '.png' }, { renameOnConflict: true, collisionKey: '' })
    }),
  )
  expect(placed.map(({ path: file }) => readFileSync(file, 'utf8'))).toEqual(contents)
  expect(readdirSync(folder)).toHaveLength(contents.length)
})
