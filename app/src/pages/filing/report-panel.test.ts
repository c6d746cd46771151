import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { DouyinReportPanel } from './report-panel.ts'
import type { PanelActions } from './report-view.ts'

/**
 * `vi.hoisted` runs before the static imports are evaluated, so the fake bridge is loaded before
 * the panel and the modules it pulls in.
 */
const { bridge } = await vi.hoisted(() => import('../../services/fake-bridge.ts'))

/** State of the simulated filing page. */
const site = vi.hoisted(() => {
  // `submitted` has three values: true and false when the page shows the state, and null when it
  // doesn't tell. The controller's `isInDoubt` depends on null being distinct from false.
  const submission: { submitted: boolean | null; submitSuccessText: string } = {
    submitted: false,
    submitSuccessText: '',
  }
  // The untouched form, to which a reload returns. Tests replace `site.page` with a copy and never
  // change this object, otherwise pictures or results would leak into the next letter.
  const form = { pageReady: true, uploadedImages: 0, ...submission }
  const network: object | null = null
  // `filed` counts the assistant's clicks on the submit button, not those of the user. `loads`
  // also serves as the page's `loadedAt`. `showsResult` decides whether a click is confirmed at
  // once, and `canLoad` whether a reload really empties the form.
  return { form, page: form, network, isSignedIn: true, filed: 0, loads: 0, showsResult: true, canLoad: true }
})

vi.mock('./filing-webview.ts', () => ({
  FilingWebview: class {
    element = { state: { trouble: null } }
    ensure() {}
    getWebContentsId = async () => 7
    /**
     * A reload counts even if the page keeps its content. With `canLoad` false, the pictures of
     * the letter before stay in the form.
     */
    async loadAgain() {
      site.loads += 1
      if (site.canLoad) site.page = site.form
    }
  },
}))
/** Handlers of the panel's buttons. */
const buttons = vi.hoisted(() => ({}) as PanelActions)
vi.mock('./report-view.ts', () => ({
  // Catches the handlers, so that tests can press a button by calling `buttons.again()` or the
  // like without a DOM. A panel created later overwrites the handlers of the one before.
  filingPanel: (_panel: object, actions: PanelActions) => Object.assign(buttons, actions),
}))
vi.mock('../../components/modal.ts', () => ({
  Modal: class {
    isOpen = false
    constructor({ content }: { content(): unknown }) {
      // The content is built right in the constructor, which fills `buttons` as soon as a panel
      // exists.
      content()
    }
    #closed = Promise.withResolvers<void>()
    redraw() {}
    open() {
      this.isOpen = true
      // Each opening needs a new promise, because the one from the last opening is already
      // resolved by `close` and would report the dialog as closed immediately.
      this.#closed = Promise.withResolvers()
      return this.#closed.promise
    }
    close() {
      this.isOpen = false
      this.#closed.resolve()
    }
  },
}))
vi.mock('../../utils/toast.ts')
vi.mock('./report-address.ts', () => ({ REPORT_URL: 'https://filing.example/' }))

const image = { path: 'a.png', name: 'a.png', size: 1, mtimeMs: 0 }
/**
 * Both letters share a folder and differ in name and order, the two values by which `isSameLetter`
 * tells letters apart.
 */
const kohaku = { folder: 'letter', characterName: '琥珀狐', orderId: '1' }
const mochi = { folder: 'letter', characterName: '糯米兔', orderId: '2' }
let panel: DouyinReportPanel

beforeEach(() => {
  vi.useFakeTimers()
  // `site` is shared by all tests, so each field that a test may change is set back here, before
  // the panel is created.
  const untouched = { page: site.form, network: null, filed: 0, loads: 0 }
  Object.assign(site, { ...untouched, isSignedIn: true, showsResult: true, canLoad: true })
  bridge.reset({
    // A getter is evaluated at every call, so each look at the page sees the current `site`. The
    // sign-in fields are spread last and therefore win over whatever a test has put into
    // `site.page`.
    get douyinReportState() {
      const { page, isSignedIn, network, loads } = site
      const known = { loggedIn: isSignedIn, loginModalVisible: !isSignedIn, uploadInputReady: true, network }
      return { success: true, ok: true, loadedAt: loads, commitmentChecked: true, ...page, ...known }
    },
    douyinReportListImages: { success: true, folder: 'letter', files: [image] },
    get douyinReportUploadImages() {
      // Adds to what the page already has: two uploads into the same form would give 2. A count of
      // 1 after the second letter thus proves that it got an empty form.
      site.page = { ...site.page, uploadedImages: site.page.uploadedImages + 1 }
      return { success: true, uploaded: 1, total: 1, files: ['a.png'] }
    },
    douyinReportCheckCommitment: { success: true, checked: true },
    douyinReportHighlightSubmit: { success: true, disabled: false },
    get douyinReportClickSubmit() {
      site.filed += 1
      // Must come before the answer is built, since `evidence` is read from the page: it is '提交成功'
      // when the result shows at once, and empty otherwise.
      if (site.showsResult) showResult()
      return { success: true, submitted: site.showsResult, evidence: site.page.submitSuccessText, uploadedImages: 1 }
    },
    douyinReportRecord: { success: true },
    douyinReportHistory: { success: true, entries: [] },
    openFolder: { success: true },
  })
  panel = new DouyinReportPanel()
})

function showResult(): void {
  site.page = { ...site.page, submitted: true, submitSuccessText: '提交成功' }
}

function receipts(): readonly unknown[] {
  // A receipt is the argument of a `douyinReportRecord` call. `toMatchObject` also compares the
  // length of arrays, so the tests below fail on a surplus receipt, too.
  return bridge.calls.filter(([name]) => name === 'douyinReportRecord').map(([, receipt]) => receipt)
}

test('two letters in one sitting are filed once each, and each has its receipt', async () => {
  await panel.open(kohaku)
  expect(panel).toMatchObject({ isDone: true, status: { kind: 'ok' } })
  // Leaves time for more polling while the page still shows the result. `recordSubmission` returns
  // early once `recorded` is set, so no second receipt may follow.
  await vi.advanceTimersByTimeAsync(10_000)
  panel.close()
  await panel.open(mochi)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(site).toMatchObject({ filed: 2, page: { uploadedImages: 1 } })
  expect(receipts()).toMatchObject([{ characterName: '琥珀狐' }, { characterName: '糯米兔', images: ['a.png'] }])
})

test('the filing assistant waits for the sign-in, and then runs once', async () => {
  site.isSignedIn = false
  await panel.open(kohaku)
  // Signed out, `uploadBlockReason` ends each attempt as blocked before `#upload`, which is why
  // the form still has 0 pictures after a minute.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([site.page.uploadedImages, panel.status.text]).toEqual([0, expect.stringContaining('扫码登录')])
  site.isSignedIn = true
  await vi.advanceTimersByTimeAsync(10_000)
  expect(site.filed).toBe(1)
})

test('the assistant submits a letter only once when the result comes late', async () => {
  // The click then succeeds with `submitted: false`, so the run ends as `clicked`: the letter
  // counts as filed, but has no receipt. The receipt is sent when `refreshState` sees the result
  // within the ten minutes of watching.
  site.showsResult = false
  await panel.open(kohaku)
  expect(panel.status.text).toContain('不能确认这份授权书有没有提交成功')
  await vi.advanceTimersByTimeAsync(10_000)
  expect([receipts().length, panel.isDone]).toEqual([0, false])
  showResult()
  await vi.advanceTimersByTimeAsync(3000)
  expect([receipts().length, panel.isDone, site.filed]).toEqual([1, true, 1])
})

test('while the site handles a submission, the user is not told to go back', async () => {
  const atWork = { ...site.form, pageReady: false, submitted: null }
  const answer = Promise.withResolvers<object>()
  // The getter changes the page at the moment of the click, and the pending promise keeps the run
  // inside `#clickSubmit` for as long as the test wants.
  Object.defineProperty(bridge.answers, 'douyinReportClickSubmit', {
    get() {
      site.page = atWork
      return answer.promise
    },
  })
  void panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(9000)
  expect(panel.status.text).toContain('正在上传素材')
  answer.resolve({ success: false, error: '还没有结果' })
  // A second panel takes over. The first run continues only at the next `await`, when the page is
  // already back at the form: it finds `submitted` false, so the failed click isn't taken for a
  // possible submission by the user.
  panel = new DouyinReportPanel()

  const opening = panel.open(mochi)
  panel.autoSubmit = false
  site.page = site.form
  await opening
  site.page = atWork
  // The unclear state must last a while before the user hears of it: after 9 seconds the old
  // advice still stands, after 18 the message has changed.
  await vi.advanceTimersByTimeAsync(9000)
  expect(panel.status.text).toContain('请您自行点击')
  await vi.advanceTimersByTimeAsync(9000)
  expect(panel.status.text).toContain('不能确认这份授权书有没有提交成功')
  showResult()
  await vi.advanceTimersByTimeAsync(3000)
  expect(receipts()).toMatchObject([{ characterName: '糯米兔' }])
})

test('the assistant leaves the Submit button to users who want that, also when they decide late', async () => {
  const opening = panel.open(kohaku)
  // Set while the opening is already under way. It still counts, because the run asks for the
  // choice only after the upload and the commitment.
  panel.autoSubmit = false
  await opening
  expect([site.filed, panel.status.text]).toEqual([0, expect.stringContaining('请您自行点击')])
  showResult()
  await vi.advanceTimersByTimeAsync(3000)
  expect(receipts()).toHaveLength(1)
})

test('a page with a failed upload is reloaded for the next letter, since the image may still appear', async () => {
  const failure = { success: false, error: '第 1 张图片没有出现在页面上' }
  Object.defineProperty(bridge.answers, 'douyinReportUploadImages', { get: () => failure })
  await panel.open(kohaku)
  // The form still shows 0 pictures here, so the count alone can't reveal that it needs a reload.
  // The failed upload has to be remembered.
  expect([site.loads, panel.status.text]).toEqual([0, expect.stringContaining('自动流程停在「上传图片」')])
  panel.close()
  await panel.open(mochi)
  expect(site.loads).toBe(1)
})

test('a site that opens its list while the form reloads is sent back to the form', async () => {
  await panel.open(kohaku)
  panel.close()
  const list = { ...site.form, pageReady: false, onListPage: true }
  // Replaces only the first reload, which ends on the list. The next call reaches the simulated
  // web view again and brings back the form, so a total of 2 filings requires a second reload.
  vi.spyOn(panel.webview, 'loadAgain').mockImplementationOnce(async () => void Object.assign(site, { page: list }))
  await panel.open(mochi)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(site.filed).toBe(2)
})

test('the assistant fills in the next letter only after the one before has left the page', async () => {
  const upload = Promise.withResolvers<object>()
  Object.defineProperty(bridge.answers, 'douyinReportUploadImages', { get: () => upload.promise })
  void panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(100)
  // Closing the window doesn't cancel the run, which still waits for its upload. Starting the next
  // letter now would mix two letters in one form.
  panel.close()
  void panel.open(mochi)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(panel.status.text).toContain('上一份授权书还在填报')
  // Both letters get this same promise as their answer, so the second upload succeeds at once when
  // its turn comes.
  upload.resolve({ success: true, uploaded: 1, total: 1, files: ['a.png'] })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(receipts()).toMatchObject([{ characterName: '琥珀狐' }, { characterName: '糯米兔' }])
})

test('the assistant finishes the running letter, however often the user asks for the next one', async () => {
  const upload = Promise.withResolvers<object>()
  Object.defineProperty(bridge.answers, 'douyinReportUploadImages', { get: () => upload.promise })
  void panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(100)
  for (const _ of [1, 2]) {
    panel.close()
    void panel.open(mochi)
    await vi.advanceTimersByTimeAsync(5000)
  }
  // The journal lists the bridge calls by name. One upload after two more openings shows that
  // neither has restarted the running letter or begun the next one.
  expect(bridge.journal.filter(act => act === 'douyinReportUploadImages')).toHaveLength(1)
  upload.resolve({ success: true, uploaded: 1, total: 1, files: ['a.png'] })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(receipts()).toMatchObject([{ characterName: '琥珀狐' }, { characterName: '糯米兔' }])
})

test.each([0, 100])('a letter opened again after %i ms is not filed again', async pause => {
  void panel.open(kohaku)
  // Even 0 ms lets pending promises continue, so the window closes at two different stages of the
  // run. Either way, one click and one receipt must remain.
  await vi.advanceTimersByTimeAsync(pause)
  panel.close()
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.filed, receipts().length, panel.isDone]).toEqual([1, 1, true])
})

test('a letter is not filed again within ten minutes if the launcher was closed before the result came', async () => {
  site.showsResult = false
  await panel.open(kohaku)
  site.page = site.form
  // Stands for a restart of the launcher: the new panel knows of the filing only through the time
  // that `#clickSubmit` stored before its click.
  panel = new DouyinReportPanel()
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.filed, panel.status.text]).toEqual([1, expect.stringContaining('没有再次填报')])
  panel.close()
  // Together with the 10 seconds above, 610,000 ms have passed since the click. That is more than
  // `SUBMIT_WATCH_MAX_MS` (600,000), so `lastFilingTime` returns 0 and the letter may be filed
  // again.
  await vi.advanceTimersByTimeAsync(600_000)
  await panel.open(kohaku)
  expect(site.filed).toBe(2)
})

test('a letter opened again is not filed again when another one was filed meanwhile', async () => {
  // The filing of the second letter must not displace the stored time of the first; `storeFiling`
  // keeps the entries of other letters.
  for (const letter of [kohaku, mochi, kohaku]) {
    await panel.open(letter)
    panel.close()
  }
  expect(receipts()).toMatchObject([{ characterName: '琥珀狐' }, { characterName: '糯米兔' }])
  expect(site.filed).toBe(2)
})

// In each case the step fails because the user was faster. `#findSubmissionByUser` must then find
// the result before anything is highlighted. The third case needs `autoSubmit` off, since a
// successful automatic run never highlights the button.
test.each([
  ['ticks the box', 'douyinReportCheckCommitment', true],
  ['submits the form', 'douyinReportClickSubmit', true],
  ['marks the button', 'douyinReportHighlightSubmit', false],
])('a user who submits before the assistant %s is not told to submit again', async (_case, step, isAutomatic) => {
  Object.defineProperty(bridge.answers, step, {
    get() {
      showResult()
      return { success: false, error: '报备页面还没就绪' }
    },
  })
  const opening = panel.open(kohaku)
  panel.autoSubmit = isAutomatic
  await opening
  await vi.advanceTimersByTimeAsync(10_000)
  // Starts after the first call of the step itself, so that in the third case only a second
  // highlighting would count.
  const next = bridge.journal.slice(bridge.journal.indexOf(step) + 1)
  expect([panel.status.kind, receipts().length, next]).toEqual([
    'ok',
    1,
    expect.not.arrayContaining(['douyinReportHighlightSubmit']),
  ])
})

test('a user is not told to submit again while the site doesn’t show whether they have, also after closing the window', async () => {
  Object.defineProperty(bridge.answers, 'douyinReportClickSubmit', {
    get() {
      // Null makes `isInDoubt` true, so the run ends as `clicked` and stores a filing time,
      // although the click itself has failed.
      site.page = { ...site.page, submitted: null }
      return { success: false, error: '页面上找不到提交按钮，未自动提交' }
    },
  })
  await panel.open(kohaku)
  expect([panel.status.text, bridge.journal]).toEqual([
    expect.stringContaining('不能确认这份授权书有没有提交成功'),
    expect.not.arrayContaining(['douyinReportHighlightSubmit']),
  ])
  panel.close()
  // An empty form says nothing about an earlier submission. What holds the assistant back now is
  // the stored time.
  site.page = site.form
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.page.uploadedImages, panel.status.text]).toEqual([0, expect.stringContaining('没有再次填报')])
})

test('a letter that the user has submitted just before closing the window is not filed again', async () => {
  const opening = panel.open(kohaku)
  panel.autoSubmit = false
  await opening
  panel.close()
  // The result appears while the window is closed. To claim it for this letter, the controller
  // from the first opening must still be in use: a new one wouldn't know that the form could be
  // submitted.
  showResult()
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.filed, receipts().length, panel.isDone]).toEqual([0, 1, true])
})

test('a sign-out that fails leaves the letter filed', async () => {
  bridge.answers.douyinReportLogout = { success: false, error: '超时' }
  await panel.open(kohaku)
  // `logout` returns before `startOver` when the site refuses. Otherwise the filing time would be
  // erased and the letter could go out twice.
  await panel.controller?.logout()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([receipts().length, panel.controller?.isFiled]).toEqual([1, true])
})

/**
 * A reload that the panel didn't ask for: the form is empty, and the new `loadedAt` differs from
 * that of the last run.
 */
const reload = () => Object.assign(site, { page: site.form, loads: site.loads + 1 })

test.each([
  ['the page is loaded anew', reload],
  ['nobody is signed in any more', () => Object.assign(site, { isSignedIn: false })],
])('after a run that has stopped, and when %s, the assistant goes on by itself', async (_case, interrupt) => {
  bridge.answers.douyinReportCheckCommitment = { success: false, error: '承诺勾选框没有勾上，请手动勾选' }
  await panel.open(kohaku)
  bridge.answers.douyinReportCheckCommitment = { success: true, checked: true }
  await vi.advanceTimersByTimeAsync(10_000)
  // The commitment would succeed by now, but a stopped run isn't repeated just because time
  // passes. Only an interruption, as caused below, starts it again.
  expect(site.filed).toBe(0)
  interrupt()
  await vi.advanceTimersByTimeAsync(3000)
  site.isSignedIn = true
  await vi.advanceTimersByTimeAsync(10_000)
  // In both cases the form ends with exactly one picture, so going on must not add the same
  // picture to a form that has it.
  expect([site.filed, site.page.uploadedImages, receipts().length]).toEqual([1, 1, 1])
})

test('a sign-in that is lost in the middle of a step, and soon found again, stops nothing', async () => {
  let isLost = false
  Object.defineProperty(bridge.answers, 'douyinReportCheckCommitment', {
    get() {
      if (isLost) return { success: true, checked: true }
      isLost = true
      site.isSignedIn = false
      // The sign-in is back after 500 ms, but the run looks at the page right after the failure
      // and sees it signed out. It therefore stops as interrupted, without a warning or a
      // highlighted button, and a later run finishes the letter.
      setTimeout(() => Object.assign(site, { isSignedIn: true }), 500)
      return { success: false, error: '承诺勾选框不可见' }
    },
  })
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.filed, bridge.journal.filter(line => line.startsWith('warning'))]).toEqual([1, []])
})

test('the assistant doesn’t fill in the form again while the user may have submitted it', async () => {
  const opening = panel.open(kohaku)
  panel.autoSubmit = false
  await opening
  reload()
  // The page is new and would normally count as an interruption that starts another run. As the
  // form could already be submitted, the unclear state takes precedence.
  site.page = { ...site.form, submitted: null }
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.page.uploadedImages, panel.status.text]).toEqual([0, expect.stringContaining('不能确认')])
  expect(panel.offers).toContain('list')
  site.page = site.form
  // By pressing this button the user settles the doubt, so the form is filled in once more.
  // Submitting is still left to them.
  await buttons.again()
  expect([site.page.uploadedImages, panel.status.text]).toEqual([1, expect.stringContaining('请您自行点击')])
})

test('a letter does not go to the account that the user has just signed out', async () => {
  panel.autoSubmit = false
  bridge.answers.douyinReportCheckCommitment = { success: false, error: '页面已改版' }
  bridge.answers.douyinReportLogout = { success: true }
  await panel.open(kohaku)
  bridge.answers.douyinReportCheckCommitment = { success: true, checked: true }
  await buttons.logout()
  await vi.advanceTimersByTimeAsync(10_000)
  // The sign-out has succeeded, but the page still shows an account. It may be the old one, so the
  // assistant has to see a signed-out page before it accepts a sign-in.
  expect([site.filed, panel.status.text]).toEqual([0, expect.stringContaining('仍显示已登录')])
  site.isSignedIn = false
  await vi.advanceTimersByTimeAsync(3000)
  site.isSignedIn = true
  await vi.advanceTimersByTimeAsync(3000)
  expect(site.filed).toBe(1)
})

// `fileInOwnBrowser` opens the folder only after the browser. If no browser opens, it returns
// false, the folder stays closed and so the panel stays open for another try.
test.each([
  [{ success: true }, false, ['openExternal', 'openFolder']],
  [{ success: false, error: '没有浏览器' }, true, ['openExternal']],
])('a user who can’t sign in inside the launcher continues in their own browser: %j', async (answer, isOpen, acts) => {
  site.isSignedIn = false
  bridge.answers.openExternal = answer
  await panel.open(kohaku)
  expect(panel.offers).toContain('browser')
  await buttons.browser()
  expect(panel.isOpen()).toBe(isOpen)
  expect(bridge.journal.filter(act => act.startsWith('open'))).toEqual(acts)
})

test('a letter that the user has filed after a failure counts as filed', async () => {
  bridge.answers.douyinReportCheckCommitment = { success: false, error: '页面已改版' }
  await panel.open(kohaku)
  // The upload had succeeded, so the result belongs to this letter. The stopped run has set no
  // time for watching, so `refreshState` marks the letter as filed without sending a receipt
  // itself.
  showResult()
  panel.close()
  bridge.answers.douyinReportCheckCommitment = { success: true, checked: true }
  await panel.open(kohaku)
  expect([site.filed, panel.isDone]).toEqual([0, true])
})

test('the assistant files no letter while the form has the pictures of another one', async () => {
  await panel.open(kohaku)
  panel.close()
  // The reload leaves the first letter's picture and result on the page. The total must stay at 1,
  // and the result must not be credited to the second letter.
  site.canLoad = false
  await panel.open(mochi)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.filed, panel.status.text]).toEqual([1, expect.stringContaining('上一份授权书的图片')])
})

test.each([
  ['UploadImages', '上传图片', []],
  ['CheckCommitment', '勾选承诺', ['HighlightSubmit']],
  ['ClickSubmit', '提交', ['HighlightSubmit']],
])('after a failure of %s the user is told what to do, and only the button is marked', async (step, stage, after) => {
  const refusal = { success: false, error: '页面已改版' }
  Object.defineProperty(bridge.answers, `douyinReport${step}`, { get: () => refusal })
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(panel.status.text).toMatch(`自动流程停在「${stage}」：页面已改版。图片文件夹已备好`)
  const acts = bridge.journal.slice(bridge.journal.indexOf(`douyinReport${step}`) + 1)
  // Readings of the page are left out, as polling repeats them. After a failed upload no action
  // may follow; after the other two failures only the highlighting, and no retry within 10
  // seconds.
  expect(acts.filter(act => /^douyinReport(?!State)/.test(act))).toEqual(after.map(act => `douyinReport${act}`))
  expect(site.filed).toBe(0)
})

test('the assistant waits for a letter without pictures until the user has picked some', async () => {
  Object.assign(bridge.answers, {
    douyinReportListImages: { success: false, error: '桌面上还没有授权书文件夹' },
  })
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([site.filed, [...panel.offers], panel.status.text]).toEqual([0, ['pick'], expect.stringContaining('桌面上还')])
})

test('the assistant tells the user when the filing page never gets ready', async () => {
  site.page = { ...site.form, pageReady: false }
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(15_000)
  expect(panel.status.text).toContain('报备页面还没加载完成')
  site.page = site.form
  await vi.advanceTimersByTimeAsync(5000)
  expect(site.filed).toBe(1)
})

test('the message about a missing network goes when the network is back', async () => {
  // The page isn't ready and nobody is signed in either, but the network message must win, because
  // `uploadBlockReason` checks the network first.
  Object.assign(site, { isSignedIn: false, page: { ...site.form, pageReady: false }, network: { reachable: false } })
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(panel.status.text).toContain('连不上抖音服务器')
  Object.assign(site, { page: site.form, network: null })
  await vi.advanceTimersByTimeAsync(3000)
  expect([panel.status.text, [...panel.offers]]).toEqual([expect.stringContaining('扫码登录'), ['browser']])
})

test('the site is no longer polled once the letter is filed', async () => {
  site.isSignedIn = false
  await panel.open(kohaku)
  site.isSignedIn = true
  await vi.advanceTimersByTimeAsync(5000)
  // Breaks the page on purpose: a single further look could replace the good status with an error.
  Object.assign(site, { page: { ...site.page, pageReady: false }, network: { reachable: false } })
  const looks = () => bridge.journal.filter(act => act === 'douyinReportState').length
  const before = looks()
  await vi.advanceTimersByTimeAsync(60_000)
  expect([looks() - before, panel.status.kind, [...panel.offers]]).toEqual([0, 'ok', ['logout', 'list']])
  await panel.open(kohaku)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([looks() - before, panel.status.kind]).toEqual([0, 'ok'])
})

test.each(['logout', 'again'] as const)('polling ends when the window closes after a click on "%s"', async action => {
  // Without a result the letter has no receipt yet, so polling would still have a reason to go on
  // after the click.
  site.showsResult = false
  await panel.open(kohaku)
  const answer = Promise.withResolvers<object>()
  Object.assign(bridge.answers, { douyinReportLogout: answer.promise })
  // Both actions now wait for the same promise, so the window closes while either is under way.
  // Finishing it afterwards must not start polling again.
  vi.spyOn(panel.webview, 'loadAgain').mockImplementation(async () => void (await answer.promise))
  const work = buttons[action]()
  panel.close()
  await vi.advanceTimersByTimeAsync(100)
  answer.resolve({ success: true })
  await work
  bridge.journal = []
  await vi.advanceTimersByTimeAsync(10_000)
  expect(bridge.journal).toEqual([])
})

test('the time of the last filing is shown in the user’s time zone', async () => {
  vi.stubEnv('TZ', 'Asia/Shanghai')
  onTestFinished(() => void vi.unstubAllEnvs())
  // 18:05 UTC is 02:05 on the next day in Shanghai (UTC+8), so the test covers the date as well as
  // the hour.
  const entries = [{ characterName: '琥珀狐', time: '2027-01-01T18:05:00.000Z' }]
  bridge.answers.douyinReportHistory = { success: true, entries }
  await panel.open(kohaku)
  expect(panel.lastFiling).toContain('琥珀狐 · 2027-01-02 02:05')
})
