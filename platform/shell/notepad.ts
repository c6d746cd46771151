import { mkdtempSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { windowsFolder } from '../environment.ts'
import { startDetached } from '../processes.ts'

/** Shows a text in Notepad, for the case that Windows prevents this program from showing anything itself. */
export async function showInNotepad(name: string, text: string): Promise<void> {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-'))
  // The byte order mark tells Notepad the encoding
  writeFileSync(path.join(folder, name), `\ufeff${text.replaceAll('\n', '\r\n')}`)
  await startDetached(path.join(windowsFolder(), 'notepad.exe'), [name], { folder, hasWindow: true })
}
