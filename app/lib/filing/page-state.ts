import type { Cookie } from '../../../platform/shell/types.ts'
import type { ReportPageState } from '../../../shared/filing.ts'
import { errorText } from '../../../shared/results.ts'
import { ALLOWED_HOSTS } from '../report-navigation.ts'
import { evaluateInPage, type FilingView, withTimeout } from './filing-view.ts'
import { type PageReading, readPage } from './page-scripts.ts'
import { checkReportReachabilityCached } from './reachability.ts'
import { watchOf } from './submission-watch.ts'
import { tuning } from './tuning.ts'

/** Never fails: what cannot be read says so. */
export async function probeReportPage(filing: FilingView): Promise<ReportPageState> {
  const reading = await evaluateInPage(filing, readPage).catch(errorText)
  const judgement = typeof reading === 'string' ? null : await watchOf(filing).judge(reading)
  const state = { ...pageStateOf(reading, await readLoginState(filing)), ...judgement }
  return looksBroken(state) ? { ...state, network: await checkReportReachabilityCached() } : state
}

/** Names of the cookies that a sign-in has left. */
export async function readLoginState({ view }: FilingView): Promise<readonly string[]> {
  const cookies = await withTimeout(view.cookies(), tuning.cdpCommandTimeoutMs, 'CDP Storage.getCookies').catch(
    () => [],
  )
  return loginCookies(cookies)
}

export function loginCookies(cookies: readonly Cookie[]): readonly string[] {
  const found = cookies.filter(
    ({ name, value, domain }) => names.includes(name) && value !== '' && isSentToPage(domain),
  )
  return [...new Set(found.map(({ name }) => name))]
}
const names = ['sessionid', 'sessionid_ss', 'sid_tt']

/** Cookies of a whole site begin with a dot. */
function isSentToPage(domain: string): boolean {
  const site = domain.replace(/^\./, '')
  return [...ALLOWED_HOSTS].some(address => {
    const { hostname } = new URL(`https://${address}`)
    return hostname === site || hostname.endsWith(`.${site}`)
  })
}

/** A text in place of the reading is the reason why there is none. */
export function pageStateOf(reading: PageReading | string, sessionCookies: readonly string[]): ReportPageState {
  const isSignedIn = sessionCookies.length > 0
  if (typeof reading === 'string') {
    const loginSignal = isSignedIn ? 'cookie' : 'none'
    return { ...nothingRead, error: reading || '页面状态读取失败', loggedIn: isSignedIn, loginSignal, sessionCookies }
  }
  const { isLoaded: pageReady, isSettled, isSubmitPressed, results, filings, ...page } = reading
  const saysSo = pageReady && isSettled && !page.loginModalVisible && !page.headerLoginVisible
  return {
    ok: true,
    error: null,
    ...page,
    pageReady,
    loggedIn: isSignedIn || saysSo,
    loginSignal: isSignedIn ? 'cookie' : saysSo ? 'page' : 'none',
    sessionCookies,
    uploadInputReady: page.fileInputCount > 0,
    network: null,
    submitSuccessText: '',
    submitted: false,
  }
}

const nothingRead: ReportPageState = {
  ok: false,
  error: null,
  url: '',
  title: '',
  loadedAt: 0,
  pageReady: false,
  loginModalVisible: false,
  headerLoginVisible: false,
  loggedIn: false,
  loginSignal: 'none',
  sessionCookies: [],
  uploadInputReady: false,
  fileInputCount: 0,
  uploadedImages: 0,
  uploadErrorText: '',
  network: null,
  submitFound: false,
  submitSuccessText: '',
  onListPage: false,
  submitted: false,
}

/** Without network the page has a frame and nothing in it. */
function looksBroken({ pageReady, uploadInputReady, onListPage }: ReportPageState): boolean {
  return !onListPage && (!pageReady || !uploadInputReady)
}
