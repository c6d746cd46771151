/*
 * Tests the filing assistant from finding a letter's pictures to the last click, against a
 * simulated page instead of a browser. Tests change the reading of `FakePage` or react to its
 * events, call the assistant's functions, and then compare the result with the clicks and files
 * that the page has received. Time is simulated, while the letters are real files under a
 * temporary home folder. Page, clock and desktop are new for each test, but the imported modules
 * are loaded once and keep their state from test to test.
 */
import { mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ReportPageState } from '../../../shared/filing.ts'
import { completeForm, FakePage, signedIn } from './fake-page.ts'

/**
 * Hoisted code runs before the static imports of this file, so the address is set before any
 * module can read it. It must have the same origin as the page in `completeForm`, or the assistant
 * would take the fake page for another site. The imports in here are dynamic because the static
 * ones aren't available yet.
 */
const home = await vi.hoisted(async () => {
  process.env.LAUNCHER_ADDRESSES = JSON.stringify({ filingOrigin: 'https://creator.douyin.example' })
  const [{ mkdtempSync }, { tmpdir }] = await Promise.all([import('node:fs'), import('node:os')])
  return mkdtempSync(`${tmpdir()}/filing-test-`)
})
// `page` is read at each lookup, not when the mock is made, so the lookup finds the page of the
// current test. Any id other than 7 finds nothing.
vi.mock('../web-views.ts', () => ({ webViews: { get: (id: number) => (id === page.id ? page : undefined) } }))
vi.mock('./log-report.ts', () => ({ logReport: () => {} }))
// Replaced before the imports below, so that the assistant looks for the desktop in the temporary
// folder and not in the user's home.
vi.spyOn(os, 'homedir').mockReturnValue(home)

const { resolveReportContents } = await import('./filing-view.ts')
const { resolveReportImages } = await import('./letter-images.ts')
const { loginCookies, pageStateOf, probeReportPage } = await import('./page-state.ts')
const { checkCommitment, clickSubmit, highlightSubmit, submitObstacle } = await import('./submission.ts')
const { uploadImages, uploadObstacle } = await import('./upload.ts')

const desktop = path.join(home, 'Desktop')
let page: FakePage

beforeEach(() => {
  // Only these are simulated. Other ways to schedule work stay real, so reading files from the
  // disk goes on while the clock stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  // Keeps requests off the network: every `fetch` gets status 404.
  vi.stubGlobal('fetch', async () => ({ status: 404 }))
  rmSync(desktop, { recursive: true, force: true })
  page = new FakePage()
})
afterAll(() => rmSync(home, { recursive: true }))

/** Advances the fake timers until the work has ended. */
async function soon<Value>(work: Promise<Value>): Promise<Value> {
  let isDone = false
  const settle = () => {
    isDone = true
  }
  // Handles both outcomes, so that work that fails also ends the loop. The failure still reaches
  // the test, because `work` itself is returned.
  work.then(settle, settle)
  while (!isDone) await vi.advanceTimersByTimeAsync(100)
  return work
}

/**
 * Creates a letter folder on the desktop and returns its path. `changed` is the folder's time in
 * seconds since 1970. It is set last, since adding files to the folder would change it again.
 */
function letter(name: string, files: Readonly<Record<string, string>>, changed = 0): string {
  const folder = path.join(desktop, name)
  mkdirSync(folder, { recursive: true })
  for (const [file, content] of Object.entries(files)) writeFileSync(path.join(folder, file), content)
  utimesSync(folder, changed, changed)
  return folder
}

// The first three aren't whole numbers from 1 up: `'x'` becomes NaN. 1 is the launcher's own page.
// 8 is a valid id, but only view 7 exists.
test.each([
  [0, '无效的 webview 标识'],
  [1.5, '无效的 webview 标识'],
  ['x', '无效的 webview 标识'],
  [1, '拒绝操作非内嵌浏览器窗口'],
  [8, '内嵌浏览器已关闭，请重新打开报备面板'],
])('the filing assistant refuses to control the view %s', (id, reason) => {
  expect(() => resolveReportContents(id)).toThrow(reason)
})

describe('what the page shows', () => {
  // Each row changes a complete form and gives the names of the session cookies. Without a cookie,
  // the form itself can show that the user is signed in, but not before it has settled, since a
  // sign-in dialog could still appear.
  test.each<[string, object, readonly string[], Partial<ReportPageState>]>([
    ['a form', {}, ['sid_tt'], { pageReady: true, loggedIn: true, loginSignal: 'cookie' }],
    ['a form that asks nobody', {}, [], { loggedIn: true, loginSignal: 'page' }],
    ['a form that has only just come', { isSettled: false }, [], { loggedIn: false }],
    ['a sign-in', { loginModalVisible: true }, [], { loggedIn: false, loginSignal: 'none' }],
    ['a frame without content', { isLoaded: false }, [], { pageReady: false, loggedIn: false }],
  ])('%s tells whether the filing page is ready and its user signed in', (_case, reading, cookies, expected) => {
    expect(pageStateOf({ ...completeForm, ...reading }, cookies)).toMatchObject(expected)
  })

  // `pageStateOf` also takes an error text in place of a reading. The text becomes the state's
  // error, and the cookies alone decide about the sign-in.
  test('a user with a session cookie counts as signed in even if the filing page could not be read', () => {
    expect(pageStateOf('读取页面超时', ['sessionid'])).toMatchObject({
      ok: false,
      error: '读取页面超时',
      loggedIn: true,
    })
  })

  test('only session cookies that reach the filing page count as a sign-in', () => {
    const [cookie = { name: '', value: '', domain: '' }] = signedIn
    // Each of these differs from the valid cookie in what disqualifies it: an empty value, a
    // domain that the filing page doesn't belong to, or a name that has nothing to do with
    // sessions. The valid cookie is passed twice and must be reported once.
    const others = [
      { ...cookie, name: 'sid_tt', value: '' },
      { ...cookie, name: 'sessionid_ss', domain: 'in.example' },
      { ...cookie, name: 'theme' },
    ]
    expect(loginCookies([...others, cookie, cookie])).toEqual(['sessionid'])
  })
})

describe('the pictures of a letter', () => {
  test('the pictures of a letter are uploaded in numerical order, without files that the page would refuse', async () => {
    // Sorted as text, `10.png` would come before `2.PNG`. The empty file, the text file and the
    // picture that is one byte over 5 MiB must be left out, while an extension in capitals is
    // accepted.
    const files = { '10.png': 'x', '2.PNG': 'x', '1.jpg': 'x', 'empty.png': '', 'notes.txt': 'x' }
    const folder = letter('抖音授权书_琥珀狐_1', { ...files, 'large.png': 'x'.repeat(5 * 1024 * 1024 + 1) })
    const found = await resolveReportImages(folder, '')
    expect(found.files.map(({ name }) => name)).toEqual(['1.jpg', '2.PNG', '10.png'])
  })

  test('pictures come from the newest letter of the character that has any', async () => {
    letter('抖音授权书_琥珀狐_1', { 'a.png': 'x' }, 1000)
    // The newer folder of this character holds no picture, so the search must fall back to the one
    // from time 1000. Without a name, the newest folder of any character wins, here the one from
    // time 3000.
    letter('抖音授权书_琥珀狐_2', { 'a.txt': 'x' }, 2000)
    letter('抖音授权书_糯米兔_3', { 'a.png': 'x' }, 3000)
    expect((await resolveReportImages('', '琥珀狐')).folder).toMatch('琥珀狐_1')
    expect((await resolveReportImages('', '')).folder).toMatch('糯米兔_3')
  })

  test('pictures are read only from letter folders on the desktop', async () => {
    await expect(resolveReportImages('', '')).rejects.toThrow('桌面上还没有授权书文件夹')
    const other = letter('Holidays', { 'a.png': 'x' })
    await expect(resolveReportImages(other, '')).rejects.toThrow('不是启动器下载的授权书文件夹')
    await expect(resolveReportImages('/etc', '')).rejects.toThrow('只允许读取桌面上的授权书文件夹')
    // The name begins like a letter's, but the path leads out of the desktop to the home folder. A
    // check that only compared the start of the unresolved path would accept it.
    await expect(resolveReportImages(path.join(desktop, '..', '抖音授权书_'), '')).rejects.toThrow('只允许读取')
  })
})

describe('an upload', () => {
  // Reacts like a page that accepts a picture: the count goes up by one. `completeForm` already
  // has one image, so tests that count from the start set it to 0 first.
  const showsCards = () => page.change({ uploadedImages: page.reading.uploadedImages + 1 })

  // Gets the paths through `resolveReportImages`, because `uploadImages` rejects files that the
  // launcher hasn't found itself.
  async function pictures(...names: readonly string[]): Promise<readonly string[]> {
    const folder = letter('抖音授权书_琥珀狐_1', Object.fromEntries(names.map(name => [name, 'x'])))
    return (await resolveReportImages(folder, '')).files.map(file => file.path)
  }

  test('an upload gives the page one picture after the other', async () => {
    page.change({ uploadedImages: 0 })
    page.onEvent = showsCards
    const files = await pictures('1.png', '2.png')
    expect(await soon(uploadImages(page.id, files))).toMatchObject({ success: true, uploaded: 2, total: 2 })
    expect(page.events).toEqual(['file 1.png', 'file 2.png'])
  })

  // The first picture succeeds in both rows. In the second row the count rises to 2, yet the error
  // text on the page outweighs it, so `uploaded` stays 1. Two events show that the third picture
  // was never handed over.
  test.each([
    ['does not show', () => {}, '第 2 张图片没有出现在页面上，已停止'],
    ['refuses', () => page.change({ uploadedImages: 2, uploadErrorText: '图片过大' }), '第 2 张图页面提示「图片过大」'],
  ])('an upload ends at a picture that the page %s', async (_case, secondPicture, error) => {
    page.change({ uploadedImages: 0 })
    page.onEvent = act => (act === 'file 1.png' ? showsCards() : secondPicture())
    const result = await soon(uploadImages(page.id, await pictures('1.png', '2.png', '3.png')))
    expect(result).toMatchObject({ success: false, uploaded: 1, total: 3, error: expect.stringContaining(error) })
    expect(page.events).toHaveLength(2)
  })

  test('an upload does not wait for its pictures once the user has signed out', async () => {
    let given = 0
    page.onEvent = () => {
      // `Date` is simulated too, so the difference below is the time that the assistant would have
      // waited, not how long the test runs.
      given = Date.now()
      page.change({ uploadedImages: 0, loginModalVisible: true })
    }
    expect(await soon(uploadImages(page.id, await pictures('1.png', '2.png')))).toMatchObject({ uploaded: 0, total: 2 })
    expect(Date.now() - given).toBeLessThan(5000)
  })

  test('an upload forgets that the previous letter was submitted', async () => {
    const state = () => probeReportPage(resolveReportContents(page.id))
    // The form is gone and the site confirms. Further down the form disappears again without a
    // message, so only a leftover from the first letter could make the state `submitted`.
    const gone = { submitFound: false, fileInputCount: 0, results: ['提交成功'] }
    page.change({ uploadedImages: 0 })
    await highlightSubmit(page.id)
    page.change(gone)
    expect((await state()).submitted).toBe(true)
    page.reading = { ...completeForm, uploadedImages: 0 }
    page.onEvent = showsCards
    await soon(uploadImages(page.id, await pictures('1.png')))
    page.change({ ...gone, results: [] })
    expect((await state()).submitted).toBe(false)
  })

  // The test doesn't read the page between the upload and the user's submission. What the upload
  // itself has seen of the form must be enough for `clickSubmit` to recognise the change.
  test('the assistant notices that the user has submitted the form, even right after the last picture', async () => {
    page.change({ uploadedImages: 0 })
    page.onEvent = showsCards
    await soon(uploadImages(page.id, await pictures('1.png')))
    page.change({ submitFound: false, fileInputCount: 0, uploadedImages: 0, results: ['提交成功'] })
    expect(await soon(clickSubmit(page.id))).toMatchObject({ alreadySubmitted: true, evidence: '提交成功' })
  })

  test('an upload ends when the user has gone to another page', async () => {
    page.change({ uploadedImages: 0 })
    page.onEvent = showsCards
    const upload = uploadImages(page.id, await pictures('1.png', '2.png'))
    await vi.waitUntil(() => page.events.length === 1)
    // Gives the first picture time to count as uploaded. The page then leaves the filing site, and
    // the second picture must not reach the other site.
    await vi.advanceTimersByTimeAsync(1000)
    page.change({ url: 'https://elsewhere.example/' })
    expect(await soon(upload)).toMatchObject({ uploaded: 1, error: expect.stringContaining('当前页面不是抖音报备页') })
    expect(page.events).toEqual(['file 1.png'])
  })

  test('only pictures that the launcher has found in a letter are uploaded, and at most 12', async () => {
    const secret = path.join(home, 'secret.png')
    writeFileSync(secret, 'x')
    await expect(uploadImages(page.id, [secret])).rejects.toThrow('拒绝上传未经启动器确认的本地文件：secret.png')
    // The answer is about the number although the files aren't approved either, so the number is
    // checked first. It comes as a result, while an unapproved file makes the call throw.
    expect(await uploadImages(page.id, Array(13).fill(secret))).toMatchObject({ error: '一次最多上传 12 张图片' })
    expect(page.events).toEqual([])
  })

  test.each([
    [{ loginModalVisible: true }, '还没登录抖音'],
    [{ isLoaded: false }, '报备页面还没加载完成'],
    [{ fileInputCount: 0 }, '页面上找不到上传控件'],
    [{ uploadErrorText: '上传失败' }, '上传区当前显示「上传失败」'],
    [{}, ''],
  ])('with %j on the page: %s', (reading, reason) => {
    // No session cookies are passed, so what the page shows decides whether the user is signed in.
    expect(uploadObstacle(pageStateOf({ ...completeForm, ...reading }, []))).toContain(reason)
  })
})

describe('the last click', () => {
  beforeEach(async () => {
    // The assistant must have seen the empty form before
    page.change({ uploadedImages: 0 })
    await probeReportPage(resolveReportContents(page.id))
    page.change({ uploadedImages: 1 })
  })

  // A successful submission as the page shows it: the form has gone and a message confirms it.
  const confirmation = { submitFound: false, fileInputCount: 0, results: ['提交成功'] }

  test('the assistant submits the form only once, and reports the confirmation of the page', async () => {
    page.onEvent = () => page.change(confirmation)
    expect(await soon(clickSubmit(page.id))).toMatchObject({ success: true, submitted: true, evidence: '提交成功' })
    expect(await soon(clickSubmit(page.id))).toMatchObject({ success: true, alreadySubmitted: true })
    // `10 20` is the point that `FakePage` returns for scripts it doesn't recognise. One event
    // after two calls shows that the second call didn't click.
    expect(page.events).toEqual(['click 10 20'])
  })

  test('the assistant reports a submission only when the site shows it', async () => {
    // `success` tells that the click was made, `submitted` that the site has shown its effect.
    // Here the page doesn't react, and only the new entry in the list of filings proves the
    // submission later.
    expect(await soon(clickSubmit(page.id))).toMatchObject({ success: true, submitted: false, evidence: '' })
    page.filings = ['琥珀狐 2027-01-02 审核中', ...(page.filings ?? [])]
    await vi.advanceTimersByTimeAsync(15_000)
    expect(await soon(probeReportPage(resolveReportContents(page.id)))).toMatchObject({ submitted: true })
  })

  test('a submission that the site refuses is not reported as done, even if the site mentions an earlier one', async () => {
    // As after a real submission, the form is gone, and the message speaks of a filing under
    // review. Neither may count as a confirmation.
    const refusal = { submitFound: false, fileInputCount: 0, results: ['您有报备正在审核中，请等待审核结果'] }
    page.onEvent = () => page.change(refusal)
    expect(await soon(clickSubmit(page.id))).toMatchObject({ success: true, submitted: false, evidence: '' })
  })

  test('the assistant finds the user’s own submission in the list of filings when the form stays as it is', async () => {
    const state = () => soon(probeReportPage(resolveReportContents(page.id)))
    await soon(highlightSubmit(page.id))
    page.filings = ['琥珀狐 2027-01-02 审核中', ...(page.filings ?? [])]
    // A new entry alone isn't enough, as it may come from elsewhere. It counts once the submit
    // button has been pressed on this page.
    expect(await state()).toMatchObject({ submitted: false })
    page.change({ isSubmitPressed: true })
    expect(await state()).toMatchObject({ submitted: true })
  })

  test.each([
    ['the user submits', confirmation, { alreadySubmitted: true }],
    ['the page goes elsewhere', { url: 'https://elsewhere.example/' }, { success: false }],
    ['the session ends', { loginModalVisible: true }, { error: '登录状态异常，未自动提交' }],
  ])('the assistant does not submit the form when %s at the last moment', async (_case, change, expected) => {
    const click = clickSubmit(page.id)
    // Lets the assistant begin its checks before the page changes. It must look at the page again
    // right before the click, or it would act on an outdated reading.
    await vi.advanceTimersByTimeAsync(1000)
    page.change(change)
    expect(await soon(click)).toMatchObject(expected)
    expect(page.events).toEqual([])
  })

  // Each row spoils one condition of a form that is otherwise ready. A commitment of `null`, where
  // no box state could be read, blocks the submission like an unticked box.
  test.each([
    [{ isLoaded: false }, '报备页面还没就绪'],
    [{ uploadedImages: 0 }, '还没有图片上传成功'],
    [{ uploadErrorText: '上传失败' }, '上传区当前显示「上传失败」'],
    [{ commitmentChecked: null }, '承诺还没有勾选'],
    [{ submitFound: false }, '页面上找不到提交按钮'],
    [{ submitDisabled: true }, '提交按钮还是灰的'],
    [{}, ''],
  ])('with %j on the page: %s', (reading, reason) => {
    expect(submitObstacle(pageStateOf({ ...completeForm, ...reading }, []))).toContain(reason)
  })

  test('the user reads that nothing was clicked when the page goes away before the click', async () => {
    // Makes `click` resolve to false, which `clickAt` turns into an error. That differs from a
    // click that is never confirmed, which counts as done.
    page.isLeaving = true
    await expect(soon(clickSubmit(page.id))).rejects.toThrow('没有点击')
  })

  test('the assistant ticks the commitment until it is ticked, and not again', async () => {
    page.change({ commitmentChecked: false })
    // The page ignores this first click, so the box stays empty and the call must report failure.
    // The second call clicks and succeeds, and the third finds the box ticked and leaves it alone,
    // which makes two clicks in all.
    expect(await soon(checkCommitment(page.id))).toMatchObject({ success: false, error: /没有勾上/ })
    page.onEvent = () => page.change({ commitmentChecked: true })
    expect(await soon(checkCommitment(page.id))).toEqual({ success: true, checked: true })
    expect(await soon(checkCommitment(page.id))).toMatchObject({ alreadyChecked: true })
    expect(page.events).toHaveLength(2)
  })
})
