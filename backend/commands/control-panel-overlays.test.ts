/*
 * Starts the command line program several times as separate processes, so that saves and a delete
 * meet on the same stored presets, and then reads the presets back in the test process.
 */
import { execFile } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { afterAll, expect, test } from 'vitest'
import { useOwnApplicationData } from '../vts/fixtures/bridge.ts'
import { readOverlayPresets } from '../vts/overlay-presets.ts'

afterAll(useOwnApplicationData())

const main = fileURLToPath(new URL('../main.ts', import.meta.url))

test('presets that are saved and deleted by several commands at once are all kept', async () => {
  const run = (command: string, ...items: string[]) => promisify(execFile)(process.execPath, [main, command, ...items])
  const save = (name: string) => run('cp-co-save-custom', '--opts_json', JSON.stringify({ preset: { name } }))
  const first = JSON.parse((await save('first')).stdout)
  const names = ['a', 'b', 'c', 'd', 'e', 'f']
  const answers = await Promise.all([...names.map(save), run('cp-co-delete-custom', '--preset_id', first.id)])
  // Six saves and one delete make seven answers.
  expect(answers.map(({ stdout }) => JSON.parse(stdout).success)).toEqual(Array(7).fill(true))
  const presets = await readOverlayPresets()
  // OFF is in the list without having been saved here, and capitals sort before small letters.
  expect(presets.map(({ name }) => name).sort()).toEqual(['OFF', ...names])
})
