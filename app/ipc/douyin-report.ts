/*
 * Serves the page's requests for filing character images on Douyin's report page, which runs in a
 * web view found by its webContentsId. Most handlers describe a step and give it to logged(),
 * which runs it, writes one line to the report log and turns an error into a failure record.
 * Choosing images, checking the commitment, marking the button and submitting are separate
 * requests, so the page decides their order. Handlers outside logged() catch their errors
 * themselves.
 */
import path from 'node:path'
import { selectableExtensions } from '../../shared/media-files.ts'
import { errorText, failure, type Result } from '../../shared/results.ts'
import { filingRequests } from '../bridge/filing.ts'
import { registerHandlers } from '../bridge/host.ts'
import { mainAddress } from '../lib/addresses.ts'
import { rememberApproved } from '../lib/filing/approved-images.ts'
import { resolveReportContents } from '../lib/filing/filing-view.ts'
import { readHistory, recordReport } from '../lib/filing/history.ts'
import { resolveReportImages, validateImageFile } from '../lib/filing/letter-images.ts'
import { logReport } from '../lib/filing/log-report.ts'
import { findLoginCookies, probeReportPage } from '../lib/filing/page-state.ts'
import { checkCommitment, clickSubmit, highlightSubmit } from '../lib/filing/submission.ts'
import { uploadImages } from '../lib/filing/upload.ts'
import { isAllowedReportUrl, navigationRules } from '../lib/report-navigation.ts'
import { state } from '../lib/shared.ts'

export function register(): void {
  registerHandlers(filingRequests, {
    async douyinReportState(webContentsId) {
      try {
        const page = await probeReportPage(resolveReportContents(webContentsId, isAllowedReportUrl))
        // Only these members go into the log, while the page gets everything that the probe found.
        const { ok, pageReady, loggedIn, loginSignal, uploadedImages, uploadErrorText, submitted } = page
        const summary = { ok, pageReady, loggedIn, loginSignal, uploadedImages, uploadErrorText, submitted }
        logReport('探测页面:', JSON.stringify(summary))
        // Here success means that the probe ran. Whether the report page is in order is told by
        // its own members, such as ok and pageReady.
        return { ...page, success: true }
      } catch (error) {
        return failure(error)
      }
    },
    douyinReportListImages: ({ folder = '', characterName = '' }) =>
      logged({
        act: async () => ({ success: true as const, ...(await resolveReportImages(folder, characterName)) }),
        // Logs just the last part of the folder's path, so the rest of the path stays out of the
        // report log.
        done: ({ folder, files }) => ['可用图片:', files.length, '张，文件夹', path.basename(folder)],
        failed: '找不到可用图片:',
      }),
    douyinReportPickImages: () =>
      logged({
        act: pickImages,
        // A cancelled choice has no files; the empty list then keeps it out of the log.
        done: ({ files }) => (files ? ['用户手动选择图片:', files.length, '张'] : []),
        failed: '选择图片失败:',
      }),
    // A request without files reaches uploadImages with an empty list rather than undefined.
    douyinReportUploadImages: ({ webContentsId, files = [] }) =>
      logged({
        act: () => uploadImages(webContentsId, files),
        done: result => ['上传结果:', JSON.stringify(result)],
        failed: '上传异常:',
      }),
    douyinReportCheckCommitment: id =>
      logged({
        act: () => checkCommitment(id),
        done: result => ['勾选承诺:', JSON.stringify(result)],
        failed: '勾选承诺异常:',
      }),
    // Marks the button without pressing it; the click is left to douyinReportClickSubmit or to the
    // user.
    douyinReportHighlightSubmit: id =>
      logged({
        act: () => highlightSubmit(id),
        done: result => ['已标出提交按钮（未点击）:', JSON.stringify(result)],
        failed: '标记提交按钮异常:',
      }),
    douyinReportClickSubmit: id =>
      logged({
        act: () => clickSubmit(id),
        done: result => ['自动提交:', JSON.stringify(result)],
        failed: '自动提交异常:',
      }),
    douyinReportLogout: id =>
      logged({
        act: () => logoutReportSession(id),
        done: () => ['已退出当前抖音登录（清空报备分区 cookie）'],
        failed: '退出登录失败:',
      }),
    douyinReportRecord: receipt =>
      logged({
        // The stored entry goes back to the page, and the log line takes its name and time from
        // it.
        act: async () => ({ success: true as const, entry: await recordReport(receipt) }),
        done: ({ entry }) => ['已记录提交回执:', entry.characterName || '未知角色', entry.time],
        failed: '记录回执失败:',
      }),
    async douyinReportHistory() {
      try {
        return { success: true, entries: await readHistory() }
      } catch (error) {
        // Keeps entries in the answer even after an error, so that the page can go through the
        // list without a check.
        return { ...failure(error), entries: [] }
      }
    },
    douyinOpenGuide: () => openGuide().catch(failure),
  })
}

/**
 * One logged action. The type of its reply ties done to what act returns.
 */
interface Step<Reply> {
  readonly act: () => Promise<Reply>
  /** Returns what to log about the answer. An empty list logs nothing. */
  readonly done: (reply: Reply) => readonly unknown[]
  /**
   * The words put before the error text in the log when the step throws.
   */
  readonly failed: string
}

/** Runs a step and logs its outcome. Never rejects: an error becomes a failure record. */
async function logged<Reply extends Result>({ act, done, failed }: Step<Reply>) {
  try {
    const reply = await act()
    // Runs inside the try as well: an error while wording the log line makes the whole step answer
    // with a failure, although act has already taken effect. Keep done simple.
    const words = done(reply)
    if (words.length > 0) logReport(...words)
    return reply
  } catch (error) {
    logReport(failed, errorText(error))
    return failure(error)
  }
}

async function pickImages() {
  // Without a shell the result is undefined, which the next line treats like a cancelled dialog.
  const chosen = await state.shell?.dialogs.chooseFiles({
    title: '选择要上传的形象素材（.png / .jpg，单张不超过 5MB）',
    filters: [{ name: '图片', extensions: selectableExtensions.photos }],
    several: true,
  })
  if (!chosen?.length) return { success: false, canceled: true, error: '已取消选择' } as const
  // Promise.all rejects as soon as one check does. Then nothing is remembered, and logged()
  // answers with a failure for the whole choice.
  const files = await Promise.all(chosen.map(validateImageFile))
  rememberApproved(files)
  return { success: true, folder: '', files } as const
}

async function openGuide(): Promise<Result> {
  // A build may come without a site address, so the user gets a message instead of an empty
  // window.
  const address = mainAddress('filingGuide')
  if (!address) return { success: false, error: '此版本的启动器未设置网站地址。' }
  await state.shell?.openSiteWindow({ address, store: 'guides', popups: true, rules: navigationRules })
  return { success: true }
}

/** Signs the user out of the filing site. Fails if cookies are left: the old account would get the next letter. */
async function logoutReportSession(webContentsId: number) {
  // Looks the view up under the same address rule as the state probe, before anything is deleted.
  const filing = resolveReportContents(webContentsId, isAllowedReportUrl)
  await filing.view.clearCookies()
  // Has to come after clearing and before the reload: the error goes through logged() to the page,
  // so a sign-out that left cookies behind is not reported as done.
  if ((await findLoginCookies(filing)).length > 0) throw new Error('登录信息没有清除，请重试')
  // Loads the page again without the cleared cookies, since the one on show was still built for
  // the old account.
  filing.view.reload()
  return { success: true } as const
}
