import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { browserProblems, findBrowsers } from './find-browser.ts'
import { openShell, type Shell, type WindowOptions } from './index.ts'

const stillEnding = (exitCode: number) => `
    folder=\${1#--user-data-dir=}
    if mkdir "$folder/ending"; then
      ln -s old "$folder/SingletonLock"
      (sleep 0.5; rm "$folder/SingletonLock") &
    fi
    [ -L "$folder/SingletonLock" ] && exit ${exitCode}`

/**
 * Updates itself and restarts. The restarted browser exits because nobody controls it, but only after it has used its
 * folder.
 */
const startsAnew = `
    folder=\${1#--user-data-dir=}
    if mkdir "$folder/updated"; then
      (sleep 0.5; ln -s new "$folder/SingletonLock"; sleep 0.5; rm "$folder/SingletonLock") &
      exit 0
    fi
    sleep 0.5
    [ -L "$folder/SingletonLock" ] && exit 0`

/** Stand-ins for browsers on other computers. Each starts as a browser of its kind does, and then runs the real one. */
const kinds = {
  'starts itself anew after an installer': `
    env | grep -i ^__compat_layer= && exit 0
    has --edge-skip-compat-layer-relaunch || exit 0`,
  'hands over when started as administrator': 'has --do-not-de-elevate || exit 0',
  'is still ending': stillEnding(0),
  'is ending and deaf': stillEnding(21),
  'has been updated': startsAnew,
  'leaves those who do not say that they drive it': 'has --enable-automation || exit 0',
  'always leaves at once': 'exit 0',
  'starts only without its sandbox': 'has --disable-gpu-sandbox || exit 1',
  'is forbidden to obey': 'exec sleep 60',
  'does not know its screens': `
    exec 3< <(sed --unbuffered --null-data s/Emulation.getScreenInfos/Emulation.unknown/ <&3)`,
  'has given up its first page when it hears of us': 'exec 3< <(sleep 1.5; exec cat <&3)',
  'is killed when it has just begun': `
    exec 3< <(while read -rd '' message; do
      [[ $message == *Page.enable* ]] && kill -9 $$
      printf '%s\\0' "$message"
    done <&3)`,
  obeys: '',
} as const

const [ownBrowser] = findBrowsers()
const shown = 'a window at 0, 0'
let folder: string
let shell: Shell | undefined

vi.mock('./find-browser.ts', async original => {
  const module = await original<typeof import('./find-browser.ts')>()
  return { ...module, findBrowsers: vi.fn(module.findBrowsers) }
})

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'browsers-'))
  writeFileSync(path.join(folder, 'index.html'), '<!doctype html><body>')
  vi.stubEnv('LAUNCHER_HEADLESS', '1')
  vi.stubEnv('__Compat_Layer', 'Installer')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  await shell?.close()
  rmSync(folder, { recursive: true })
})

test.each<[(keyof typeof kinds)[], string, number]>([
  [['starts itself anew after an installer'], shown, 1],
  [['hands over when started as administrator'], shown, 1],
  [['does not know its screens'], 'a window at 40, 40', 1],
  [['has given up its first page when it hears of us'], shown, 1],
  [['is still ending'], shown, 2],
  [['is ending and deaf'], shown, 2],
  [['is killed when it has just begun'], 'a lost window', 1],
  [['has been updated'], shown, 2],
  [['leaves those who do not say that they drive it'], shown, 3],
  [['always leaves at once'], browserProblems.endsAtOnce, 3],
  [['always leaves at once', 'obeys'], shown, 4],
  [['starts only without its sandbox'], shown, 2],
  [['is forbidden to obey', 'obeys'], shown, 2],
  [['is forbidden to obey'], browserProblems.disobedient, 1],
])('a browser that %s: %s after %i starts', async (browsers, outcome, count) => {
  const programs = browsers.map((kind, index) => standIn(`browser-${index}`, kinds[kind]))
  const starts = path.join(folder, 'starts')
  vi.mocked(findBrowsers).mockReturnValue(programs)
  shell = openShell({ userData: path.join(folder, 'data'), log: () => {} })
  const opening = shell.openWindow(look()).then(async window => {
    await new Promise<void>(resolve => {
      window.on('loaded', resolve)
      window.on('closed', resolve)
    })
    if (window.isLost) return 'a lost window'
    await window.show()
    return window.evaluate(`'a window at ' + [screenX, screenY].join(', ')`)
  })
  const outcomeOfStart = opening.catch(error => error.message)
  while (!statSync(starts, { throwIfNoEntry: false })?.size) await setImmediate()
  // A browser gets less time when another one can be tried
  if (browsers.includes('is forbidden to obey'))
    await vi.advanceTimersByTimeAsync(browsers.length > 1 ? 20_000 : 60_000)
  expect(await outcomeOfStart).toBe(outcome)
  expect(readFileSync(starts, 'utf8')).toHaveLength(count)
})

function standIn(name: string, treatment: string): string {
  const file = path.join(folder, name)
  const script = [
    '#!/bin/bash',
    `printf x >> '${folder}/starts'`,
    'flags=" $* "; has() { [[ $flags == *" $1 "* ]]; }',
    treatment,
    `exec '${ownBrowser}' "$@"`,
  ]
  writeFileSync(file, script.join('\n'), { mode: 0o755 })
  return file
}

const look = (): WindowOptions => ({
  title: 'Test',
  icon: '',
  width: 900,
  height: 700,
  backgroundColor: '#000000',
  pageFolder: folder,
  page: 'index.html',
  contentPolicy: "default-src 'self'",
  onExternalLink: () => {},
  bridge: { onMessage: () => {}, onSynchronousRequest: () => '' },
})
