import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { saveLetter } from './letter-folder.ts'

test('a letter is saved whatever its character is called', async () => {
  const home = mkdtempSync(path.join(os.tmpdir(), 'letter-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
  vi.spyOn(os, 'homedir').mockReturnValue(home)
  const picture = { filename: '..\\授权书_"琥珀?".png', data: 'data:image/png;base64,AA==' }
  const saved = await saveLetter([picture], '../"琥珀?"')
  if (!saved.success) throw new Error(saved.error)
  expect(saved.folder).toContain(path.join(home, 'Desktop', '抖音授权书__琥珀___'))
  expect(readdirSync(saved.folder)).toEqual(['授权书__琥珀__.png'])
})
