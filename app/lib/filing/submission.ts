import { delay } from '../../../shared/async/time-limit.ts'
import type { CommitmentChecked, ReportPageState, SubmitClicked, SubmitMarked } from '../../../shared/filing.ts'
import { clickAt, evaluateInPage, type FilingView, resolveReportContents } from './filing-view.ts'
import { commitmentPoint, markSubmit, submitPoint } from './page-scripts.ts'
import { probeReportPage } from './page-state.ts'
import { watchOf } from './submission-watch.ts'
import { randomPace, tuning } from './tuning.ts'

/** Ticks the box with which the streamer promises to use the avatar in the images. */
export async function checkCommitment(webContentsId: unknown): Promise<CommitmentChecked> {
  const filing = resolveReportContents(webContentsId)
  const before = await probeReportPage(filing)
  if (before.commitmentChecked) return { success: true, checked: true, alreadyChecked: true }
  if (before.uploadedImages < 1) return refusal('还没有上传图片，先上传形象素材')
  await clickAt(filing, commitmentPoint)
  await delay(500)
  const after = await probeReportPage(filing)
  return after.commitmentChecked
    ? { success: true, checked: true }
    : refusal(after.error ?? '承诺勾选框没有勾上，请手动勾选')
}

/** Highlights the submit button for the user, without clicking it. */
export async function highlightSubmit(webContentsId: unknown): Promise<SubmitMarked> {
  const filing = resolveReportContents(webContentsId)
  await watchOf(filing).expectClick()
  return { success: true, ...(await evaluateInPage(filing, markSubmit)) }
}

/** Clicks the submit button after a short pause, unless the user has submitted the form meanwhile. */
export async function clickSubmit(webContentsId: unknown): Promise<SubmitClicked> {
  const filing = resolveReportContents(webContentsId)
  const watch = watchOf(filing)
  await watch.expectClick()
  await delay(randomPace(tuning.submitPaceMs))
  const before = await probeReportPage(filing)
  if (before.submitted) return { success: true, alreadySubmitted: true, evidence: before.submitSuccessText }
  const obstacle = submitObstacle(before)
  if (obstacle) return refusal(`${obstacle}，未自动提交`)
  await clickAt(filing, submitPoint)
  watch.noteClick()
  const { submitted, submitSuccessText: evidence, uploadedImages } = await pageAfterClick(filing)
  return { success: true, submitted: submitted === true, evidence, uploadedImages }
}

/** Reads the page until it proves the submission or time is up. A success message may be visible only briefly. */
async function pageAfterClick(filing: FilingView): Promise<ReportPageState> {
  const deadline = Date.now() + tuning.submitConfirmTimeoutMs
  for (;;) {
    await delay(300)
    const page = await probeReportPage(filing)
    if (page.submitted || Date.now() >= deadline) return page
  }
}

/** Returns why the form can't be submitted now, or an empty text. */
export function submitObstacle(page: ReportPageState): string {
  if (!page.pageReady) return '报备页面还没就绪'
  if (!page.loggedIn || page.loginModalVisible) return '登录状态异常'
  if (page.uploadedImages < 1) return '还没有图片上传成功'
  if (page.uploadErrorText) return `上传区当前显示「${page.uploadErrorText}」`
  if (!page.commitmentChecked) return '承诺还没有勾选'
  if (!page.submitFound) return '页面上找不到提交按钮'
  return page.submitDisabled ? '提交按钮还是灰的（页面还有必填项）' : ''
}

function refusal(error: string): { readonly success: false; readonly error: string } {
  return { success: false, error }
}
