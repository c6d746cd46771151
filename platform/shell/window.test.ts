/*
 * Tests the shell end to end with a running browser, both from the main process and through
 * scripts that `evaluate` runs in the page. The hook before the tests writes a small page and
 * opens one window, which the tests share together with `messages` and `outsideLinks`, the records
 * of what its callbacks heard. Tests that compare these records clear or copy them first. The
 * order of the tests matters: the one that kills the browser destroys the shared window, so the
 * two after it start shells of their own.
 */
import { spawn } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { mkdir, mkdtemp, open, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { openShell, type Shell, type ShellWindow, type WindowOptions } from './index.ts'

let folder: string
let shell: Shell
let window: ShellWindow
let look: Omit<WindowOptions, 'bridge' | 'onExternalLink'>
/**
 * Texts that the shared window's page has sent, in order of arrival. The bridge holds on to this
 * very array, so a test empties it by setting its length to 0.
 */
const messages: string[] = []
/** Random text, which can't be compressed. */
const noise = randomBytes(9_000_000).toString('base64')
const outsideLinks: string[] = []

/** Consists of surrogate pairs, which no chunk may split. */
const veryLong = `x${'😀'.repeat(20_000_000)}`

beforeAll(async () => {
  // Has to be set before the shell opens.
  vi.stubEnv('LAUNCHER_HEADLESS', '1')
  folder = await mkdtemp(path.join(os.tmpdir(), 'shell-test-'))
  shell = openShell({ userData: path.join(folder, 'data'), log: () => {} })
  await writePage(path.join(folder, 'page'))
  await writeFile(path.join(folder, 'secret.txt'), 'secret')
  look = {
    title: 'Test',
    icon: path.join(folder, 'page', 'icon.png'),
    width: 1000,
    height: 700,
    backgroundColor: '#0F172A',
    pageFolder: path.join(folder, 'page'),
    page: 'index.html',
    contentPolicy: "default-src 'self' blob: 'unsafe-inline'; frame-src 'self' http://127.0.0.1:*",
  }
  window = await shell.openWindow({
    ...look,
    onExternalLink: address => outsideLinks.push(address),
    bridge: {
      // The page's text selects the answer: `long3000000` gives 3,000,000 equal characters,
      // `noise` the random text, and other texts come back with `answer to ` before them.
      onMessage(text, answer) {
        messages.push(text)
        if (text === 'noise') return answer(noise)
        answer(text.startsWith('long') ? '长'.repeat(Number(text.slice(4))) : `answer to ${text}`)
      },
      onSynchronousRequest(text) {
        // The error has to travel to the page and be thrown there by the request, which the first
        // test checks.
        if (text === 'fail') throw new Error('No such thing')
        if (text === 'very long') return veryLong
        return `at once: ${text}`
      },
    },
  })
  // The events are awaited one after the other: the listener for `loaded` is added once
  // `first-paint` has come.
  await new Promise<void>(resolve => window.on('first-paint', resolve))
  await new Promise<void>(resolve => window.on('loaded', resolve))
})

afterAll(async () => {
  // The browser keeps its data inside the folder, so the shell has to close before the folder
  // goes.
  await shell.close()
  await rm(folder, { recursive: true })
})

test('the page gets answers to short, long and synchronous requests, in order', async () => {
  // Long texts are reduced in the page to their length and their number of different characters.
  // `[3_000_000, 1]` thus shows that nothing was lost and that no character was damaged where
  // pieces were joined.
  const answers = await window.evaluate(`Promise.all(['one', 'long3000000', '二'].map(ask)).then(texts =>
    texts.map(text => text.length > 99 ? [text.length, new Set(text).size] : text))`)
  expect(answers).toEqual(['answer to one', [3_000_000, 1], 'answer to 二'])
  expect(await window.evaluate(`askSynchronously('现在')`)).toBe('at once: 现在')
  await expect(window.evaluate(`askSynchronously('fail')`)).rejects.toThrow('No such thing')
})

test('the page gets an answer whole that is too long for one message', async () => {
  // Compares outside `expect`, so that a failure prints `false` instead of two texts of 12,000,000
  // characters.
  expect((await window.evaluate(`ask('noise')`)) === noise).toBe(true)
})

test('the page gets a synchronous answer whole that would break the connection in one piece', async () => {
  // The length is 1 + 2 × 20,000,000 = 40,000,001, and shifting it right by one gives back the
  // 20,000,000 repeats. The `x` in front moves the pairs to odd positions, so a cut at an even
  // position would fall inside a pair. The page compares the text itself, and only a boolean comes
  // back.
  const isWhole = await window.evaluate(`askSynchronously('very long') === 'x' + '😀'.repeat(${veryLong.length >> 1})`)
  expect(isWhole).toBe(true)
  // A further request shows that the connection has survived the long answer.
  expect(await window.evaluate(`askSynchronously('next one')`)).toBe('at once: next one')
})

test('the page sends a long text in order, and can work meanwhile', async () => {
  messages.length = 0
  // The page's script hands each answer to the request that has waited longest. As `urgent`
  // overtakes the long text, the promises here get one another's answers. That does no harm,
  // because the test waits for all four and then looks only at the order in which the main process
  // heard the texts.
  await window.evaluate(`Promise.all([
    ask('before'),
    ask('x' + '😀'.repeat(1_000_000)),
    ask('after'),
    new Promise(resolve => setTimeout(resolve)).then(() => askAtOnce('urgent')),
  ])`)
  const isLong = (text: string) => text === `x${'😀'.repeat(1_000_000)}`
  expect(messages.map(text => (isLong(text) ? 'long' : text.slice(0, 9)))).toEqual([
    'before',
    'urgent',
    'long',
    'after',
  ])
})

test('other scripts and frames cannot reach the main process', async () => {
  // Looks for global names that give the link away, including those that a plain loop would not
  // list.
  expect(
    await window.evaluate(`Object.getOwnPropertyNames(globalThis).filter(name => /launcher/i.test(name))`),
  ).toEqual([])

  // Tries two functions by name, then sends a request to each of two addresses of the page's site.
  // The time limit turns a request that nobody answers into a rejection, so the frame reports
  // `rejected,rejected` to its parent instead of waiting forever.
  const intruder = `
    const tries = [() => __launcherPost('intruder'), () => __launcherOpen('https://intruder.example')]
    for (const attempt of tries) try { attempt() } catch {}
    const sites = ['https://launcher.invalid/index.html', 'https://launcher.invalid/__launcher/synchronous']
    Promise.allSettled(sites.map(site => fetch(site, { method: 'POST', body: 'intruder', signal: AbortSignal.timeout(500) })))
      .then(results => parent.postMessage(results.map(result => result.status).join(), '*'))`
  // Serves the same script from another origin. The page's content policy allows frames from this
  // host on any port.
  const site = http.createServer((_, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<script>${intruder}</script>`)
  })
  // Port 0 lets the system pick a free port, which is known once the server listens.
  await once(site.listen(0, '127.0.0.1'), 'listening')
  const { port } = site.address() as AddressInfo
  // Listens before it adds the frame, so that the frame's report cannot be missed. `attribute` is
  // `srcdoc` for a frame with the text inside or `src` for one with an address.
  const inFrame = (attribute: string, value: string) =>
    window.evaluate(`new Promise(resolve => {
      addEventListener('message', event => resolve(event.data), { once: true })
      document.body.append(Object.assign(document.createElement('iframe'), { ${attribute}: ${JSON.stringify(value)} }))
    })`)
  // A copy of both records. Comparing it afterwards catches a call that got through without the
  // frame noticing.
  const heardBefore = [...messages, ...outsideLinks]

  expect(await inFrame('srcdoc', `<script>${intruder}</script>`)).toBe('rejected,rejected')
  expect(await inFrame('src', `http://127.0.0.1:${port}/`)).toBe('rejected,rejected')
  expect([...messages, ...outsideLinks]).toEqual(heardBefore)
  site.close()
})

test('the page can show a picture from outside its folder only once the main process has named it', async () => {
  // The percent sign, the space and the Chinese character in the name check that the address is
  // escaped properly.
  const picture = path.join(folder, '100% 图.svg')
  await writeFile(picture, '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="7"/>')
  // Gives the picture's width in pixels, or 0 if the page could not load it.
  const width = (address: string) =>
    window.evaluate(`new Promise(resolve => {
      const image = Object.assign(new Image(), { onload: () => resolve(image.naturalWidth), onerror: () => resolve(0) })
      image.src = ${JSON.stringify(address)}
    })`)
  // No test has named a picture so far, so a guessed address must lead nowhere.
  expect(await width('/__pictures/0')).toBe(0)
  expect(await width(window.imageAddress(picture))).toBe(7)

  // The two bytes of `side` are 0x2328 = 9000 with the low byte first, and they are written once
  // for the width and once for the height. The file has just 29 bytes but claims 81,000,000
  // pixels, so a check of the file's size would let it pass.
  const [side, frame] = [
    [0x28, 0x23],
    [0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x44, 1, 0],
  ]
  const huge = path.join(folder, 'huge.gif')
  await writeFile(huge, Buffer.of(...Buffer.from('GIF89a'), ...side, ...side, 0, 0, 0, ...frame, 0x3b))
  expect(await width(window.imageAddress(huge)), 'of 9000 x 9000 pixels, which could end the page').toBe(0)
  // Sharing the file is the other way to give it to the page, and it has to refuse the picture as
  // well.
  await expect(window.shareFile(huge)).rejects.toThrow('too many pixels')
})

test('an animation moves only where the page wants it to', async () => {
  const animation = path.join(folder, 'wave.gif')
  const frame = [0x2c, 0, 0, 0, 0, 1, 0, 1, 0, 0, 2, 2, 0x44, 1, 0]
  // Takes 6 + 7 bytes before the frames and 1 after them, which makes the 14 below. With frames of
  // 15 bytes, the still picture has 29 bytes and the moving one 44.
  await writeFile(animation, Buffer.of(...Buffer.from('GIF89a'), 1, 0, 1, 0, 0, 0, 0, ...frame, ...frame, 0x3b))
  const address = window.imageAddress(animation)
  const sizeOf = (url: string) => window.evaluate(`fetch('${url}').then(async r => (await r.arrayBuffer()).byteLength)`)
  // The plain address has to deliver the first frame alone. The whole animation comes only with
  // `moving` in the address.
  expect([await sizeOf(address), await sizeOf(`${address}?moving=`)]).toEqual([
    14 + frame.length,
    14 + 2 * frame.length,
  ])
})

test('the page can read the files of its own folder and nothing beside it', async () => {
  const status = (address: string) => window.evaluate(`fetch(${JSON.stringify(address)}).then(r => r.status)`)
  expect(await window.evaluate(`fetch('data/说明.json').then(r => r.json())`)).toEqual({ good: true })
  expect(await status('missing.js')).toBe(404)
  // The slashes are escaped because the browser itself would resolve a plain `..` before sending
  // the request. The last two addresses hold a zero character and a byte that is not valid UTF-8.
  for (const address of [
    '/..%2fsecret.txt',
    '/data/..%2f..%2fsecret.txt',
    `/%2f${folder}/secret.txt`,
    '/%00',
    '/%ff',
  ]) {
    // Any refusal will do, whatever its status. The address is given as the message, so a failure
    // tells which one got through.
    expect(await status(address), address).not.toBe(200)
  }
})

test('the window stays on its page, even if a script tries to leave it', async () => {
  // A global variable of the page lives as long as this load of it, so it is gone if the page is
  // left or loaded anew.
  await window.evaluate('sameLoad = true')
  for (const attempt of ['location = "https://example.com/"', 'location = "/data/other.html"', 'history.back()']) {
    // The wait gives a navigation time to happen, since assigning `location` does not leave the
    // page at once.
    await window.evaluate(`${attempt}; new Promise(resolve => setTimeout(resolve, 100))`)
    expect(await window.evaluate('sameLoad'), attempt).toBe(true)
  }
  // Leaves from a timer, so that this call can still return its result before the page goes away.
  await window.evaluate(`setTimeout(() => { location.href = 'about:blank' })`)
  // As long as the old page is there, this says so. Later, `ask` exists only if the window has
  // loaded its own page again.
  const answer = () => window.evaluate(`globalThis.sameLoad ? 'not left yet' : ask('back again')`)
  await expect.poll(() => answer()).toBe('answer to back again')
})

test('the main process gets the links that would open a new window', async () => {
  outsideLinks.length = 0
  // The link covers the whole window, so the click at 100, 100 is sure to hit it.
  await window.evaluate(`document.body.innerHTML =
    '<a href="https://example.com/a" target="_blank" style="position: fixed; inset: 0">link</a>'`)
  await window.click(100, 100)
  await window.evaluate(`window.open('https://example.com/b')`)
  await expect.poll(() => outsideLinks).toEqual(['https://example.com/a', 'https://example.com/b'])
})

test('the page plays and seeks a local file that is too big for the connection', async () => {
  const file = path.join(folder, '音乐 #1.wav')
  // 800 seconds make 141,120,000 bytes of samples.
  await writeSilence(file, 800)
  const address = await window.shareFile(file)
  // Seeks to second 700, far beyond what has been loaded by then, and waits until the sound moves
  // on from there. `pause()` returns nothing, which arrives as `null` within the list.
  const played = await window.evaluate(`new Promise((resolve, reject) => {
    const sound = new Audio('${address}')
    sound.onerror = () => reject(sound.error)
    sound.onloadedmetadata = () => { sound.currentTime = 700 }
    sound.onseeked = () => sound.play()
    sound.ontimeupdate = () => { if (sound.currentTime > 700.01) resolve([Math.round(sound.duration), sound.pause()]) }
  })`)
  expect(played).toEqual([800, null])
  await expect(window.shareFile(path.join(folder, 'missing.wav'))).rejects.toThrow('ENOENT')
})

test('the main process learns the path of a file that the user has dropped', async () => {
  const file = path.join(folder, '封面 #1.png')
  await writeFile(file, 'cover')
  // The input fills the window, so files dropped anywhere land on it.
  await window.evaluate(`document.body.innerHTML = '<input type="file" style="position: fixed; inset: 0">'`)
  expect(await window.chosenFilePath('input')).toBe('')
  await window.dropFiles(100, 100, [file])
  expect(await window.chosenFilePath('input')).toBe(file)
  // A file made by a script has a name but no path on disk. It has to give an empty text, just
  // like a selector that matches nothing.
  await window.evaluate(`(() => {
    const data = new DataTransfer()
    data.items.add(new File(['x'], 'made.png'))
    document.querySelector('input').files = data.files
  })()`)
  expect([await window.chosenFilePath('input'), await window.chosenFilePath('.missing')]).toEqual(['', ''])
})

test('keys reach the page, but no shortcuts of the browser', async () => {
  // `pressed` becomes a global variable of the page. Its survival until the end also proves that
  // F5 and Control+R have not loaded the page again.
  await window.evaluate(`document.body.innerHTML = '<textarea autofocus></textarea>'; pressed = [];
    addEventListener('keydown', event => pressed.push(event.code)); document.querySelector('textarea').focus()`)
  await window.type('Hi 你')
  await window.press('Enter')
  await window.press('Shift+A')
  await window.press('F5')
  await window.press('Control+R')
  expect(await window.evaluate(`document.querySelector('textarea').value`)).toBe('Hi 你\nA')
  // The empty text stands for 你, which no key of the keyboard types.
  const keys = ['KeyH', 'KeyI', 'Space', '', 'Enter', 'ShiftLeft', 'KeyA', 'F5', 'ControlLeft', 'KeyR']
  expect(await window.evaluate('pressed')).toEqual(keys)
})

test('a page gets time to start, and is loaded again when it hangs later', async () => {
  // Not awaited here, because the page is busy for four seconds and the check has to happen in
  // that time.
  const start = window.evaluate('for (const end = Date.now() + 4000; Date.now() < end; );')
  await window.endIfHanging()
  // Would fail if the check had ended the page while it was starting.
  await start
  // From here on, a page that does not respond counts as hanging.
  window.watchForHangs()
  // The loop never ends. If a timer started it, the page would have time for the next request
  window.evaluate('globalThis.mark = 1; for (;;) {}').catch(() => {})
  await window.endIfHanging()
  // The new load knows nothing of `mark`, so its type is `undefined`. The old page would have
  // answered `number`.
  await expect.poll(() => window.evaluate(`ask(typeof mark)`)).toBe('answer to undefined')
})

test('the browser never puts the page to sleep', async () => {
  // The lock has to be held, not just requested, so the list of pending ones must be empty.
  expect(await window.evaluate('navigator.locks.query()')).toMatchObject({ held: [{ name: 'awake' }], pending: [] })
})

test('a crashed page is loaded again, and a killed browser closes the window with its dialogs and processes', async () => {
  const processes = await browserProcesses(path.join(folder, 'data'))
  // Kills only the processes that show pages and leaves the browser itself running.
  for (const { id, command } of processes) if (command.includes('--type=renderer')) process.kill(id, 'SIGKILL')
  await expect.poll(() => window.evaluate(`ask('alive')`)).toBe('answer to alive')

  // Takes the place of the dialog program and stays open for 99 seconds, longer than the test
  // needs. `exec` turns the script's own process into `sleep`, so no second process is left when
  // that one is ended.
  await writeFile(path.join(folder, 'zenity'), '#!/bin/sh\nexec sleep 99\n', { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  const question = { kind: 'question', title: '', message: 'Really?', buttons: ['Yes', 'No'], cancel: 1 } as const
  const answer = shell.dialogs.showMessage(question)
  const closed = new Promise<void>(resolve => window.on('closed', resolve))
  // Collected before the kill: once the browser is gone, its children have another parent and
  // could not be found through it.
  const all = await browserProcesses(path.join(folder, 'data'))
  process.kill(all[0].id, 'SIGKILL')
  await closed
  expect(window.destroyed).toBe(true)
  expect(window.post('too late')).toBe(false)
  // A dialog that goes down with the window counts as cancelled, here with button 1.
  expect(await answer).toBe(question.cancel)
  // Each process below the browser has to end too, not just the one that was killed.
  await expect.poll(() => all.filter(isRunning)).toEqual([])
})

test('the page can save its last changes before the window closes', async () => {
  const heard: string[] = []
  const other = openShell({ userData: path.join(folder, 'third'), log: () => {} })
  onTestFinished(() => other.close())
  const closing = await other.openWindow({
    ...look,
    onExternalLink: () => {},
    bridge: { onMessage: text => heard.push(text), onSynchronousRequest: () => '' },
  })
  await new Promise<void>(resolve => closing.on('loaded', resolve))
  // Makes closing hard in two ways: one long text is still being sent when the window is asked to
  // close, and the page then stays busy for four seconds before it sends another. `void` keeps
  // `evaluate` from waiting for an answer, which this bridge never gives.
  await closing.evaluate(`addEventListener('beforeunload', () => {
    for (const end = Date.now() + 4000; Date.now() < end; );
    ask('last words'.padEnd(1_000_000))
  })
  void ask('on its way'.padEnd(1_000_000))`)
  await closing.close()
  // Both texts were padded with spaces to 1,000,000 characters. Trimming leaves the part to
  // compare.
  expect(heard.map(text => text.trim())).toEqual(['on its way', 'last words'])
})

test('no browser stays behind when the launcher is killed', async () => {
  const userData = path.join(folder, 'second')
  // Runs as a launcher of its own, because the test must be able to kill the whole process. It
  // reports the first paint through its output.
  const program = `
    import { openShell } from ${JSON.stringify(path.join(import.meta.dirname, 'index.ts'))}
    const shell = openShell({ userData: ${JSON.stringify(userData)} })
    const window = await shell.openWindow(${JSON.stringify(look)})
    window.on('first-paint', () => process.stdout.write('painted'))`
  const launcher = spawn(process.execPath, ['--input-type=module', '--eval', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(launcher.stdout, 'data')
  const all = await browserProcesses(userData)
  // Makes sure that the browser's children were found. Otherwise the last check would say little.
  expect(all.length).toBeGreaterThan(2)
  // This signal cannot be caught, so the launcher has no chance to close its browser.
  launcher.kill('SIGKILL')
  await expect.poll(() => all.filter(isRunning)).toEqual([])
})

async function writePage(pageFolder: string): Promise<void> {
  await mkdir(path.join(pageFolder, 'data'), { recursive: true })
  await writeFile(path.join(pageFolder, 'data', '说明.json'), '{"good":true}')
  await writeFile(path.join(pageFolder, 'data', 'other.html'), 'other')
  await writeFile(path.join(pageFolder, 'index.html'), '<!doctype html><script src="first.js"></script><body>Hello')
  // Bundles the script from text. `resolveDir` makes its import of `./page-link.ts` start from
  // this folder.
  await build({
    stdin: { contents: firstScript, resolveDir: import.meta.dirname },
    bundle: true,
    outfile: path.join(pageFolder, 'first.js'),
  })
}

/**
 * The page's side of the tests. Answers carry no number, so `waiting` matches them with requests
 * by order alone: the oldest request gets the next answer. The request joins the queue before its
 * text is posted, so that an answer always finds it.
 */
const firstScript = `
  import { takePageLink } from './page-link.ts'
  const link = takePageLink()
  const waiting = []
  link.listen(text => waiting.shift()(text))
  const askWith = post => text => new Promise(resolve => { waiting.push(resolve); post(text) })
  globalThis.ask = askWith(link.post)
  globalThis.askAtOnce = askWith(link.postAtOnce)
  globalThis.askSynchronously = link.requestSynchronously
`

/** Writes a silent sound file with a hole in place of its samples, so that it takes no disk space. */
async function writeSilence(file: string, seconds: number): Promise<void> {
  // Two channels of 16 bits take 4 bytes per sample, so a second takes 176,400 bytes.
  const bytesPerSecond = 44_100 * 4
  const header = Buffer.alloc(44)
  header.write('RIFF')
  // Counts everything after the first 8 bytes: the other 36 bytes of the header and the samples.
  header.writeUInt32LE(36 + seconds * bytesPerSecond, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(2, 22)
  header.writeUInt32LE(44_100, 24)
  header.writeUInt32LE(bytesPerSecond, 28)
  header.writeUInt16LE(4, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(seconds * bytesPerSecond, 40)
  const handle = await open(file, 'w')
  await handle.write(header)
  // Lengthens the file beyond the header. The new part reads as zeros, which are silence in 16-bit
  // samples.
  await handle.truncate(44 + seconds * bytesPerSecond)
  await handle.close()
}

interface Process {
  readonly id: number
  readonly parent: number
  readonly command: string
}

/** Returns the browser that uses this user-data folder, followed by all processes below it. */
async function browserProcesses(userData: string): Promise<[Process, ...Process[]]> {
  // The folders in `/proc` that have a number for a name are the running processes.
  const ids = (await readdir('/proc')).filter(name => /^\d+$/.test(name))
  const all = (await Promise.all(ids.map(readProcess))).filter(process => process !== null)
  // The browser's child processes carry `--type=`, and the main one does not. The slash after the
  // folder keeps `data` from matching a folder such as `data2`.
  const main = all.find(
    ({ command }) => command.includes(`--user-data-dir=${userData}/`) && !command.includes('--type='),
  )
  if (!main) throw new Error('The browser does not run')
  const family: [Process, ...Process[]] = [main]
  // The list grows while the loop runs over it, and the loop also visits what was added. So it
  // finds children of children down to the last level.
  for (const member of family) family.push(...all.filter(process => process.parent === member.id))
  return family
}

async function readProcess(name: string): Promise<Process | null> {
  try {
    const [status, command] = await Promise.all(
      ['stat', 'cmdline'].map(file => readFile(`/proc/${name}/${file}`, 'utf8')),
    )
    // The command's name stands in parentheses and may itself contain spaces and parentheses, so
    // the fields are counted from the last closing one. `42 (a b) S 7` leaves `S 7`, whose second
    // field is the parent, 7.
    const parent = Number(status?.slice(status.lastIndexOf(')') + 2).split(' ')[1])
    return { id: Number(name), parent, command: command ?? '' }
  } catch {
    // The process may end between listing and reading.
    return null
  }
}

function isRunning({ id }: Process): boolean {
  try {
    // A process that has ended but has not been collected by its parent still has its entry, in
    // state Z. It counts as gone.
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${id}/status`, 'utf8'))
  } catch {
    return false
  }
}
