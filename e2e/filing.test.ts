import { chmod, copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { FilingFault } from '../simulators/services/filing/site-script.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import { type Launcher, startLauncher, userOf } from './launcher.ts'

/** Filing letters when the filing page or the user does something unexpected. */

let folder: string
let services: SimulatedServices
let launcher: Launcher
let user: ReturnType<typeof userOf>
/**
 * Counts up with each letter, so that no two share a folder or an order number.
 */
let letters = 0

beforeAll(async () => {
  folder = await mkdtemp(path.join(os.tmpdir(), 'launcher-filing-'))
  services = await startServices()
  // Set in the test process before the launcher starts, in addition to the environment passed to
  // it.
  vi.stubEnv('LAUNCHER_ADDRESSES', services.environment.LAUNCHER_ADDRESSES)
  const browser = path.join(folder, 'xdg-open')
  // Appends its first argument to `opened`, one line per call. The folder comes first in `PATH`
  // below, so this script is found before a real `xdg-open`, and it needs the execute bit to run.
  await writeFile(browser, `#!/bin/sh\necho "$1" >> '${folder}/opened'\n`)
  await chmod(browser, 0o755)
  const env = { ...services.environment, PATH: `${folder}:${process.env.PATH}` }
  launcher = await startLauncher({ edition: 'cn', userData: path.join(folder, 'user'), env })
  user = userOf(launcher)
})

beforeEach(async () => {
  // `force` keeps this from failing when the previous test opened nothing.
  await rm(path.join(folder, 'opened'), { force: true })
  services.filing.faults = []
  // Without the stored choice the launcher submits by itself, which most tests here count on; one
  // test sets it to `0`.
  await launcher.evaluate(`localStorage.removeItem('douyin_report_auto_submit')`)
})

afterAll(async () => {
  // `?.` lets the clean-up go on if `beforeAll` failed half-way. The folder goes last, as the
  // launcher keeps its user data in it.
  await launcher?.close()
  await services?.stop()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

test('if the site refuses the sign-in, one click continues in the user’s own browser', async () => {
  const letter = await file('no sign-in')
  services.filing.scan()
  await user.clickOn('#btn-douyin-report-browser')
  // A missing file reads as empty text, so polling can start before anything was opened. Two calls
  // leave two lines with a line break at the end, hence the empty third entry expected below.
  const opened = async () => (await readFile(path.join(folder, 'opened'), 'utf8').catch(() => '')).split('\n')
  await eventually(opened).toEqual([addressOfForm(), letter, ''])
  await eventually(() => launcher.evaluate('douyinReportPanel.isOpen()')).toBe(false)
})

test('a user who looks at earlier filings has not submitted the letter, so the form is filled in again', async () => {
  const { length } = services.filing.filings
  const before = await receipts()
  // With `0` the launcher fills in the form but leaves the submit button to the user.
  await launcher.evaluate(`localStorage.setItem('douyin_report_auto_submit', '0')`)
  await file('no receipt')
  services.filing.scan()
  await says('请您自行点击')
  services.filing.press('查看历史报备记录')
  await says('点「后退」回到报备页')
  // Leaving the form for the history page must add neither a receipt nor a filing.
  expect([await receipts(), services.filing.filings.length]).toEqual([before, length])
  await user.clickOn('#btn-douyin-report-back')
  await says('请您自行点击')
  services.filing.press('提交')
  await says('报备已提交')
  expect([await receipts(), services.filing.filings.length]).toEqual([before + 1, length + 1])
  await user.clickOn('#btn-douyin-report-close')
})

test.each([
  ['the page is loaded anew', () => user.clickOn('#btn-douyin-report-reload')],
  ['the sign-in ends', () => services.filing.endSession()],
])('when %s half-way, the letter is filed all the same, and once', async (_case, interrupt) => {
  const { length } = services.filing.filings
  await file()
  // Waits until the upload is under way, so that the interruption really comes half-way.
  await eventually(() => stepOf('upload')).toBe('active')
  await interrupt()
  // The interrupted run has to end first, so that the scan serves the new attempt.
  await eventually(() => launcher.evaluate('Boolean(douyinReportPanel.controller.running)')).toBe(false)
  services.filing.scan()
  await says('已为您提交')
  // Exactly one more: the letter is neither lost nor sent a second time.
  expect(services.filing.filings.length).toBe(length + 1)
  await user.clickOn('#btn-douyin-report-close')
})

// The number is how many receipts the letter adds. A missing receipt alone still leaves enough
// proof, but not together with `no frames`.
test.each<readonly [faults: readonly FilingFault[], receipts: number]>([
  [['no receipt'], 1],
  [['no receipt', 'no frames'], 0],
  [['refusal'], 0],
  [['one at a time'], 0],
])('a letter has a receipt only if the site proves the filing: %j', async (faults, proven) => {
  const before = await receipts()
  services.filing.filings = []
  await file(...faults)
  services.filing.scan()
  await says(proven ? '已为您提交' : '不能确认这份授权书有没有提交成功')
  expect(await receipts()).toBe(before + proven)
  await user.clickOn('#btn-douyin-report-close')
})

/** Opens the assistant with a new letter and returns the letter's folder. */
async function file(...faults: readonly FilingFault[]): Promise<string> {
  // Replaces the earlier faults, so a call without arguments files on a site that behaves.
  services.filing.faults = faults
  letters += 1
  // The first letter gets the folder `抖音授权书_琥珀狐_1` and the order `ORDER-1`.
  const letter = path.join(folder, 'user', 'home', 'Desktop', `抖音授权书_琥珀狐_${letters}`)
  await mkdir(letter, { recursive: true })
  for (const name of ['1', '2']) {
    await copyFile(
      new URL('../simulators/models/art/kohaku.png', import.meta.url),
      path.join(letter, `${name}_琥珀狐 ${letters}.png`),
    )
  }
  const request = { folder: letter, characterName: '琥珀狐', orderId: `ORDER-${letters}` }
  // `void` drops the promise, so the call returns while the filing still runs. Waiting for it
  // would block the test before it could scan.
  await launcher.evaluate(`void douyinReportPanel.open(${JSON.stringify(request)})`)
  return letter
}

/**
 * The origin is read from the same addresses the launcher gets, so both point to the same
 * simulated site.
 */
function addressOfForm(): string {
  return `${JSON.parse(services.environment.LAUNCHER_ADDRESSES).filingOrigin}/v/copyright`
}

/**
 * Asks the launcher's own history, not the site, so it counts the filings that the launcher
 * considers proven.
 */
async function receipts(): Promise<number> {
  const { entries } = (await launcher.evaluate('apiService.douyinReportHistory()')) as { entries: object[] }
  return entries.length
}

/**
 * The id is pasted in as a property name, so it has to be a plain identifier such as `upload`.
 */
function stepOf(id: string): Promise<unknown> {
  return launcher.evaluate(`douyinReportPanel.controller.steps.${id}.status`)
}

/**
 * Looks for a part of the status text, so the words around it may differ.
 */
async function says(text: string): Promise<void> {
  await eventually(() => launcher.evaluate('douyinReportPanel.status.text')).toContain(text)
}

function eventually<Value>(read: () => Promise<Value>) {
  return expect.poll(read, { timeout: 60_000, interval: 100 })
}
