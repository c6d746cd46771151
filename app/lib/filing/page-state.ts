import type { Cookie } from '../../../platform/shell/types.ts'
import type { ReportPageState } from '../../../shared/filing.ts'
import { errorText } from '../../../shared/results.ts'
import { ALLOWED_HOSTS } from '../report-navigation.ts'
import { evaluateInPage, type FilingView, withTimeout } from './filing-view.ts'
import { type PageReading, readPage } from './page-scripts.ts'
import { checkReportReachabilityCached } from './reachability.ts'
import { watchOf } from './submission-watch.ts'
import { tuning } from './tuning.ts'

/** Reads the state of the filing page. Never rejects: `error` says what couldn't be read. */
export async function probeReportPage(filing: FilingView): Promise<ReportPageState> {
  const reading = await evaluateInPage(filing, readPage).catch(errorText)
  const submission = typeof reading === 'string' ? null : await watchOf(filing).checkSubmission(reading)
  const state = { ...pageStateOf(reading, await readLoginState(filing)), ...submission }
  return looksBroken(state) ? { ...state, network: await checkReportReachabilityCached() } : state
}

/** Returns the names of the cookies that prove a sign-in. Empty also when they can't be read. */
export function readLoginState(filing: FilingView): Promise<readonly string[]> {
  return findLoginCookies(filing).catch(() => [])
}

/** Returns the names of the cookies that prove a sign-in. Throws when they can't be read. */
export async function findLoginCookies({ view }: FilingView): Promise<readonly string[]> {
  return loginCookies(await withTimeout(view.cookies(), tuning.cdpCommandTimeoutMs, 'CDP Storage.getCookies'))
}

export function loginCookies(cookies: readonly Cookie[]): readonly string[] {
  const found = cookies.filter(
    ({ name, value, domain }) => names.includes(name) && value !== '' && isSentToPage(domain),
  )
  return [...new Set(found.map(({ name }) => name))]
}
const names = ['sessionid', 'sessionid_ss', 'sid_tt']

/** True when cookies for this domain are sent to the filing page. The domain of a whole site begins with a dot. */
function isSentToPage(domain: string): boolean {
  const site = domain.replace(/^\./, '')
  return [...ALLOWED_HOSTS].some(address => {
    const { hostname } = new URL(`https://${address}`)
    return hostname === site || hostname.endsWith(`.${site}`)
  })
}

/** Returns the page's state. `reading` is the result of the script `readPage`, or its error message. */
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

/** True when the page shows no form, as without a network connection. */
function looksBroken({ pageReady, uploadInputReady, onListPage }: ReportPageState): boolean {
  return !onListPage && (!pageReady || !uploadInputReady)
}
