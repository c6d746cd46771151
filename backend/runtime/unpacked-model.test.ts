/*
 * Runs a real unpack and save against a temporary folder while a second process keeps changing
 * that folder. The model is packed from two tiny files and unpacked, then a child Node process
 * creates and deletes a file beside them in a tight loop. Ten rounds each paint a texture, save,
 * and compare what reached the store.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { writeEncryptedModel } from '../models/encrypted-models.ts'
import { saveChangedFiles, unpackModel } from './unpacked-model.ts'

const home = mkdtempSync(path.join(os.tmpdir(), 'live-model-'))
afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))

test('changes are kept although an image editor makes and removes files of its own all the time', async () => {
  const source = path.join(home, 'source')
  mkdirSync(source)
  for (const name of ['Fox.vtube.json', 'Fox.model3.json']) writeFileSync(path.join(source, name), '{}')
  const place = {
    folder: path.join(home, 'live'),
    snapshot: path.join(home, 'snapshot.json'),
    modelFile: path.join(home, 'Fox.dat'),
  }
  const product = { product_name: 'Fox', model_name: 'Fox', author: '', is_free: false, icon: '' }
  await writeEncryptedModel(source, product, place.modelFile)
  await unpackModel(place.modelFile, place, { files: [], expressions: null }, true)

  const loop = `const { writeFileSync, rmSync } = require('node:fs')
    for (let i = 0; ; i++) {
      writeFileSync('ps1.tmp', 'x')
      rmSync('ps1.tmp')
      if (i === 0) console.log('working')
    }`
  const editor = spawn(process.execPath, ['-e', loop], { cwd: place.folder })
  // The first output comes after one full create and delete, so the disturbance is already running
  // when round 0 saves.
  await once(editor.stdout, 'data')
  try {
    for (let round = 0; round < 10; round += 1) {
      writeFileSync(path.join(place.folder, 'texture.png'), `painted ${round}`)
      // Reset each round, so a save that is skipped fails the check instead of passing on old
      // content.
      let kept = ''
      await saveChangedFiles(place, {
        load: () => ({ files: [], expressions: null }),
        async save({ files }) {
          kept = String(files.find(change => change.path === 'texture.png')?.content)
        },
      })
      expect(kept).toBe(`painted ${round}`)
    }
  } finally {
    editor.kill()
    // Windows can't delete a folder that is a running process's working directory, so the final
    // cleanup needs the child gone.
    await once(editor, 'close')
  }
})
