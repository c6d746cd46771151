import type { WebView } from '../../../platform/shell/types.ts'
import { withTimeLimit } from '../../../shared/async/time-limit.ts'
import { isRecord } from '../../../shared/records.ts'
import { errorText } from '../../../shared/results.ts'
import { isStrictlyAllowedReportUrl } from '../report-navigation.ts'
import { webViews } from '../web-views.ts'
import { logReport } from './log-report.ts'
import { type Outcome, type PageScript, type Point, sourceOf } from './page-scripts.ts'
import { tuning } from './tuning.ts'

/** The web view with the filing page. Steps act on it only while `mayShow` accepts its address. */
export interface FilingView {
  readonly view: WebView
  readonly mayShow: (address: string) => boolean
}

/** Finds the web view with this id. Throws when it doesn't exist or shows another site. */
export function resolveReportContents(webContentsId: unknown, mayShow = isStrictlyAllowedReportUrl): FilingView {
  const id = Number(webContentsId)
  if (!Number.isInteger(id) || id < 1) throw new Error('无效的 webview 标识')
  if (id === launcherPage) throw new Error('拒绝操作非内嵌浏览器窗口')
  const view = webViews.get(id)
  if (!view) throw new Error('内嵌浏览器已关闭，请重新打开报备面板')
  if (!mayShow(view.state.address)) throw new Error(anotherPage)
  return { view, mayShow }
}
const launcherPage = 1
const anotherPage = '当前页面不是抖音报备页，已停止自动操作'

/** Runs a script in the filing page. Throws the script's error, or an error when the view shows another site. */
export async function evaluateInPage<Found>({ view, mayShow }: FilingView, script: PageScript<Found>): Promise<Found> {
  if (!mayShow(view.state.address)) throw new Error(anotherPage)
  const outcome = await withTimeout(view.evaluate(sourceOf(script)), tuning.pageEvalTimeoutMs, '读取页面')
  if (!isOutcome<Found>(outcome)) throw new Error('页面状态读取失败')
  if (!outcome.ok) throw new Error(outcome.error)
  // `view.state` may be out of date, so check the address that the script has seen
  if (!mayShow(outcome.url)) throw new Error(anotherPage)
  return outcome.found
}

/**
 * Clicks on the point that a script finds. An unconfirmed click counts as done, since a click that opens another page
 * is never confirmed. Callers check the page for its effect.
 */
export async function clickAt(filing: FilingView, findPoint: PageScript<Point>): Promise<void> {
  const { x, y } = await evaluateInPage(filing, findPoint)
  const click = filing.view.click(x, y)
  const isClicked = await withTimeout(click, tuning.cdpCommandTimeoutMs, 'CDP Input.dispatchMouseEvent').catch(
    error => {
      logReport('点击没有得到确认:', errorText(error))
      return true
    },
  )
  if (!isClicked) throw new Error('页面刚刚变了，没有点击')
}

/** Passes a file to the page's file input. False when there is none. */
export async function giveFile(filing: FilingView, file: string): Promise<boolean> {
  // Throws when the view shows another site, which must not get the letter
  await evaluateInPage(filing, () => null)
  for (const selector of fileInputs) {
    const giving = filing.view.setFiles(selector, [file])
    if (await withTimeout(giving, tuning.cdpCommandTimeoutMs, 'CDP DOM.setFileInputFiles')) return true
  }
  return false
}
const fileInputs = [
  'input[type="file"].semi-upload-hidden-input',
  '.semi-upload input[type="file"]',
  'input[type="file"]',
]

export function withTimeout<Value>(operation: Promise<Value>, milliseconds: number, label: string): Promise<Value> {
  return withTimeLimit(operation, { milliseconds, error: () => new Error(`${label}超时（页面可能卡住了）`) })
}

/** Checks the outcome's form only: `found` has the type that the script returns. */
function isOutcome<Found>(value: unknown): value is Outcome<Found> {
  return isRecord(value) && typeof value.ok === 'boolean'
}
