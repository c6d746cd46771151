import { mkdtempSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { windowsFolder } from '../environment.ts'
import { startDetached } from '../processes.ts'

/** For what the user must read when Windows lets this program show nothing of its own. */
export async function showInNotepad(name: string, text: string): Promise<void> {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'launcher-'))
  // By the first letter Notepad knows the encoding
  writeFileSync(path.join(folder, name), `\ufeff${text.replaceAll('\n', '\r\n')}`)
  await startDetached(path.join(windowsFolder(), 'notepad.exe'), [name], { folder, hasWindow: true })
}
