/*
 * Runs `saveLetter` against real files in a temporary home folder, so the tests can check what
 * lies on disk as well as the returned result. Each test gets its own empty home, which lets it
 * compare complete folder listings.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { saveLetter } from './letter-folder.ts'

let home: string

// Vitest runs the returned function after each test.
beforeEach(() => {
  home = mkdtempSync(path.join(os.tmpdir(), 'letter-'))
  vi.spyOn(os, 'homedir').mockReturnValue(home)
  return () => rmSync(home, { recursive: true })
})

const data = 'data:image/png;base64,iVBORw0KGgo='

test('a letter is saved whatever its character is called', async () => {
  const saved = await saveLetter([{ filename: '..\\授权书_"琥珀?\n夏".png', data }], '../"琥珀?\n夏"')
  if (!saved.success) throw new Error(saved.error)
  // The last underscore but one replaces the closing quote, and the last separates the time stamp.
  expect(saved.folder).toContain(path.join(home, 'Desktop', '抖音授权书__琥珀__夏__'))
  expect(readdirSync(saved.folder)).toEqual(['授权书__琥珀__夏_.png'])
})

test('a letter that can only be saved in part leaves nothing, and the reason is in Chinese', async () => {
  // 100 characters of three bytes each exceed the 255 bytes that many file systems allow for a
  // name. `1.png` is written first, so its folder must be removed again.
  const tooLong = `${'长'.repeat(100)}.png`
  const pictures = ['1.png', tooLong].map(filename => ({ filename, data }))
  expect(await saveLetter(pictures, '琥珀')).toEqual({ success: false, error: expect.stringContaining('无法写入桌面') })
  expect(readdirSync(path.join(home, 'Desktop'))).toEqual([])
})

test('the user is told how many pictures of a letter were saved, without those that are lost', async () => {
  const program = `data:image/png;base64,${Buffer.from('MZ\x90').toString('base64')}`
  const lost = ['', 'https://letters.example/1.png', 'data:image/png;base64,', program].map(given => ({
    filename: 'lost.png',
    data: given,
  }))
  expect(await saveLetter(lost, '琥珀')).toMatchObject({ success: false })
  // Without a usable picture, not even the desktop folder is created.
  expect(readdirSync(home)).toEqual([])
  // `again/1.png` loses its folder and replaces the first `1.png`, so three pictures give two
  // files.
  const pictures = ['1.png', '2.png', 'again/1.png'].map(filename => ({ filename, data }))
  expect(await saveLetter([...pictures, ...lost], '琥珀')).toMatchObject({ success: true, savedCount: 2 })
})

test('each picture of a letter is saved with the extension of a picture, whatever the service calls it', async () => {
  const photo = `data:image/png;base64,${Buffer.from([0xff, 0xd8, 0xff, 0xe0]).toString('base64')}`
  const given = {
    '..': data,
    'CON.png': data,
    'evil.exe': data,
    letter: data,
    'a.PNG': data,
    'b.png': photo,
    'c.jpeg': photo,
  }
  const saved = await saveLetter(
    Object.entries(given).map(([filename, content]) => ({ filename, data: content })),
    '琥珀',
  )
  if (!saved.success) throw new Error(saved.error)
  // `..` and `CON.png` are dropped, while `b.png` follows its JPEG bytes.
  expect(readdirSync(saved.folder).sort()).toEqual(['a.PNG', 'b.jpg', 'c.jpeg', 'evil.png', 'letter.png'])
})
