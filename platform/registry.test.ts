/*
 * Checks how a text value is looked up in the text of a registry export.
 */
import { expect, test } from 'vitest'
import { valueInExport } from './registry.ts'

/**
 * The template halves the backslashes: the exported path has two at each separator, the value one.
 */
const exported = `\ufeffWindows Registry Editor Version 5.00\r
\r
[HKEY_CURRENT_USER\\SOFTWARE\\Tavrin\\VTubeStudio]\r
"Path"="D:\\\\直播\\\\VTube Studio"\r
"Count"=dword:00000001\r
\r
[HKEY_CURRENT_USER\\SOFTWARE\\Tavrin\\VTubeStudio\\Sub]\r
"VirtualDrive"="X"\r
`

test('an exported key gives its own text values, Chinese ones whole', () => {
  const read = (name: string) => valueInExport(exported, 'HKEY_CURRENT_USER\\SOFTWARE\\Tavrin\\VTubeStudio', name)
  expect(read('path')).toBe('D:\\直播\\VTube Studio')
  // A number isn't text, and `VirtualDrive` belongs to the subkey.
  expect(read('Count')).toBeNull()
  expect(read('VirtualDrive')).toBeNull()
})
