/*
 * Plays one story in four tests against simulated services, a simulated VTube Studio and sample
 * models. The tests must run in this order, as they share one launcher and one set of services:
 * the first leaves ORDER-1 approved, the second downloads and files it, the third does the same
 * with ORDER-2, and the last compares what the services hold with the launcher's own history.
 * `press` and `fill` act as the user, `sees` waits for the page to show the outcome, and
 * `services` plays the other side.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeSampleModels } from '../simulators/models/index.ts'
import { earlierFilings } from '../simulators/services/filing/pages.ts'
import { type SimulatedServices, startServices } from '../simulators/services/index.ts'
import type { SimulatedVts } from '../simulators/vts/index.ts'
import { forgetMessages, type Launcher, startLauncher, startSimulatedVts, userOf } from './launcher.ts'

/** A streamer applies for two letters and files them on the platform's page, with real mouse and keyboard input. */

let userData: string
let services: SimulatedServices
let vts: SimulatedVts
let launcher: Launcher
let user: ReturnType<typeof userOf>

const patiently = { timeout: 60_000, interval: 100 }

beforeAll(async () => {
  userData = await mkdtemp(path.join(os.tmpdir(), 'launcher-letters-'))
  services = await startServices()
  // Sets the addresses in the test process too; `env` below reaches only the launcher.
  vi.stubEnv('LAUNCHER_ADDRESSES', services.environment.LAUNCHER_ADDRESSES)
  vts = await startSimulatedVts({ running: false })
  // The models must be in place before the start, which includes the first scan.
  await makeSampleModels(vts.folder)
  // `close` does not remove folders that are passed in, so `afterAll` has to do it.
  launcher = await startLauncher({ edition: 'cn', userData, vtsRoot: vts.folder, env: services.environment })
  user = userOf(launcher)
})

afterAll(async () => {
  await launcher?.close()
  await vts?.stop()
  await services?.stop()
  await rm(userData, { recursive: true, force: true, maxRetries: 5 })
})

test('a user applies for a letter, corrects the refused application, and has it approved', async () => {
  await user.clickOn('[data-page="douyin"]')
  await sees('#douyin-records-list', '暂无授权记录')
  // Refuses one application; the next attempt below gets through.
  services.faults.add('letters/apply', { kind: 'refusal', error: '服务器繁忙' })
  await fillInApplication(0, 'ORDER-1')
  await user.press('Enter')
  await sees('.toast', '服务器繁忙')
  // The new form keeps what the user has typed into the one that is closing
  await vi.waitUntil(() => launcher.evaluate(`!document.querySelector('.dialog-title')`), patiently)
  await press('#btn-apply-auth')
  await sees('.dialog-title', '申请授权书')
  // Only Douyin requires an ID
  expect([await idLabelFor('快手'), await idLabelFor('抖音')]).toEqual(['主播ID', '主播ID *'])
  // The list contains neither the damaged model nor models that nobody sells
  expect(await launcher.evaluate(`document.getElementById('dialog-field-character_name').length`)).toBe(5)
  // No field is filled in again, so what is submitted is what the form kept. The platform is back
  // on 抖音, since `idLabelFor` was last called with it.
  await press('dialog .btn-primary')
  await sees('.toast', '申请已提交')
  await sees('.record-item', '抖音授权书审核中')
  await decide('refuse', '已拒绝')

  await press('.btn-edit-auth')
  await sees('.dialog-title', '修改授权书信息')
  await fill('streamer_name', '星野小满')
  await user.press('Enter')
  await sees('.toast', '修改已提交')
  await sees('.record-item', '主播: 星野小满')
  await decide('approve', '已通过')

  // The service changes its mind before the download
  services.letters.refuse('ORDER-1')
  // The list still says approved here. The click has to find out about the refusal and correct the
  // list without a refresh.
  await press('.record-download')
  await sees('.toast', '授权书申请没有通过')
  await sees('.record-item', '已拒绝')
  // Leaves ORDER-1 approved for the next test.
  await decide('approve', '已通过')
})

test('the approved letter is downloaded and filed after a sign-in and a failed first attempt', async () => {
  // Makes the first filing stop at the upload, after the sign-in has succeeded.
  services.filing.faults = ['upload refused']
  await download('ORDER-1')
  await sees('#douyin-report-status', '用抖音 APP 扫码登录')
  services.filing.scan()
  await sees('#douyin-report-status', '自动流程停在「上传图片」')
  await press('#btn-douyin-report-close')

  services.filing.faults = []
  // No scan this time: the sign-in from the failed attempt still holds.
  await download('ORDER-1')
  await sees('#douyin-report-done', '已提交成功')
  await press('#btn-douyin-report-done-close')
})

test('a second letter is downloaded and filed without a new sign-in', async () => {
  await apply(1, 'ORDER-2')
  services.letters.approve('ORDER-2')
  await press('#btn-refresh-douyin')
  await download('ORDER-2')
  await sees('#douyin-report-done', '已提交成功')
})

test('both letters were filed once, with their own pictures, and have a receipt', async () => {
  const { letters } = services.letters
  const { entries } = (await launcher.evaluate('apiService.douyinReportHistory()')) as { entries: object[] }
  // The history lists the letters in reverse. `toMatchObject` also compares the lengths of arrays,
  // so a second receipt for a letter would fail here.
  expect(entries).toMatchObject(letters.toReversed().map(({ order_id }) => ({ orderId: order_id })))
  const names = letters.toReversed().map(({ characterenum }) => expect.stringContaining(characterenum))
  // The simulated service keeps its earlier filings at the end, and they are cut off. This needs
  // at least one of them, since `slice(0, -0)` returns an empty list.
  const filed = services.filing.filings.slice(0, -earlierFilings.length)
  // Each filing carries two pictures, both named after its own letter's `characterenum`. A filing
  // left by the failed attempt would make the list too long.
  expect(filed.map(({ pictures }) => pictures)).toEqual(names.map(name => [name, name]))
})

async function apply(model: number, order: string): Promise<void> {
  await fillInApplication(model, order)
  await user.press('Enter')
  await sees('.toast', '申请已提交')
}

async function fillInApplication(model: number, order: string): Promise<void> {
  await press('#btn-apply-auth')
  await sees('.dialog-title', '申请授权书')
  // Setting `selectedIndex` from a script fires no event, so the form has to be told separately.
  await launcher.evaluate(`(() => {
    const models = document.getElementById('dialog-field-character_name')
    models.selectedIndex = ${model}
    models.dispatchEvent(new Event('change'))
  })()`)
  await fill('order_id', order)
  await fill('streamer_name', 'Hoshino')
  // A click on the ID field opens a tutorial over the form, which has to be gone before the field
  // is clicked again.
  await user.clickOn('#dialog-field-streamer_id')
  await sees('#modal-douyin-uid-tutorial', '如何获取抖音主播ID？')
  await user.press('Escape')
  await vi.waitUntil(() => launcher.evaluate(`!document.getElementById('modal-douyin-uid-tutorial')`), patiently)
  await fill('streamer_id', '88421706')
  await fill('mail', 'hoshino@mail.example')
  // Waits for the check of the ID, so that callers submit only afterwards. The name shown here
  // comes from that check and is not the `Hoshino` typed above.
  await sees('.douyin-streamer-id-status', '抖音ID 验证通过（星野小满）')
}

async function idLabelFor(platform: string): Promise<unknown> {
  // A platform that the list lacks leaves `value` empty, and the result is `false` instead of a
  // label.
  return launcher.evaluate(`(() => {
    const platforms = document.getElementById('dialog-field-platform')
    platforms.value = '${platform}'
    platforms.dispatchEvent(new Event('change', { bubbles: true }))
    return platforms.value === '${platform}' && document.querySelector('[for="dialog-field-streamer_id"]').textContent
  })()`)
}

/** Has the service decide on the first letter, and waits until the list shows that. */
async function decide(verdict: 'approve' | 'refuse', shown: string): Promise<void> {
  services.letters[verdict]('ORDER-1')
  await press('#btn-refresh-douyin')
  await sees('.record-item', shown)
}

async function download(order: string): Promise<void> {
  await press(`[data-order="${order}"] .record-download`)
  await sees('#modal-douyin-fill-choice', '授权书已下载完成')
  await press('#btn-douyin-choice-auto')
  // Returns as soon as the two pictures are ready; how the filing ends is for the caller to check.
  await sees('.filing-step[data-status="done"]', '已准备 2 张图')
}

async function fill(field: string, text: string): Promise<void> {
  await press(`#dialog-field-${field}`)
  // Selects what the field holds, so that typing replaces it. The correction needs this, as its
  // name field is already filled.
  await launcher.evaluate(`document.getElementById('dialog-field-${field}').select()`)
  await user.type(text)
}

/** Removes earlier messages before the click, since the next one may have the same text. */
async function press(selector: string): Promise<void> {
  await launcher.evaluate(forgetMessages)
  await user.clickOn(selector)
}

async function sees(selector: string, text: string): Promise<void> {
  // Line breaks and indentation in the markup become single spaces, so that expected texts can be
  // written plainly. The backslash is doubled because the page gets the expression as text.
  const texts = `[...document.querySelectorAll(${JSON.stringify(selector)})].map(element => element.textContent.replace(/\\s+/g, ' '))`
  await expect.poll(() => launcher.evaluate(texts), patiently).toContainEqual(expect.stringContaining(text))
}
