/*
 * Runs the shell's dialogs, error boxes and openers against small shell scripts that stand in for
 * the desktop tools. `tool` puts such a script into a temporary folder, a call through the shell
 * starts it, and `request` reads back the arguments it received. The log collects in `troubles`,
 * so a test can tell a quiet cancel from a reported failure.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openShell, type Shell, showErrorBox } from './index.ts'

let folder: string
let shell: Shell
const troubles: string[] = []

beforeEach(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), 'desktop-test-'))
  // The temporary folder comes first, so its scripts hide installed tools, while the system
  // folders still supply commands such as `sleep`.
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  vi.stubEnv('LAUNCHER_BROWSER', path.join(folder, 'missing'))
  troubles.length = 0
  shell = openShell({ userData: folder, log: text => troubles.push(text) })
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

const question = {
  kind: 'question',
  title: 'VTube Studio',
  message: '找到 <b> & "VTS"',
  buttons: ['Use it', 'Cancel', 'Other'],
  cancel: 1,
} as const

// Exit code 1 alone means cancel, index 1, but with a printed label it means that button: `Other`
// gives 2. Code 255 also counts as cancel, but is logged.
test.each([
  ['exit 0', 0],
  ['exit 1', 1],
  ['echo Other; exit 1', 2],
  ['exit 255', 1],
])('a message box returns the button that was pressed: %s', async (script, answer) => {
  await tool('zenity', script)
  expect(await shell.dialogs.showMessage(question)).toBe(answer)
  expect(troubles).toHaveLength(script === 'exit 255' ? 1 : 0)
  expect(await request('zenity')).toContain('--text=找到 <b> & "VTS"')
})

test('the same error is shown once at a time, and each box has its own answer', async () => {
  // Each start appends one line break, and the pause keeps the first box open while the same error
  // arrives again.
  await tool('zenity', 'echo >> "$0.shown"; sleep 0.1')
  const crash = () => showErrorBox('Startup failed', 'Reason')
  const question = showErrorBox('Not saved', 'Reason', ['Discard', 'Try again'])
  // Three calls open two boxes. Exit code 0 gives 1 for the question, since its index 0 is the
  // cancel button.
  expect(await Promise.all([crash(), question, crash()])).toEqual([0, 1, 0])
  expect(await readFile(path.join(folder, 'zenity.shown'), 'utf8')).toBe('\n\n')
})

test('a file dialog returns the chosen files, and nothing after a cancel or without its program', async () => {
  const filters = [{ name: 'Audio', extensions: ['mp3', 'wav'] }]
  const choice = { title: 'Choose', filters, several: true }
  // The space and the bar in these paths show that only line breaks separate files.
  await tool('zenity', `printf '/a b/音.mp3\\n/c|d.wav\\n'`)
  expect(await shell.dialogs.chooseFiles(choice)).toEqual(['/a b/音.mp3', '/c|d.wav'])
  expect(await request('zenity')).toContain('--file-filter=Audio | *.mp3 *.MP3 *.wav *.WAV')
  await tool('zenity', 'echo /games/VTS')
  expect(await shell.dialogs.chooseFolder({ title: 'Folder', startIn: '/games' })).toBe('/games/VTS')
  expect(await request('zenity')).toEqual(['--file-selection', '--title=Folder', '--directory', '--filename=/games/'])
  await tool('zenity', 'exit 1')
  expect(await shell.dialogs.chooseSaveFile({ title: 'Save', suggestedName: 'a.zip', filters })).toBeNull()
  vi.stubEnv('PATH', path.join(folder, 'nowhere'))
  expect(await shell.dialogs.chooseFiles(choice)).toBeNull()
  // The one entry comes from the missing program; the cancel before it logged nothing.
  expect(troubles).toHaveLength(1)
})

test('an address opens without a command shell, and a failure is reported when no program opens it', async () => {
  const address = 'https://example.com/?a=1&b=$(touch x);"'
  await tool('xdg-open', '')
  await shell.openExternal(address)
  expect(await request('xdg-open')).toEqual([address])
  await tool('xdg-open', 'exit 3')
  await expect(shell.openPath('/missing')).rejects.toThrow('No program could open /missing')
})

test('the error names the missing browser when a window should open', async () => {
  await expect(shell.openWindow({} as never)).rejects.toThrow(path.join(folder, 'missing'))
  await shell.close()
})

/** Writes a desktop tool that records its arguments and then runs the script. */
async function tool(name: string, script: string): Promise<void> {
  const file = path.join(folder, name)
  // Every start overwrites the record. A null character ends each argument because no argument can
  // contain one.
  await writeFile(file, `#!/bin/sh\nfor word; do printf '%s\\0' "$word"; done > "$0.request"\n${script}\n`)
  await chmod(file, 0o755)
}

async function request(name: string): Promise<string[]> {
  // The last terminator leaves an empty item after splitting, which `slice` drops.
  return (await readFile(path.join(folder, `${name}.request`), 'utf8')).split('\0').slice(0, -1)
}
